// The client and its bootstrap server.
#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "platform/hw/clock.h"
#include "platform/modem/data/links.h"
#include "platform/tls/testing.h"

namespace {

using namespace testing_client;
using namespace std::string_literals;

// Plays a bootstrap server and the servers it leads to against a running client, and checks whom
// the client turns to, when, and with what. A test writes the settings and the factory's
// documents, starts the client and waits for the request to "/bs". Only then does the client take
// the bootstrap server's writes and deletions; "post /bs" ends them, and its answer tells whether
// the client accepts the result. What a server hears next shows what has become of the accounts.
// The helpers further down begin another bootstrap through a file and a restart.
constexpr char kRequest[] = "POST /bs?ep=urn:imei-msisdn:490154203237518-15550001111";

void start_unprovisioned(const Manager& bootstrap, const std::string& config,
                         const std::string& documents = "") {
    // The settings and the documents have to lie on the flash before the client starts. Unless the
    // documents bring one, there is no account but that of the bootstrap server, which is /0/0.
    provision({.config = config});
    put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0) + documents);
    lwm2m_client_start();
}

// An account and its server instance, both with the number 101. The account is /0/1, since the
// bootstrap server has /0/0. Its lifetime of 50 differs from the 1000 that the tests write, so a
// registration shows which of them counts.
constexpr char kOldServer[] =
    R"({"bn":"/0/1/","e":[{"n":"0","sv":"coap://10.0.2.2:1"},{"n":"1","bv":false},)"
    R"({"n":"2","v":3},{"n":"10","v":101}]})"
    "\n"
    R"({"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":50},{"n":"6","bv":true},{"n":"7","sv":"U"}]})";

TEST(Bootstrap, LeadsToARegistrationAndIsNotRepeated) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "PER_REGSTATUS_FEAT=0;");
        ASSERT_EQ(bootstrap.next(30), kRequest);
        lead_to(server.uri(), bootstrap);
        EXPECT_TRUE(server.next(30).ends_with("&b=U&lt=1000"));
        EXPECT_EQ(bootstrap.repeat(), "2.04") << "the first answer to the finish may be lost";
        for (const char* link : {"</1/0>", "</3/0>", "</4>", "</6>", "</7>", "</10>"})
            EXPECT_NE(server.last.payload.find(link), std::string::npos) << link;
        EXPECT_EQ(server.ask("get /1/0/1"), "2.05 1000");
        // After the end of the bootstrap its server has no say any more, and does not even get a
        // refusal.
        EXPECT_EQ(bootstrap.ask("delete /"), "");

        lwm2m_client::raise(LWM2M_RESTART_IND);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(bootstrap.next(1), "");
    });
}

// It numbers its accounts from 0, where the factory has put its own. A restart in the middle finds
// the way back.
TEST(Bootstrap, AnAccountMayTakeThePlaceOfTheBootstrapServers) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "");
        const std::string own = account(server.uri());
        // The header that a whole object's payload needs before each instance in the TLV format: 8
        // stands for an instance with a length of one byte, then come its number 0 and the length.
        // The account is in hexadecimal digits, hence half their count; it has to stay below 256
        // bytes.
        const std::string instance = std::string{8, 0, char(own.size() / 2)};
        const std::string single = "put /0/0 11542 0x" + own;
        const std::string whole = "put /0 11542 0x" + testing_bytes::to_hex(instance) + own;
        // Deletes what can go and then writes over /0/0, where the bootstrap server's own account
        // is. A failed ASSERT leaves this lambda but not the test.
        const auto replace_by = [&](const std::string& put) {
            ASSERT_EQ(bootstrap.next(60), kRequest);
            EXPECT_EQ(bootstrap.ask("delete /"), "2.02");
            EXPECT_EQ(bootstrap.ask(put), "2.04");
        };
        for (const std::string& put : {whole, single}) {
            replace_by(put);
            // The bootstrap has no end yet. The next round gets its request at the old address, so
            // the account written over /0/0 must not have replaced the stored one for good.
            lwm2m_client::raise(LWM2M_RESTART_IND);
        }
        replace_by(single);
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).ends_with("&lt=1000"));
        EXPECT_EQ(bootstrap.next(30), "");
    });
}

// Among the rights, 0 is the number of the entry for all the others.
TEST(Bootstrap, ItsServerMayHaveNoNumberAndTakesNobodysRightsAway) {
    run([] {
        Manager bootstrap, first, second;
        std::string own = bootstrap_server(bootstrap.uri(), 0);
        // Seven characters make way for five: the number 100 becomes 0.
        own.replace(own.find(R"("v":100)"), 7, R"("v":0)");
        provision({});
        // All may read the device, which is 101's.
        put("/datatx/bootstrap.ini", own + second_server(second.uri()) +
                                         R"({"bn":"/2/0/","e":[{"n":"0","v":3},{"n":"1","v":0},)"
                                         R"({"n":"2/0","v":1},{"n":"3","v":101}]})");
        lwm2m_client_start();
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("put /0/0 11542 0x" + account(first.uri())), "2.04");
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(first.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(second.next(30).starts_with("POST /rd?"));
        // The second server has no entry of its own here and reads by entry 0. If the bootstrap
        // server's number 0 were taken for that entry and its rights removed, the answer would be
        // 4.01.
        EXPECT_EQ(second.ask("get /3/0/0"), "2.05 Brant");
    });
}

