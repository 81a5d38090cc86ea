#include <filesystem>
#include <fstream>

#include "core/kernel/time_counts.h"
#include "core/services/msg/testing.h"
#include "dataservices/iot_app/lwm2m/objects/testing.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "platform/modem/services/profiles.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using testing_dss::script;
using testing_dss::settle;
using testing_efs::content;

constexpr char kNameAndAuthentication[] = "c10041 c10403";
constexpr char kSecretItem[] = "/datatx/private/ssl/psk_table/lwm2m_apn_0";

// The modem's profiles of that APN: "type user password; ".
std::string in_modem(const std::string& apn) {
    settle();
    std::string shown;
    for (const auto& [_, profile] : modem::profiles()) {
        if (profile.apn != apn) continue;
        shown += std::to_string(profile.pdp_type) + " " + profile.user + " " + profile.password +
                 (profile.apn_disabled ? " off; " : "; ");
    }
    return shown;
}

// What the object logs of its searches and requests, while `body` runs and afterwards.
std::string steps_of(const std::function<void()>& body) {
    std::string log, steps;
    testing_msg::capture(&log);
    body();
    settle();
    testing_msg::capture(nullptr);
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        if (line.find("Search profile result") != line.npos) steps += "search ";
        if (line.find("wds_set_profile_params") != line.npos) steps += "237 ";
        if (line.find("wds_profile_request_238") != line.npos) steps += "238 ";
        if (line.find("wds_profile_request_239") != line.npos) steps += "239 ";
    }
    return steps;
}

bool is_in_a_file(const std::string& text) {
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(hw::flash_folder() + "/files")) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path());
        if ((std::ostringstream() << file.rdbuf()).str().find(text) != text.npos) return true;
    }
    return false;
}

TEST(ApnProfile, ReachesTheModemAndKeepsItsSecretOutOfTheFiles) {
    run([] {
        configure("APN_SECRET=factory;");
        {
            Client client;
            EXPECT_EQ(client.create("/11", "c10041"), kBadRequest);
            EXPECT_EQ(steps_of([&] { client.create("/11", kNameAndAuthentication); }), "");
            EXPECT_EQ(client.values("/11/0"),
                      "3=true 13=0 23=0 14=0 22=65535:65535 0='A' 1='internet.15.234' 2=false 4=3 "
                      "5='admin' 6='factory' 7='10,60,600,3600,86400' 24=1");
            const std::string values = text_tlv(1, "meter") + text_tlv(6, "hush-hush") + "c11801";
            EXPECT_EQ(steps_of([&] { client.write("/11/0", values); }), "search 237 ");
            EXPECT_EQ(in_modem("meter"), "0  hush-hush; ");
            EXPECT_EQ(steps_of([&] { client.put("/11/0/5", "me"); }), "search 238 ");
            EXPECT_EQ(in_modem("meter"), "0 me hush-hush; ");
        }
        const auto field = [](std::string text, std::size_t size) {
            return text.resize(size), text;
        };
        EXPECT_EQ(content(file_of(kApnProfileObject)),
                  field("", 2) + '\xBB' + field("A", 51) + '\1' + field("meter", 151) + '\3' +
                      field("me", 128) + field("\1lwm2m_apn_0", 128) +
                      field("10,60,600,3600,86400", 256) + "\1\1\1");
        EXPECT_TRUE(is_in_a_file("meter"));
        EXPECT_FALSE(is_in_a_file("hush-hush"));
        {
            Client client;
            EXPECT_EQ(client.get("/11/0/6"), "hush-hush");
            EXPECT_EQ(client.remove("/11/0"), kDeleted);
            EXPECT_FALSE(file_exists(kSecretItem));
        }
        EXPECT_EQ(Client().get("/11"), "4.04");
    });
}

