// Short messages, from the modem to the agent.
#include <mbedtls/base64.h>
#include <mbedtls/gcm.h>

#include "core/services/time/time.h"
#include "m2m/fota/sms/sms.h"
#include "m2m/lwm2m/credentials/credentials.h"
#include "m2m/lwm2m/sms/cipher.h"
#include "m2m/lwm2m/start/testing/testing.h"
#include "platform/modem/services/messages.h"

namespace {

using namespace lwm2m;
using namespace testing_start;

std::string imei;

// As a sender makes it.
std::string sealed(const std::string& kind, std::string clear) {
    const auto bytes = [](const std::string& text) { return testing_servers::bytes(text).data(); };
    const m2mb::Ptr<char> key(brant_lwm2m_sms_key_get(nullptr, false));
    const std::string header = "BRN:" + kind,
                      vector = testing_bytes::from_hex(imei + imei.substr(0, 9));
    clear.resize(96, '0');
    std::uint8_t out[112], text[153];
    mbedtls_gcm_context gcm;
    mbedtls_gcm_init(&gcm);
    mbedtls_gcm_setkey(&gcm, MBEDTLS_CIPHER_ID_AES, reinterpret_cast<std::uint8_t*>(key.get()),
                       128);
    mbedtls_gcm_crypt_and_tag(&gcm, MBEDTLS_GCM_ENCRYPT, 96, bytes(vector), 12, bytes(header), 8,
                              bytes(clear), out, 16, out + 96);
    mbedtls_gcm_free(&gcm);
    std::size_t length = 0;
    mbedtls_base64_encode(text, sizeof text, &length, out, sizeof out);
    return header + std::string(text, text + length);
}

bool has_stored() { return ask("+CMGL=4").find("+CMGL") != std::string::npos; }

void prepare(const std::string& steps = "") {
    script("set sms stored\n" + steps);
    provision(kAgentBrn);
    testing_lwm2m::put_default(kAgentBrn, "0_1",
                               "0_0=coap://10.0.2.2:5683\n1_0=0\n2_0=3\n9_0=5551234\n10_0=101\n");
}

void learn_imei() {
    testing_agent::Task().run([] {
        char text[16] = "";
        brant_lwm2m_utils_info_init();
        brant_lwm2m_utils_get_factory_imei(text, sizeof text);
        brant_lwm2m_utils_info_deinit();
        imei = text;
    });
}

void with_agent(const std::function<void(Peer&)>& body, const std::string& steps = "") {
    run([&](Peer& server) {
        prepare(steps);
        start();
        if (!steps.empty()) sleep_ms(20'000);
        learn_imei();
        body(server);
    });
}

TEST(AgentMessages, OnlyASoundWakeUpEnablesIt) {
    with_agent([](Peer& server) {
        const std::string sound = sealed("F01,", imei + ",2.0,");
        std::string changed = sound, foreign = sound, clear = imei + ",2.0,";
        changed[20] = changed[20] == 'A' ? 'B' : 'A';
        foreign[20] = '!';
        const std::string start = testing_bytes::to_hex("FOTA_START:" + imei);
        for (const std::string& text :
             {changed, foreign, sealed("F01,", "111111111111119,2.0,"),
              sealed("F01,", imei + ",1.0.0,"), sealed("F01,", clear + "1"),
              sealed("F01,", clear + ","), sealed("F01,", clear + '\0'), start}) {
            script("sms 777 " + text);
            EXPECT_EQ("", server.serve(3)) << text;
            EXPECT_FALSE(has_stored()) << text;
        }
        char own[153];
        clear.resize(96, '0');
        ASSERT_TRUE(smsEncrypt(imei, clear, "F01,", own));
        EXPECT_EQ(sound.substr(8), own);

        script("sms 777 " + sound);
        EXPECT_EQ("POST rd", server.serve(4));
        EXPECT_FALSE(has_stored());
        EXPECT_EQ("#LWM2MENA: 1,1,0,15,20,\"ACTIVE\"|OK", ask("#LWM2MENA?"));

        EXPECT_EQ("OK", ask("#LWM2MENA=0"));
        server.serve(60);
        script("sms 666 " + start);
        EXPECT_EQ("", server.serve(6)) << "the host has disabled it";
        script("sms 777 " + sound);
        EXPECT_EQ("POST rd", server.serve(6));

        server.is_silent = true;  // so that it takes long to leave
        EXPECT_EQ("OK", ask("#LWM2MENA=0"));
        server.serve(1);
        script("sms 777 " + sound);
        server.serve(50);
        server.is_silent = false;
        EXPECT_TRUE(server.serve(60).ends_with("POST rd"));
    });
}

class LateService : public testing::TestWithParam<const char*> {};
TEST_P(LateService, CostsNoWakeUp) {
    const std::string name = GetParam();
    with_agent(
        [](Peer& server) {
            script("sms 777 " + sealed("F01,", imei + ",2.0,"));
            EXPECT_EQ("POST rd", server.serve(10));
        },
        "down " + name + "\nat 8 up " + name);
}
INSTANTIATE_TEST_SUITE_P(, LateService, testing::Values("wms", "dms", "m2m"),
                         [](const auto& service) { return std::string(service.param); });

TEST(AgentMessages, AMissingServiceHoldsUpNoTimer) {
    with_agent(
        [](Peer&) {
            static bool has_run;
            for (int i = 0; i < 30; ++i) {
                has_run = false;
                ASSERT_TRUE(defer([](void*) { has_run = true; }, nullptr));
                sleep_ms(500);
                ASSERT_TRUE(has_run) << i;
            }
        },
        "down wms");
}

TEST(AgentMessages, AnUpdateIsStartedOnce) {
    with_agent([](Peer&) {
        testing_agent::Trace trace;
        const auto send = [](const char* version) {
            script("sms 777 " +
                   sealed("FA1,", std::string("10.0.2.2,me,pw,u.bin,") + version + ','));
            sleep_ms(1000);
            EXPECT_FALSE(has_stored());
        };
        put("FOTA_LWM2M_BRN", "");
        send("1.0.0");
        EXPECT_TRUE(trace.had("target sw_version equal to current sw_version"));
        sms_fota_state_set(1);
        send("2.0");
        EXPECT_TRUE(trace.had("FOTA process already ongoing"));
        sms_fota_state_set(0);
        send("2.0");
        EXPECT_TRUE(trace.had("SMS COMPLEX CHECKED OK"));
        EXPECT_EQ("(none)", content("FOTA_LWM2M_BRN"));
        sleep_ms(120000);
        EXPECT_EQ(0, sms_fota_state_get()) << "the download has failed";
    });
}

// From 5551234, 8 bits: POST /1/1/8
const std::string kServersUpdate =
    "pdu 000407815515"
    "32F4"
    "0004"
    "00000000000000"
    "0A"
    "50021234B13101310138";

// What older firmware has left may have been carried out already.
class EarlyMessages : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(IsFirstStart, EarlyMessages, testing::Bool());

TEST_P(EarlyMessages, AreTakenFromTheSecondStartOn) {
    run([](Peer& server) {
        prepare();
        imei = "490154203237518";
        script("set imei " + imei);
        if (!GetParam()) put("lwm2m_unread_taken", "");
        script("sms 777 How are you?");
        script(kServersUpdate);
        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        sleep_ms(1000);
        start();
        EXPECT_EQ(GetParam() ? "" : "POST rd", server.serve(5).substr(0, 7));
        const std::string left = ask("+CMGL=4");
        EXPECT_EQ(left.find("+CMGL"), left.rfind("+CMGL")) << left;
        EXPECT_TRUE(has_stored());

        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        EXPECT_EQ(GetParam() ? "POST rd" : "", server.serve(5));
    });
}

TEST(AgentMessages, EarlyOnesAreTakenAlsoFromALateService) {
    run([](Peer& server) {
        prepare();
        imei = "490154203237518";
        script("set imei " + imei);
        put("lwm2m_unread_taken", "");
        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        script("down wms\nat 30 up wms");
        start();
        EXPECT_EQ("", server.serve(20));
        EXPECT_EQ("POST rd", server.serve(30).substr(0, 7));
        EXPECT_FALSE(has_stored());
    });
}

// As a modem refuses it whose card is not ready.
TEST(AgentMessages, EarlyOnesAreTakenAlsoFromALateCard) {
    run([](Peer& server) {
        prepare();
        imei = "490154203237518";
        script("set imei " + imei);
        put("lwm2m_unread_taken", "");
        modem::set_arrival_storage(kWmsSim);
        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        script("fail wms 49 48");
        start();
        EXPECT_EQ("POST rd", server.serve(30).substr(0, 7));
        EXPECT_EQ(modem::message_store(kWmsSim)->find(0), nullptr);
    });
}

constexpr int kNoClock = 0;
class ListedByTheHost : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(DaysAgo, ListedByTheHost, testing::Values(7, 9, kNoClock));

TEST_P(ListedByTheHost, CountsWhileItIsNew) {
    run([](Peer& server) {
        prepare();
        imei = "490154203237518";
        script("set imei " + imei);
        put("lwm2m_unread_taken", "");
        script("sms 777 How are you?");
        script(kServersUpdate);
        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        sleep_ms(1000);
        ask("+CMGL=4");
        const std::string listed = ask("+CMGL=4");
        time_julian_type day;
        const std::uint32_t now = GetParam() != kNoClock ? time_get_secs() : 0;
        time_jul_from_secs(now + GetParam() * 86'400, &day);
        ASSERT_TRUE(time_set_julian(&day));
        start();
        const bool is_new = GetParam() < 8;
        EXPECT_EQ(is_new ? "POST rd" : "", server.serve(5));
        EXPECT_EQ(is_new ? listed.substr(0, listed.rfind("+CMGL")) + "OK" : listed, ask("+CMGL=4"));
    });
}

TEST(AgentMessages, OnlyTheServersNumberReachesIt) {
    with_agent([](Peer& server) {
        script(kServersUpdate);
        sleep_ms(60000);
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_TRUE(server.serve(5).starts_with("POST rd"));
        EXPECT_EQ("#LWM2MR: 100|OK", ask("#LWM2MR=0,3,0,9,", 520)) << "nothing has piled up";
        script(kServersUpdate);
        EXPECT_EQ("POST rd/5a", server.serve(5));
        EXPECT_FALSE(has_stored());
        script("sms 777 How are you?");
        EXPECT_EQ("", server.serve(3));
        EXPECT_TRUE(has_stored());
    });
}

TEST(AgentMessages, OneFromAServerThatWasDownEndsTheWaitForIt) {
    with_agent([](Peer& server) {
        server.is_silent = true;
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        server.serve(1000);
        server.is_silent = false;
        EXPECT_EQ("", server.serve(200));
        script(kServersUpdate);
        EXPECT_EQ("POST rd", server.serve(5));
    });
}

// The agent is not up yet, and has not asked for what is unread.
TEST(AgentMessages, OneThatComesDuringTheStartCostsNoOther) {
    run([](Peer& server) {
        prepare("set sms both\ndown nas\nat 20 up nas");
        modem::MessageStore& on_sim = *modem::message_store(kWmsSim);
        const auto index = on_sim.write({});
        ASSERT_TRUE(index);
        start();
        learn_imei();
        script("sms 777 " + sealed("F01,", imei + ",2.0,"));
        EXPECT_EQ("POST rd", server.serve(90));
        EXPECT_NE(on_sim.find(*index), nullptr);
        EXPECT_EQ(modem::message_store(kWmsNonVolatile)->find(0), nullptr);
    });
}

// The platform's client may have the same server, and deletes what it has taken.
TEST(AgentMessages, OneThatIsGoneBeforeItCouldBeReadCounts) {
    with_agent([](Peer& server) {
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_TRUE(server.serve(5).starts_with("POST rd"));
        script("set sms both\nfail wms 34 48");
        script(kServersUpdate);
        EXPECT_EQ("POST rd/5a", server.serve(5));
        EXPECT_FALSE(has_stored());
    });
}

// No report tells of them any more.
TEST(AgentMessages, OnesThatCouldNotBeReadAreFoundLater) {
    with_agent([](Peer& server) {
        EXPECT_EQ("OK", ask("#LWM2MENA=1"));
        EXPECT_TRUE(server.serve(20).starts_with("POST rd"));
        for (const char* before : {"fail wms 34 48", "lose wms 34", "down wms"}) {
            script(before);
            script(kServersUpdate);
            script("up wms");
            EXPECT_EQ("POST rd/5a", server.serve(60)) << before;
            EXPECT_FALSE(has_stored());
        }
    });
}

}  // namespace