// Also without a "DELETE /2". The factory lets all do everything with the device. Here it is 101's.
class BootstrapRights : public testing::TestWithParam<std::vector<const char*>> {};
// The same rights in three ways: over the factory's instance, as a second instance beside it, and
// resource by resource. In the bytes, c1 begins a resource of one byte, followed by its number and
// value: 0 is 3 for the object, 1 is 0 for the instance, and 3 is 0x65, which is 101, for the
// owner. There are no entries for others.
INSTANTIATE_TEST_SUITE_P(Writes, BootstrapRights,
                         testing::Values(std::vector{"put /2/0 11542 0xc10003c10100c10365"},
                                         std::vector{"put /2/1 11542 0xc10003c10100c10365"},
                                         std::vector{"put /2/1/0 0 3", "put /2/1/1 0 0",
                                                     "put /2/1/3 0 101"}));

TEST_P(BootstrapRights, TakeThePlaceOfOthersForTheirInstance) {
    run([] {
        Manager bootstrap, first, second;
        provision({});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0) +
                                         second_server(second.uri()) +
                                         R"({"bn":"/2/0/","e":[{"n":"0","v":3},{"n":"1","v":0},)"
                                         R"({"n":"2/0","v":15},{"n":"3","v":101}]})");
        lwm2m_client_start();
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("put /0/2 11542 0x" + account(first.uri())), "2.04");
        EXPECT_EQ(bootstrap.ask("put /1/2 11542 0x" + kServer), "2.04");
        for (const char* const write : GetParam()) EXPECT_EQ(bootstrap.ask(write), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(first.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(second.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(first.ask("get /3/0/0"), "2.05 Brant");
        // The factory's entry 0 with all the rights, 15, must be gone also where the new rights
        // have come as /2/1. If both instances counted, this server could still read.
        EXPECT_EQ(second.ask("get /3/0/0"), "4.01");
    });
}

// The factory's settings have the rest. Without a call for its only server the client would end.
TEST(Bootstrap, AnAccountMayLinkAProfileThatLeavesTheApnOrItsFamilyToTheDevice) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "VERSION=1.1;APN=internet;");
        // Both begin with resource 0, the name "p". The first sets resource 2 to 1 and has no APN.
        // The second has the APN "n" in resource 1, and resource 24 (0x18) is 0.
        const std::string kAutomatic = "c10070c10201c10403", kNonIp = "c10070c1016ec10403c11800";
        for (const std::string& profile : {kAutomatic, kNonIp}) {
            ASSERT_EQ(bootstrap.next(60), kRequest);
            EXPECT_EQ(bootstrap.ask("delete /"), "2.02");
            EXPECT_EQ(bootstrap.ask("put /0/1 11542 0x" + account(server.uri())), "2.04");
            EXPECT_EQ(bootstrap.ask("put /11/0 11542 0x" + profile), "2.04");
            // The six bytes added to the server are its resource 10 with a link of four bytes:
            // 000b is object 11 and 0000 its instance 0, the profile written just before.
            EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer + "c40a000b0000"), "2.04");
            EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
            EXPECT_TRUE(server.next(30).starts_with("POST /rd?")) << profile;
            // Takes the client back to the factory's state, so that the second profile gets a
            // bootstrap of its own. The server hears of the end of its registration first.
            lwm2m_client::raise(LWM2M_FACTORY_RESET_IND);
            EXPECT_EQ(server.next(), "DELETE /rd/5a");
        }
    });
}

// A server has deleted the only one.
TEST(Bootstrap, AccountsThatLeadToNobodyLastForAnHour) {
    run_managed([](Manager& server) {
        put(lwm2m_client::kConfigFile, "{WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=30;}");
        EXPECT_EQ(server.ask("delete /1/0"), "2.02");
        lwm2m_client::raise(LWM2M_RESTART_IND);
        // The first value only opens the loop, which passes over updates of the old registration.
        // Silence for 3700 s gives an empty string; that ends the loop too, and fails the check
        // below.
        std::string heard = "POST /rd/5a";
        while (heard.starts_with("POST /rd/5a")) heard = server.next(3700);
        EXPECT_TRUE(heard.starts_with("POST /rd?"));
    });
}

// The bootstrap server has led to another one, and is asked again where that fails.
void start_with_way_back(Manager& bootstrap, const Manager& server, const std::string& config) {
    // BS_IF_REG_FAILS=1 is what sends the client back to the bootstrap server after a failed
    // registration. It has to be there before the start.
    put(lwm2m_client::kCarrierFile,
        "APN_NAME=internet\nSHORT_SERVER_ID1=101\nBS_IF_REG_FAILS=1\n;");
    start_unprovisioned(bootstrap, config);
    ASSERT_EQ(bootstrap.next(30), kRequest);
    lead_to(server.uri(), bootstrap);
}

// Each datagram waits in the modem for a moment.
class WeakCell : public modem::LinkFilter {
  public:
    WeakCell() : LinkFilter(0) {}
    // The alarm holds a pointer to this object and must not go off after its end.
    ~WeakCell() { hw::alarm_clear(alarm_); }

    // Keeps a copy, as the packet is sent later. Only the first in an empty queue sets the alarm;
    // the others find it running. Three that come at once thus leave after 0.25, 0.5 and 0.75 s,
    // in their order.
    void from_module(std::span<const std::uint8_t> packet) override {
        waiting_.emplace_back(packet.begin(), packet.end());
        if (waiting_.size() == 1) wait();
    }