TEST(ApnProfile, ReadsAnOldSecretButNoOtherKeyOfTheStore) {
    run([] {
        Client().create("/11", kNameAndAuthentication);
        std::string record = content(file_of(kApnProfileObject));
        for (const std::string name : {"101_psk.bin", "lwm2m_sw_0", "lwm2m_apn_1"}) {
            ASSERT_EQ(SSL_cert_store(name.c_str(), ssl::kPskTable, "key", 3), 0);
            put_file(file_of(kApnProfileObject),
                     std::string(record).replace(335, 12, '\1' + name + '\0', 0, 12));
            EXPECT_EQ(Client().get("/11/0/6"), "") << name;
        }

        record.replace(3, 716, 716, 'x');
        record[719] = record[721] = 7;
        put_file(file_of(kApnProfileObject),
                 record.replace(54, 1, 1, '\0') + record.substr(0, 100));
        EXPECT_EQ(Client().put("/11/0/0", "B"), kChanged);
        EXPECT_EQ(content(file_of(kApnProfileObject)).substr(335, 12), "\1lwm2m_apn_0");
        Client client;
        EXPECT_EQ(client.get("/11/0/6"), std::string(127, 'x'));
        EXPECT_EQ(client.get("/11/0/4") + client.get("/11/0/24"), "31");

        lwm2m_delete_object_secrets();
        EXPECT_FALSE(file_exists(kSecretItem));
        EXPECT_TRUE(file_exists("/datatx/private/ssl/psk_table/101_psk.bin"));
    });
}

TEST(ApnProfile, QuickWritesMakeOneRequestAndADeleteWithdrawsIt) {
    run([] {
        Client client;
        client.create("/11", kNameAndAuthentication);
        EXPECT_EQ(steps_of([&] { client.put("/11/0/1", "one"), client.put("/11/0/1", "two"); }),
                  "search search 237 ");
        EXPECT_EQ(in_modem("one") + in_modem("two"), "0  ; ");
        EXPECT_EQ(steps_of([&] { client.put("/11/0/1", "three"), client.remove("/11/0"); }),
                  "search ");
    });
}

TEST(ApnProfile, AChangeThatTheModemRefusesIsTriedAgain) {
    run([] {
        Client client;
        client.create("/11", kNameAndAuthentication);
        script("fail wds 237 3");
        EXPECT_EQ(client.put("/11/0/1", "late"), kChanged);
        EXPECT_EQ(in_modem("late"), "");
        testing_kernel::sleep_ms(6000);
        EXPECT_EQ(in_modem("late"), "0  ; ");
    });
}

TEST(ApnProfile, ASlowModemHoldsUpNoTimer) {
    run([] {
        Client client;
        client.create("/11", kNameAndAuthentication);
        script("late wds 237 5000");
        client.put("/11/0/1", "slow");
        static bool has_fired;
        timer_type timer{};
        timer_def_osal(
            &timer, nullptr, kTimerNotifyFunc1, +[](std::uint32_t) { has_fired = true; }, 0);
        timer_set(&timer, 100, 0, 2);
        settle();
        EXPECT_TRUE(has_fired);
        timer_undef(&timer);
    });
}

TEST(ApnProfile, AWriteWaitsTwoSecondsAtMostForTheValueThatItReplaces) {
    run([] {
        Client client;
        client.create("/11", kNameAndAuthentication);
        client.put("/11/0/1", "one");
        settle();
        script("lose wds 240");
        const std::uint64_t begin = kron_sysclock_get_ticks();
        EXPECT_EQ(client.put("/11/0/3", "0"), kChanged);
        EXPECT_LT(kron_sysclock_get_ticks() - begin, 2500 * kKronCountsPerMs);
    });
}

TEST(ApnProfile, AWriteIsRefusedWhileTheModemDoesNotTellItsProfiles) {
    run([] {
        Client client;
        client.create("/11", kNameAndAuthentication);
        client.put("/11/0/1", "meter");
        client.put("/11/0/5", "old");
        settle();
        script("lose wds 241");
        EXPECT_EQ(client.put("/11/0/5", "new"), kBadRequest);
        EXPECT_EQ(client.put("/11/0/5", "new"), kChanged);
        settle();
        EXPECT_NE(in_modem("meter").find("new"), std::string::npos);
    });
}

