#include "m2m/m2mb/sim/sim.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/idl/uim_remote.h"
#include "platform/modem/services/remote_card.h"
#include "platform/modem/services/testing.h"

namespace {

using testing_m2mb::script;

M2MB_SIM_T* sim;
std::string events;  // each: "context event[:length];"

void note(M2MB_SIM_T*, std::uint32_t event, std::uint16_t size, const void* record, void* name) {
    events += static_cast<const char*>(name) + std::to_string(event);
    if (size != 0) events += ":" + std::to_string(*static_cast<const std::uint32_t*>(record));
    events += ";";
    if (event == M2MB_SIM_CRYPTO_IND) m2mb_sim_send_crypto_resp(nullptr, 0, 1);
}

std::string heard(std::uint32_t ms = 2000) {
    testing_kernel::sleep_ms(ms);
    return std::exchange(events, "");
}

void with_context(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true}, [&] {
        ASSERT_EQ(m2mb_sim_init(&sim, note, const_cast<char*>("a")), 1);
        body();
        m2mb_sim_release(sim);
    });
}

TEST(Sim, TheModemConnectsAndResetsTheCard) {
    with_context([] {
        EXPECT_EQ(m2mb_sim_select_sim(sim, 2), 1);
        EXPECT_EQ(heard(), "");
        EXPECT_EQ(m2mb_sim_select_sim(sim, 1), 1);
        EXPECT_EQ(heard(450), "");
        EXPECT_EQ(heard(), "a4;a3:7;");
        script("send uim_remote 0x25 01040001000000");
        EXPECT_EQ(heard(), "a3:7;") << "power-up";
        script("send uim_remote 0x26 01040001000000\nsend uim_remote 0x25 01");
        EXPECT_EQ(heard(), "");
    });
}

TEST(Sim, ARestartedModemGetsItsCardAgain) {
    with_context([] {
        EXPECT_EQ(m2mb_sim_select_sim(sim, 1), 1);
        EXPECT_EQ(heard(), "a4;a3:7;");
        for (const auto& [steps, _] : testing_modem::mishaps("uim_remote", kUimRemoteService)) {
            script(steps);
            EXPECT_TRUE(heard(60'000).ends_with("a4;a3:7;")) << steps;
        }
        script("down uim_remote\nat 1 up uim_remote\nat 1.3 fail uim_remote 0x21 93");
        EXPECT_EQ(heard(10'000), "a4;a3:7;") << "not ready for the reset";
        EXPECT_EQ(m2mb_sim_select_sim(sim, 0), 1);
        script("down uim_remote\nup uim_remote");
        EXPECT_EQ(heard(30'000), "");
    });
}

TEST(Sim, ConnectionsHoldNobodyUp) {
    with_context([] {
        for (int i = 0; i < 100; ++i) m2mb_sim_select_sim(sim, 1);
        M2MB_SIM_T* other = nullptr;
        EXPECT_EQ(m2mb_sim_init(&other, note, const_cast<char*>("b")), 1);
        EXPECT_EQ(heard(100), "");
        m2mb_sim_release(other);
        EXPECT_EQ(heard(), "a4;a3:7;") << "the context that is left is the current one again";
    });
}

TEST(Sim, TheCardGoesWithItsContextUnlessAnotherOneHasReplacedIt) {
    with_context([] {
        M2MB_SIM_T* next = nullptr;
        EXPECT_EQ(m2mb_sim_init(&next, note, const_cast<char*>("b")), 1);
        for (M2MB_SIM_T* one : {sim, next}) EXPECT_EQ(m2mb_sim_select_sim(one, 1), 1);
        heard();
        EXPECT_EQ(m2mb_sim_select_sim(sim, 0), 1);
        m2mb_sim_release(sim);
        heard();
        EXPECT_TRUE(modem::remote_card().is_in);
        m2mb_sim_release(next);
        heard();
        EXPECT_FALSE(modem::remote_card().is_in);
    });
}

TEST(Sim, TheWatchdogsValueComesFromItsFile) {
    with_context([] {
        const std::pair<const char*, int> kCases[] = {{nullptr, 130}, {"45", 45},   {"45\r\n", 45},
                                                      {"0", 1},       {"300", 255}, {"1234", 123}};
        for (const auto& [content, value] : kCases) {
            if (content != nullptr) testing_m2mb::put("/wd_sim", content);
            EXPECT_EQ(m2mb_sim_select_sim(sim, 0), 1);
            heard();
            EXPECT_EQ(modem::remote_card().watchdog, value);
        }
    });
}

TEST(Sim, ApdusThatDoNotFitGoNowhere) {
    with_context([] {
        static const std::uint8_t kLong[1025] = {};
        EXPECT_EQ(m2mb_sim_send_watchdog_req(sim, 1), 1);  // so that the modem knows of it
        heard();
        script("apdu " + std::string(600, '0') + "\napdu " + std::string(602, '0'));
        EXPECT_EQ(heard(), "a3:300;");
        EXPECT_EQ(m2mb_sim_send_remote_apdu_resp(sim, kLong, 1025), 0);
        EXPECT_EQ(m2mb_sim_send_remote_apdu_resp(sim, kLong, 1024), 1);
        heard();
        EXPECT_EQ(modem::remote_card().answered, 1u);
        EXPECT_EQ(modem::remote_card().response.size(), 1024u);
    });
}

TEST(Sim, TheLastContextGetsSignalsAndRequests) {
    with_context([] {
        M2MB_SIM_T* second = nullptr;
        ASSERT_EQ(m2mb_sim_init(&second, note, const_cast<char*>("b")), 1);
        EXPECT_EQ(m2mb_sim_send_state_ind(1) + m2mb_sim_send_state_ind(2), 2);
        EXPECT_EQ(heard(), "b5;b6;");

        std::uint8_t answer[M2MB_SIM_LONGEST_ANSWER], length = 9;
        const auto ask = [&](const char* file, std::uint32_t size) {
            return m2mb_sim_sendCrypto(file, size, false, nullptr, nullptr, answer, &length);
        };
        testing_m2mb::put("/data", std::string(2000, 'x'));
        EXPECT_EQ(ask("none", 1), 0);
        EXPECT_EQ(ask("data", 2001), 0);
        EXPECT_EQ(ask("data", UINT32_MAX), 0);
        EXPECT_EQ(ask("data", 1999), 1);
        EXPECT_EQ(heard(), "b7:1999;");
        EXPECT_EQ(length, 9);

        m2mb_sim_release(second);
        EXPECT_EQ(m2mb_sim_send_state_ind(1), 1);
        EXPECT_EQ(heard(), "a5;");
        m2mb_sim_release(sim);
        EXPECT_EQ(m2mb_sim_send_state_ind(1), 0);
    });
}

}  // namespace