  private:
    void wait() { hw::alarm_set(alarm_, hw::clock_now() + hw::kCountsPerSecond / 4); }
    void send() {
        // The packet leaves the queue after it is sent. One that came in meanwhile would find the
        // queue not empty and set no second alarm; the check below sets it for what is left.
        to_network(waiting_.front());
        waiting_.pop_front();
        if (!waiting_.empty()) wait();
    }

    std::deque<std::vector<std::uint8_t>> waiting_;
    hw::Alarm alarm_{[](void* self) { static_cast<WeakCell*>(self)->send(); }, this};
};

TEST(Bootstrap, ItsServerHearsOfTheEndAlsoWhereTheOthersHaveAnotherApn) {
    run([] {
        Manager bootstrap, server;
        // Holds back the answer to "post /bs" for a quarter of a second. The client must not give
        // up the bootstrap server's APN for that of the others before the answer is out.
        const WeakCell cell;
        start_with_way_back(bootstrap, server, "");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
    });
}

// From an application, with STARTUP_MODE=1.
int order(std::uint8_t type) {
    // Waits before it takes the lock: the client needs the engine itself to become ready, and the
    // order fails without a context.
    EXPECT_TRUE(within(20, lwm2m_client::is_ready));
    const lwm2m_client::EngineLock lock;
    const lwm2m_config_data request{0, type, nullptr};
    return lwm2m_app_config_bootstrap(&request);
}

TEST(Bootstrap, AServerWhoseAccountComesWhileTheClientRunsMayHaveAnyNumber) {
    run([] {
        Manager bootstrap;
        std::string account = bootstrap_server(bootstrap.uri(), 0);
        // The number is 7 instead of the usual 100, so the client has to know a bootstrap account
        // by something else.
        account.replace(account.find(R"("v":100)"), 7, R"("v":7)");
        provision({.config = "STARTUP_MODE=1;"});
        put("/datatx/bootstrap.ini", account);
        lwm2m_client_start();
        EXPECT_EQ(order(LWM2M_CONFIG_START), LWM2M_OK);
        EXPECT_EQ(bootstrap.next(30), kRequest);
    });
}

// The next owner's server has not refused the module.
TEST(Bootstrap, IsNotPutOffAnyMoreWhenAnApplicationResetsTheClient) {
    run([] {
        Manager bootstrap, server;
        put(lwm2m_client::kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nBS_IF_REG_FAILS=1\n;");
        start_unprovisioned(bootstrap, "STARTUP_MODE=1;ENABLE_PSM=0;");
        EXPECT_EQ(order(LWM2M_CONFIG_START), LWM2M_OK);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        lead_to(server.uri(), bootstrap);
        ASSERT_EQ(server.receive(30).path, "/rd");
        server.answer(coap::kForbidden);
        sleep_s(5);
        EXPECT_EQ(order(LWM2M_CONFIG_START), LWM2M_OK);
        // The refusal puts the next bootstrap off, even if an application orders a start. These
        // ten minutes of silence show that, so that the request after the reset can only come from
        // the reset.
        EXPECT_EQ(bootstrap.next(600), "");
        EXPECT_EQ(order(LWM2M_CONFIG_FACTORY_RESET), LWM2M_OK);
        sleep_s(5);
        EXPECT_EQ(order(LWM2M_CONFIG_START), LWM2M_OK);
        EXPECT_EQ(bootstrap.next(60), kRequest);
    });
}

// Its accounts go at once. A module that stays awake would be lost for a day.
TEST(Bootstrap, FollowsWithinAnHourOnAServerThatFails) {
    run([] {
        Manager bootstrap, server;
        start_with_way_back(bootstrap, server, "ENABLE_PSM=0;");
        ASSERT_EQ(server.receive(30).path, "/rd");
        server.answer(coap::kForbidden);
        // The hour that the client may wait, with 100 s to spare.
        EXPECT_EQ(bootstrap.next(3700), kRequest);
    });
}

// Many networks end a call that is idle for half an hour. The next one begins with another attempt.
TEST(Bootstrap, FollowsOnASilentServerAlsoWhereNoDataCallLastsForAnHour) {
    run([] {
        constexpr int kHour = 3600;
        Manager bootstrap, server;
        start_with_way_back(bootstrap, server, "ENABLE_PSM=0;");
        const double first_s = now_s();
        // Each round lets a call live for twenty minutes and then drops it, so that none lasts for
        // the hour after which the client turns back. The time without an answer has to be counted
        // across the calls. The server hears the attempts and keeps silent.
        while (!bootstrap.receive(kHour / 3)) {
            ASSERT_LT(now_s(), first_s + 4 * kHour);
            script("call drop 0 36");
        }
        // Nor may the dropped calls bring the client back too early.
        EXPECT_GT(now_s(), first_s + kHour);
    });
}

// A module that sleeps does not wait for a cycle without asking: the server may only be away.
TEST(Bootstrap, FollowsAfterACycleInWhichABusyServerWasAskedAgainAndAgain) {
    run([] {
        constexpr int kHour = 3600, kCycle = 6 * kHour;
        Manager bootstrap, server;
        start_with_way_back(bootstrap, server,
                            "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=" + std::to_string(kCycle) + ";");
        const double first_s = now_s();
        double last_s = first_s;
        // Listens to both servers in turn, for 20 s each, and refuses each registration as a busy
        // server does. The limit inside is the cycle of six hours and three more, so a client that
        // never turns back fails the test instead of holding it up.
        while (!bootstrap.receive(20)) {
            ASSERT_LT(now_s(), first_s + kCycle + 3 * kHour);
            if (!server.receive(20)) continue;
            server.answer(coap::kUnavailable);
            last_s = now_s();
        }
        // It has gone on asking for more than half of the cycle, and has not just waited for the
        // cycle's end.
        EXPECT_GT(last_s, first_s + 3 * kHour);
        EXPECT_GT(now_s(), first_s + kCycle);
    });
}

TEST(Bootstrap, AServerThatHasLedToNobodyIsAskedAgainAfterAPause) {
    // The cases follow on each other in one life. Three times the end of a bootstrap that leads to
    // nobody is accepted; after that it is refused with 4.06, be it after a deletion, a changed
    // flag or an account without its server instance. Another address for the bootstrap server
    // itself is a way on, and is accepted again.
    const std::pair<std::string, std::string> kCases[] = {
        {"put /1/0 11542 0x" + kServer, "2.04"},  // without an account
        {"delete /1", "2.04"},
        {"delete /1", "2.04"},
        {"delete /1", "4.06"},
        {"put /0/0/1 0 0", "4.06"},
        {"put /0/0 11542 0x" + account("coap://10.0.2.2:1"), "4.06"},
        {"put /0/0/0 0 nowhere", "2.04"},  // it may know another bootstrap server
    };
    run([&] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=60;");
        for (const auto& [replace, finished] : kCases) {
            EXPECT_EQ(bootstrap.next(400), kRequest) << replace;
            EXPECT_TRUE(bootstrap.ask(replace).starts_with("2.0"));
            EXPECT_EQ(bootstrap.ask("post /bs"), finished);
        }
        // The last case has written "nowhere" as the bootstrap server's address. The request still
        // comes to the old one, so the client has gone back to the account that worked.
        EXPECT_EQ(bootstrap.next(400), kRequest);
        lead_to(server.uri(), bootstrap);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
    });
}