TEST(ApnProfile, JoinsTwoProfilesOfOneFamilyAndSwitchesItOff) {
    run([] {
        ASSERT_TRUE(modem::set_profile(5, {.pdp_type = kWdsPdpIpv4, .apn = "both"}));
        ASSERT_TRUE(modem::set_profile(6, {.pdp_type = kWdsPdpIpv6, .apn = "both"}));
        Client client;
        client.create("/11", kNameAndAuthentication);
        EXPECT_EQ(steps_of([&] { client.write("/11/0", text_tlv(1, "both") + "c11833"); }),
                  "239 search 238 ");
        EXPECT_EQ(in_modem("both"), "3  ; ");

        apn_cfg bound{};
        bound.id = 101;
        client.context.apns = &bound;
        EXPECT_EQ(client.set("/11/0/3", text_value("0")), 1);
        EXPECT_EQ(client.context.servers->changes, kApnChanged);
        EXPECT_EQ(client.get("/11/0/3"), "0");
        EXPECT_EQ(in_modem("both"), "3   off; ");
        ASSERT_TRUE(modem::set_profile(5, {.apn = "both"}));
        EXPECT_EQ(client.get("/11/0/3"), "1");

        iotapp_pcx_wds_release();
        EXPECT_EQ(client.get("/11/0/3"), "0");
        EXPECT_EQ(client.put("/11/0/5", "me"), kBadRequest);
    });
}

// Many servers write none.
TEST(ApnProfile, WithoutAPdnTypeTheModemGetsThatOfTheCall) {
    run([] {
        const auto dial = [](std::uint8_t family) {
            const testing_dss::Call call("meter");
            apn_conn_event_cb(call, 0, kApnCallRegistered, family);
            return in_modem("meter");
        };
        {
            Client client;
            client.create("/11", kNameAndAuthentication);
            client.put("/11/0/1", "meter");
            EXPECT_EQ(dial(lwm2m_client::kIpv4), "0  ; ");
            EXPECT_EQ(dial(kNonIp), "0  ; 4  ; ");
        }
        ASSERT_TRUE(modem::remove_profile(modem::find_profile(kWdsPdpIpv4, "meter")));
        Client client;
        EXPECT_EQ(dial(kNonIp), "4  ; ");
        EXPECT_EQ(dial(lwm2m_client::kIpv6), "0  ; 4  ; ");
        client.put("/11/0/24", "0");
        settle();
        EXPECT_EQ(steps_of([&] { dial(lwm2m_client::kIpv4); }), "");
    });
}

TEST(ApnProfile, TheFactorysApnCannotBeSwitchedOff) {
    run([] {
        for (const std::string apn : {"", "app"}) {
            configure("APN=" + apn + ";");
            Client client;
            client.create("/11", kNameAndAuthentication);
            client.put("/11/0/1", apn.empty() ? "internet" : "App");
            EXPECT_EQ(client.put("/11/0/3", "0"), kBadRequest);
            EXPECT_EQ(client.get("/11/0/3"), "1");
            client.put("/11/0/1", "admin");
            EXPECT_EQ(client.put("/11/0/3", "0"), kChanged);
            client.remove("/11/0");
        }
    });
}