// The bootstrap server that it was led to may only have been away.
TEST(Bootstrap, AModuleThatStaysAwakeIsLedOnAgainWithinTwoHours) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "ENABLE_PSM=0;");
        // One bootstrap that leaves the client without a server; true when its end is accepted all
        // the same. The first loop below runs until a refusal, the second until the client accepts
        // such an end again, and the time between the two is what counts.
        const auto is_led_on = [&] {
            EXPECT_EQ(bootstrap.next(4000), kRequest);  // an hour after it was given up
            EXPECT_EQ(bootstrap.ask("delete /1"), "2.02");
            return bootstrap.ask("post /bs") == "2.04";
        };
        while (is_led_on()) continue;
        const double refused_s = now_s();
        while (!is_led_on() && now_s() < refused_s + 7200) continue;
        EXPECT_LT(now_s(), refused_s + 7200);
    });
}

TEST(Bootstrap, EachCommandGetsItsAnswer) {
    // All cases run in one bootstrap, and later ones build on earlier ones. With /0/1 its server
    // instance goes too, so "get /1" then lists no instance. The payload that begins with 08040d
    // holds instance 4 with 13 bytes, hence the later "</1/4>". Deleting all of /0 spares /0/0,
    // the bootstrap server's own account. Among the formats, 40 is the link format, 50 JSON and
    // 11542 TLV.
    const std::pair<std::string, std::string> kCases[] = {
        {"get /0 40", R"(2.05 lwm2m="1.0",</0/0>,</0/1>;ssid=101)"},
        {"get /0", "4.00"},
        {"get /0/1 40", "4.00"},
        {"get /99 40", "4.04"},
        {"get /", ""},
        {"get /bs", ""},
        {"post /3/0/4", "4.00"},
        {"delete /0/0", "4.05"},
        {"delete /0/7", "4.04"},
        {"delete /1/0/1", "4.00"},
        {"delete /0/1", "2.02"},
        {"get /1 40", R"(2.05 lwm2m="1.0",</1>)"},
        {"put /1/0 50 x", "4.15"},
        {"put /1 11542", "4.00"},
        {"put /1 11542 0xff", "5.00"},
        {"put /1 11542 0x" + kServer, "4.00"},
        {"put /1 11542 0x08040d" + kServer, "2.04"},
        {"put /0/5 11542 0x" + account("coap://x:1"), "2.04"},
        {"put /0/65534 11542 0x" + account("coap://x:1"), "4.00"},
        {"put /1/65534 11542 0x" + kServer, "4.00"},
        {"get /1 40", R"(2.05 lwm2m="1.0",</1/4>;ssid=101)"},
        {"delete /0", "2.02"},
        {"get /0 40", R"(2.05 lwm2m="1.0",</0/0>)"},
    };
    run([&] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "", kOldServer);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_TRUE(
            bootstrap.ask("get / 40")
                .starts_with(
                    R"(2.05 lwm2m="1.0",</0/0>,</0/1>;ssid=101,</1/0>;ssid=101,</2>,</3/0>)"));
        for (const auto& [command, answer] : kCases)
            EXPECT_EQ(bootstrap.ask(command), answer) << command;
        EXPECT_EQ(status_of(101), -1);
    });
}

TEST(Bootstrap, AnAccountThatIsWrittenOverInBlocksCounts) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "", kOldServer);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        for (const int number : {0, 1, 2}) {
            // A block has 16 bytes, which are 32 hexadecimal digits. The last one takes what is
            // left, so the account has to have between 33 and 48 bytes for three blocks. The first
            // two announce more and get 2.31, and the write counts with the third.
            const std::string answer = bootstrap.ask(
                "put /0/1 11542 0x" + account(server.uri()).substr(number * 32, 32),
                [=](coap_message& m) { coap_set_block1(&m, number, number < 2, 16); });
            EXPECT_EQ(answer.substr(0, 4), number < 2 ? "2.31" : "2.04");
        }
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).ends_with("&lt=1000"));
        EXPECT_EQ(server.next(), "");
    });
}

TEST(Bootstrap, ResourcesMayComeOneByOneButNoSecondBootstrapAccount) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "", kOldServer);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        // The account ends in three resources of six digits each. The first of them, 18 digits
        // before the end, is resource 1, and c10101 sets it to 1: this makes it another bootstrap
        // server's account.
        const std::string other =
            account(bootstrap.uri()).replace(account(bootstrap.uri()).size() - 18, 6, "c10101");
        EXPECT_EQ(bootstrap.ask("put /0/2 11542 0x" + other), "4.00");
        EXPECT_EQ(bootstrap.ask("delete /0/1"), "2.02");
        // Between these writes the account is incomplete, with a mode that needs an identity and a
        // key but without them. Each write is accepted nevertheless; the whole is looked at later.
        for (const char* resource : {"0 0 coaps://10.0.2.2:9", "1 0 0", "2 0 0", "3 42 me",
                                     "5 42 0123456789abcdef", "10 0 101"})
            EXPECT_EQ(bootstrap.ask(std::string("put /0/1/") + resource), "2.04") << resource;
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        // No server is played at that address. The minute gives the client time to set up the
        // connection, and then its stored key and its log tell whether the identity and the key
        // have found together.
        sleep_s(60);
        EXPECT_EQ(dxi_Net_SSL_Cert_File_Exists("101_psk.bin", ssl::kPskTable), 0);
        EXPECT_FALSE(has_logged("Configuring SSL failed"));
    });
}

// Gives the bytes with their length, since the items contain zeros. The checks are EXPECT, because
// ASSERT cannot stand in a function that returns a value.
std::string stored(const char* name, ssl::StoreType type) {
    ssl::Path path;
    ssl::Loaded item;
    EXPECT_EQ(SSL_cert_get_abs_path(name, type, path, sizeof path, false), 0);
    EXPECT_EQ(item.load(type, path), 0) << name;
    return {item.bytes().begin(), item.bytes().end()};
}

void let_applications_ask_for_bootstraps() {
    // Here a file stands for the applications' wish, and its content does not matter. The hook is
    // set before the client runs, as the client asks it when it starts.
    lwm2m_client::client_hooks.load_rebootstrap_request = [](bool* is_requested) {
        *is_requested = lwm2m_client::file_exists(lwm2m_client::kRebootstrapFile);
        return 0;
    };
}

// The first one, which changes nothing.
void finish_bootstrap(Manager& bootstrap, Manager& server) {
    // With no writes in between, the accounts from the factory's documents stay as they are, and
    // the server registers the client from those.
    ASSERT_EQ(bootstrap.next(30), kRequest);
    EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
    EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
}

void begin_another(Manager& bootstrap) {
    // The wish has to be there before the restart, which is when the client looks for it. A failed
    // ASSERT leaves only this helper, and the test goes on.
    put(lwm2m_client::kRebootstrapFile, "");
    lwm2m_client::raise(LWM2M_RESTART_IND);
    ASSERT_EQ(bootstrap.next(30), kRequest);
}

// The answer to the end of another bootstrap with that one command.
std::string bootstrap_with(const std::string& command, Manager& bootstrap) {
    begin_another(bootstrap);
    // Fits writes but no deletions, which are answered with 2.02.
    EXPECT_EQ(bootstrap.ask(command), "2.04");
    return bootstrap.ask("post /bs");
}

TEST(Bootstrap, AKeyAndItsIdentityMayBeReplacedAlone) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "", kSecureServer);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_EQ(bootstrap_with("put /0/2/5 42 another", bootstrap), "2.04");
        // Behind the first four bytes come the identity and the key, each after its length in two
        // bytes, the high one first: 0 2 "me" and 0 7 "another". The s after the literal keeps the
        // zeros in the string. The identity is still the factory's.
        EXPECT_EQ(stored("103_psk.bin", ssl::kPskTable), "\xB7\0\0\1\0\2me\0\7another"s);
        EXPECT_EQ(bootstrap_with("put /0/2/3 42 you", bootstrap), "2.04");
        // The key written in the bootstrap before is kept, although this one has brought only an
        // identity.
        EXPECT_EQ(stored("103_psk.bin", ssl::kPskTable), "\xB7\0\0\1\0\3you\0\7another"s);
    });
}