TEST(ApnProfile, GivesATransportOnlyWhatWasWritten) {
    run([] {
        Client client;
        client.create("/11", "c10041 c10400");
        apn_profile_params params;
        EXPECT_EQ(apn_conn_profile_action(11 << 16, &params), -7);
        EXPECT_EQ(apn_conn_profile_action(10 << 16, &params), -2);
        EXPECT_EQ(client.put("/11/0/0", std::string(51, 'n')), kBadRequest);
        EXPECT_EQ(client.put("/11/0/1", std::string(151, 'n')), kBadRequest);
        EXPECT_EQ(client.put("/11/0/5", ""), kBadRequest);
        EXPECT_EQ(client.put("/11/0/24", "4"), kBadRequest);
        EXPECT_EQ(client.put("/11/0/22", "1:1"), kMethodNotAllowed);
        EXPECT_EQ(client.get("/11/0/8"), "4.05");
        EXPECT_EQ(client.write("/11/0", text_tlv(1, "a") + text_tlv(7, "5,70") + "c11832"),
                  kChanged);

        ASSERT_EQ(apn_conn_profile_action(11 << 16, &params), 0);
        const heap::Ptr<std::uint32_t> retries(params.retry_list);
        EXPECT_EQ(params.written, 0xCB);
        EXPECT_EQ(params.apn + std::string(params.user_name), "a");
        EXPECT_EQ(std::pair(+params.authentication, +params.family), std::pair(1, 3));
        EXPECT_EQ(std::vector(retries.get(), retries.get() + params.retry_count),
                  (std::vector{5u, 70u}));
    });
}

TEST(ApnProfile, ShowsItsCallAndTheNewestAttempts) {
    run([] {
        configure("CONNECTION_COUNT=3;");
        Client client;
        client.create("/11", kNameAndAuthentication);
        testing_dss::Call call("internet");
        const auto tell = [&](ApnEvent event) { apn_conn_event_cb(call, kNoId, event, kIpv4); };
        tell(kApnCallAttempted);
        EXPECT_EQ(client.get("/11/0/9"), "4.04");

        tell(kApnCallRegistered);
        for (const char* code : {"8", "9", "27", "150"}) {
            script(std::string("call refuse ") + code);
            tell(kApnCallAttempted);
            call.start();
            tell(kApnCallFailed);
        }
        tell(kApnCallAttempted);
        ASSERT_EQ(call.start(), testing_dss::Events{DSS_EVT_NET_IS_CONN});
        tell(kApnCallConnected);
        EXPECT_EQ(client.values("/11/0/10"), "10[0=0 1=1 2=1]");
        EXPECT_EQ(client.values("/11/0/11"), "11[1=255 2=27]");
        EXPECT_EQ(client.get("/11/0/9/0").substr(0, 7), "1748736");
        EXPECT_EQ(client.get("/11/0/12/0"), "4.04");
        const std::string all = client.values("/11/0");
        EXPECT_EQ(all.substr(all.find("15[")).substr(0, 60),
                  "15[0='10.0.2.15'] 16[0=''] 17[0='255.255.255.0'] 18[0='10.0.");

        tell(kApnCallReleased);
        EXPECT_EQ(client.get("/11/0/12/0").substr(0, 7), "1748736");
        EXPECT_EQ(client.get("/11/0/15"), "4.04");
    });
}

TEST(ApnProfile, ShowsTheTrafficAndBothAddressesOfADualCall) {
    run([] {
        Client client;
        client.create("/11", "c10041 c10403 c11803");
        testing_dss::Call four("internet"), six("internet", kDssIpv6);
        for (const auto& [call, family] :
             {std::pair(&four, lwm2m_client::kIpv4), std::pair(&six, lwm2m_client::kIpv6)}) {
            apn_conn_event_cb(*call, 0, kApnCallRegistered, family);
            ASSERT_EQ(call->start(), testing_dss::Events{DSS_EVT_NET_IS_CONN});
            apn_conn_event_cb(*call, 0, kApnCallConnected, family);
        }
        EXPECT_EQ(client.values("/11/0/16"), "16[0='' 1='64']");
        EXPECT_EQ(client.values("/11/0/17"), "17[0='255.255.255.0' 1='']");
        EXPECT_EQ(client.values("/11/0/15"), "15[0='10.0.2.15' 1='2001:DB8::2:0:0:0:15']");
        dxi_Net_Ping(testing_net::kGateway, 8);
        EXPECT_EQ(client.get("/11/0/23") + " " + client.get("/11/0/13"), "1 36");
        apn_conn_event_cb(six, 0, kApnCallStopped, lwm2m_client::kIpv6);
        EXPECT_EQ(client.values("/11/0/16"), "16[0='']");
    });
}

}  // namespace