TEST(Bootstrap, AnIdentityMeansNothingBesideAPreloadedKey) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap;
        // An identity and, after the colon, the key in hexadecimal digits: 6b is the "k" that the
        // stored item below ends with.
        put("/datatx/ssl/103_server.psk", "me:6b");
        std::string account = kSecureServer;
        // The size of the literal includes its closing zero, so one character more than the entry
        // goes: the comma behind it. Without that the document would not be valid JSON.
        account.erase(account.find(R"({"n":"5")"), sizeof R"({"n":"5","sv":"k"})");
        start_unprovisioned(bootstrap, "", account);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_EQ(bootstrap_with("put /0/2/3 42 you", bootstrap), "2.04");
        // The new identity "you" is accepted but not stored. The preloaded pair belongs together,
        // and "me" with "k" stays.
        EXPECT_EQ(stored("103_psk.bin", ssl::kPskTable), "\xB7\0\0\1\0\2me\0\1k"s);
    });
}

TEST(Bootstrap, ACertificateMayBeRenewedAloneIfItIsForTheSameKey) {
    using testing_tls::make;
    // The renewed certificate is another one for the first party's key, while the other party has
    // a key of its own.
    const testing_tls::Party own = make({.name = "device"}), other = make({.name = "other"}),
                             renewed = make({.name = "renewed", .key_of = &own});
    // A bootstrap server writes a certificate in its binary form, whereas the preloaded files hold
    // text.
    const auto der = [](const testing_tls::Party& party) {
        const auto list = tls::read_certificates(testing_tls::bytes(party.certificate));
        return std::string(list.front().der.begin(), list.front().der.end());
    };
    const auto write = [&](const testing_tls::Party& party) {
        return "put /0/2/3 42 0x" + testing_bytes::to_hex(der(party));
    };
    let_applications_ask_for_bootstraps();
    run([&] {
        Manager bootstrap;
        const auto preload = [](const testing_tls::Party& party) {
            put("/datatx/ssl/103_cert.pem", party.certificate);
            put("/datatx/ssl/103_cert_key.pem", party.key);
        };
        const auto preload_server = [](const testing_tls::Party& party) {
            put("/datatx/ssl/103_server_cert.pem", party.certificate);
        };
        preload(own);
        preload_server(other);
        std::string account = kSecureServer;  // what it has for an identity is no certificate
        // Changes the security mode from 0, a shared key, to 2, certificates. The shared key's
        // entry goes with the next statement.
        account.replace(account.find(R"("2","v":0)"), 9, R"("2","v":2)");
        account.erase(account.find(R"({"n":"5")"), sizeof R"({"n":"5","sv":"k"})");
        start_unprovisioned(bootstrap, "", account);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        const std::string before = stored("103_cert.bin", ssl::kCertificate);
        // The stored item has eight bytes before the certificate, here and after the renewal.
        EXPECT_EQ(before.substr(8, der(own).size()), der(own));
        preload(other);  // in vain, as the account has its key, and the server's certificate
        preload_server(own);
        // The write itself is still accepted, as the helper checks. The refusal comes with the end
        // of the bootstrap, when the certificate does not fit the stored key, and the old
        // certificate has to stay in use.
        EXPECT_EQ(bootstrap_with(write(other), bootstrap), "5.00");
        EXPECT_EQ(stored("103_cert.bin", ssl::kCertificate), before);
        EXPECT_EQ(bootstrap_with(write(renewed), bootstrap), "2.04");
        const std::string after = stored("103_cert.bin", ssl::kCertificate);
        EXPECT_EQ(after.substr(8, der(renewed).size()), der(renewed));
        // This item is the preloaded text as a whole. It is the first one: the file that was put
        // there later has not replaced it.
        EXPECT_EQ(stored("103_server_cert.bin", ssl::kDeviceIdentity), other.certificate);
    });
}

TEST(Bootstrap, AServerThatStaysHearsOfTheObjects) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap, server;
        // The server has the account /0/0 here, so the bootstrap server gets /0/1.
        start({.lifetime = 86400, .documents = bootstrap_server(bootstrap.uri(), 1)});
        finish_bootstrap(bootstrap, server);
        begin_another(bootstrap);
        EXPECT_EQ(bootstrap.ask("delete /7"), "2.02");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        // An update, since the registration outlasts the bootstrap. It carries the list of objects
        // again, because the bootstrap server may have changed them.
        EXPECT_EQ(server.next(30), "POST /rd/5a");
        EXPECT_NE(server.last.payload.find("</7>,"), std::string::npos) << server.last.payload;
    });
}

// Else it forgets the client long before the next update.
TEST(Bootstrap, AServerThatStaysHearsOfItsNewLifetime) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap, server;
        start({.lifetime = 500, .documents = bootstrap_server(bootstrap.uri(), 1)});
        finish_bootstrap(bootstrap, server);
        begin_another(bootstrap);
        EXPECT_EQ(bootstrap.ask("put /1/0/1 0 86400"), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        // The lifetime goes out alone, in an update of its own; the one with the objects follows.
        EXPECT_EQ(server.next(30), "POST /rd/5a?lt=86400");
        EXPECT_EQ(server.next(30), "POST /rd/5a");
        begin_another(bootstrap);
        EXPECT_EQ(bootstrap.ask("delete /1"), "2.02");
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        // The server instance is new as a whole after the deletion, so its binding is told too,
        // though it may be the same as before.
        EXPECT_EQ(server.next(30), "POST /rd/5a?lt=1000&b=U");
        EXPECT_EQ(server.next(30), "POST /rd/5a");
    });
}

// Many know only the bindings of version 1.0, and end at a refusal.
TEST(Bootstrap, TakesAgainWhatItHasTakenForANewAccount) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "VERSION=1.1;");
        ASSERT_EQ(bootstrap.next(30), kRequest);
        const std::string write = "put /1/0 11542 0xc10065c20103e8c10601c2075551";  // "UQ"
        EXPECT_EQ(bootstrap.ask("put /0/1 11542 0x" + account(server.uri())), "2.04");
        EXPECT_EQ(bootstrap.ask(write), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(bootstrap_with(write, bootstrap), "2.04");
        // The same account has come a second time. That is no reason for a new registration, and
        // the update names neither the lifetime nor the binding, as neither has changed.
        EXPECT_EQ(server.next(30), "POST /rd/5a");
    });
}

// Both number their clients alike, and would take an update for another client's. The new one knows
// nothing of what the old one has observed and set.
TEST(Bootstrap, AServerAtAnotherAddressBeginsAnew) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap, next, server;
        start({.documents = bootstrap_server(bootstrap.uri(), 1)});
        finish_bootstrap(bootstrap, server);
        EXPECT_EQ(server.ask("put /1/0/5?pmin=3600"), "2.04");
        EXPECT_EQ(server.ask("observe /1/0/2"), "2.05 #1 0");
        // Changes nothing but the address in the account. The number 101 stays, so the client
        // cannot tell the two servers apart by that.
        EXPECT_EQ(bootstrap_with("put /0/0/0 0 " + next.uri(), bootstrap), "2.04");
        EXPECT_TRUE(next.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(next.ask("observe /1/0/5"), "2.05 #1 0");
        // The old server has observed this resource and the new one has not, so this change must
        // not be reported.
        EXPECT_EQ(next.ask("put /1/0/2 0 1"), "2.04");
        EXPECT_EQ(next.ask("put /1/0/5 0 11"), "2.04");
        // Comes at once with the new value. With the old server's pmin of 3600 it would be an hour
        // late. The silence after it shows that /1/0/2 is not observed any more.
        EXPECT_EQ(next.next(), "2.05 #2 11");
        EXPECT_EQ(next.next(), "");
    });
}

TEST(Bootstrap, AServersNewAccountMayComeBeforeTheOldOneGoes) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "", kOldServer);
        ASSERT_EQ(bootstrap.next(30), kRequest);
        EXPECT_EQ(bootstrap.ask("put /0/2 11542 0x" + account(server.uri())), "2.04");
        // For a moment two accounts have had the number 101. The server instance /1/0, which goes
        // with the last account of its number, has to stay for the new one; without it there would
        // be no registration.
        EXPECT_EQ(bootstrap.ask("delete /0/1"), "2.02");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
    });
}

TEST(Bootstrap, AServersNumberMayMoveToAnotherAccountWithRightsOfItsOwn) {
    let_applications_ask_for_bootstraps();
    run([] {
        Manager bootstrap, next, server;
        start({.documents = bootstrap_server(bootstrap.uri(), 1)});
        finish_bootstrap(bootstrap, server);
        begin_another(bootstrap);
        // Now both accounts have the number 101, until the old one becomes 102 below.
        EXPECT_EQ(bootstrap.ask("put /0/2 11542 0x" + account(next.uri())), "2.04");
        // Server 101 owns /1/0, and may do all there.
        EXPECT_EQ(bootstrap.ask("put /2/0 11542 0xc10001c10100830241650fc10365"), "2.04");
        // And only 101 may add any.
        EXPECT_EQ(bootstrap.ask("put /2/1 11542 0xc10001c4010000ffff8302416510c10365"), "2.04");
        EXPECT_EQ(bootstrap.ask("put /0/0/10 0 102"), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(next.next(30).starts_with("POST /rd?"));
        // The new server has taken over the number and with it the rights at /1/0.
        EXPECT_EQ(next.ask("get /1/0/0 0"), "2.05 101");

        // They change their numbers, and /1/0 is 102's.
        begin_another(bootstrap);
        EXPECT_EQ(bootstrap.ask("put /0/0/10 0 101"), "2.04");
        EXPECT_EQ(bootstrap.ask("put /0/2/10 0 102"), "2.04");
        EXPECT_EQ(bootstrap.ask("put /1/0 11542 0xc10066c20103e8c10601c10755"), "2.04");
        EXPECT_EQ(bootstrap.ask("put /1/1 11542 0x" + kServer), "2.04");
        EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(next.next(30).starts_with("POST /rd?"));
        EXPECT_EQ(next.ask("get /1/0/0 0"), "2.05 102");
        // The right to create belongs to the number 101 and has not moved along with the account,
        // which is 102 by now.
        EXPECT_EQ(next.ask("post /1 11542 0xc10067c10105c10601c10755"), "4.01");
    });
}

TEST(Bootstrap, AClockThatIsPutRightDoesNotBreakItOff) {
    run([] {
        Manager bootstrap, server;
        start_unprovisioned(bootstrap, "");
        ASSERT_EQ(bootstrap.next(30), kRequest);
        // Sets the clock to the beginning of 2030 in the middle of the bootstrap. The seconds
        // after it let the client's timers run over the jump: if they went by that clock, years
        // would seem to have passed without a word from the server.
        EXPECT_EQ(bootstrap.ask("put /3/0/13 0 1893456000"), "2.04");
        sleep_s(8);
        lead_to(server.uri(), bootstrap);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
    });
}

TEST(Bootstrap, ARefusalIsTriedAgainByTheSchedule) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap,
                            "REG_RETRY_TIMEOUT=10;REG_RETRY_EXPONENT=2;REG_RETRY_MAXTIMEOUT=40;"
                            "WAIT_TIME_TO_TRIGGER_NEXT_REG_CYCLE=200;MAX_BOOTSTRAP_WAIT_TIME=30;");
        double last_s = bootstrap.receive().at_s;
        // The first request is held off for up to 30 s by MAX_BOOTSTRAP_WAIT_TIME, and comes after
        // that.
        EXPECT_GT(last_s, 30);
        // The pauses begin at 10 s and double up to the greatest one: 10, 20, 40. The next would
        // be 80, beyond the limit of 40, so the wait for the next cycle, 200 s, takes its place.
        for (const int wait_s : {10, 20, 40, 200}) {
            bootstrap.answer(coap::kForbidden);
            if (wait_s == 10) {
                // A server that has refused may not go on with the bootstrap. Both answers are
                // empty, so their sum is too.
                EXPECT_EQ(bootstrap.ask("delete /") + bootstrap.ask("post /bs"), "");
            }
            const double now = bootstrap.receive().at_s;
            // Takes the old time for the difference and leaves the new one for the next round.
            EXPECT_NEAR(now - std::exchange(last_s, now), wait_s, 2);
        }
        bootstrap.answer(coap::kNotFound);  // there is no retry after that
        EXPECT_NEAR(bootstrap.receive().at_s - last_s, 200, 2);
    });
}

// Else calls that last for little more than the hold-off never lead to it.
TEST(Bootstrap, TheHoldOffCountsAlsoForTheNextCall) {
    run([] {
        // Takes the place of the name server and never answers, so the client gets no further than
        // the attempt to look the name up, which the log shows.
        Scripted silent;
        script("set dns " + std::to_string(scripted_port));
        provision({.config = "MAX_BOOTSTRAP_WAIT_TIME=200;"});
        put("/datatx/bootstrap.ini", bootstrap_server("coap://bootstrap.test:5683", 0));
        lwm2m_client_start();
        const auto looks_for_it = [] { return has_logged("Trying DNS resolve"); };
        ASSERT_TRUE(within(220, looks_for_it));
        script("call drop 0 36");
        // Otherwise the attempt over the first call would be found again.
        log().clear();
        // Less than the hold-off of 200 s. The time waited during the first call has to count, or
        // the client would begin to wait anew.
        EXPECT_TRUE(within(100, looks_for_it));
    });
}

// Without an answer, and in the middle of its writes.
TEST(Bootstrap, ADataCallThatEndsBeforeItHasItBeginAnewOverTheNextOne) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "");
        ASSERT_EQ(bootstrap.receive(30).path, "/bs");
        script("call drop 0 36");
        ASSERT_EQ(bootstrap.next(30), kRequest);
        // At the second drop the accounts are already deleted. The client must still know its
        // bootstrap server for the next request.
        EXPECT_EQ(bootstrap.ask("delete /"), "2.02");
        script("call drop 0 36");
        EXPECT_EQ(bootstrap.next(30), kRequest);
    });
}

TEST(Bootstrap, ABusyServerIsAskedAgainWithinTheHour) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "");
        const double first_s = bootstrap.receive().at_s;
        bootstrap.answer(coap::kUnavailable);
        // The wait is spread: between 1790 and 2710 s, which lies within the hour and within the
        // 2800 s that the test listens.
        EXPECT_NEAR(bootstrap.receive(2800).at_s - first_s, 2250, 460);
        bootstrap.answer(coap::kUnavailable);
        script("call drop 0 36");
        EXPECT_TRUE(bootstrap.receive(60)) << "it may be heard over another call";
    });
}

// A fleet whose servers were all away for a night would else do without them for another one.
TEST(Bootstrap, AModuleThatStaysAwakeAsksABusyServerWithinEachHour) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap, "ENABLE_PSM=0;");
        for (int turn = 0; turn < 6; ++turn) {
            // An hour and ten seconds in each turn. Repeated refusals must not lengthen the pause
            // beyond it.
            ASSERT_TRUE(bootstrap.receive(3610)) << turn;
            bootstrap.answer(coap::kUnavailable);
        }
    });
}

TEST(Bootstrap, AServerThatFallsSilentIsAskedAgain) {
    run([] {
        Manager bootstrap;
        start_unprovisioned(bootstrap,
                            "REG_RETRY_TIMEOUT=10;REG_RETRY_EXPONENT=2;REG_RETRY_MAXTIMEOUT=40;");
        ASSERT_EQ(bootstrap.next(30), kRequest);
        // The command after this pause is still accepted. The silence is counted from the last
        // command and not from the request, which is why the time is taken after the deletion.
        sleep_s(50);
        EXPECT_EQ(bootstrap.ask("delete /2"), "2.02");
        const double heard_s = now_s();
        const std::uint16_t port = bootstrap.from_port();
        EXPECT_EQ(bootstrap.next(400), kRequest);
        EXPECT_NE(bootstrap.from_port(), port) << "it may have moved";
        EXPECT_NEAR(bootstrap.last.at_s - heard_s, 247 + 10, 2);  // an exchange's lifetime
    });
}

}  // namespace
