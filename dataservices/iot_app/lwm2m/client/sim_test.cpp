// The client when its SIM comes late or is another one, on the virtual clock.
#include <random>

#include <gtest/gtest.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "platform/modem/services/state.h"

namespace {

using namespace testing_client;

// Each has a number of its own, but for every third, which has none.
void put_sim(int which) {
    const std::string digits = std::to_string(1000 + which);
    script("set imsi 26201123456" + digits + "\nset iccid 894902000012345" + digits +
           "\nset msisdn 49170123" + digits);
    if (which % 3 == 2) modem::state().msisdn = "";
}

std::string number_in(const std::string& registration) {
    const std::size_t at = registration.find("&sms=");
    if (at == std::string::npos) return "";
    return registration.substr(at + 5, registration.find('&', at + 5) - at - 5);
}

TEST(Sim, WhateverBecomesOfItTheServerKnowsItsNumberAndReachesTheClient) {
    run([] {
        const char* const given = std::getenv("SEED");
        std::mt19937 random(given != nullptr ? std::atoi(given) : 1);
        const auto draw = [&](unsigned below) { return random() % below; };
        Manager server;
        std::string registration;
        // Until the client has been quiet for so long; a network forgets a longer silence.
        const auto serve = [&](double until_s) {
            constexpr int kQuietSeconds = 100;
            for (std::string heard = "?"; !heard.empty() || now_s() < until_s;) {
                heard = server.next(kQuietSeconds);
                if (heard.starts_with("POST /rd?")) registration = heard;
            }
        };
        int sim = 2;
        put_sim(sim);
        start({.config = "ACK_TIMEOUT=3000;REG_UPDATE_ON_RECONNECT=1;", .lifetime = 7200});
        for (int turn = 0; turn < 4; ++turn) {
            serve(now_s() + draw(300));
            static constexpr const char* kMishaps[] = {"sim out", "sim pin", "restart"};
            const unsigned mishap = draw(std::size(kMishaps));
            const bool is_replaced = draw(2) == 0;
            if (mishap == 2) {
                lwm2m_client::raise(LWM2M_RESTART_IND);
            } else {
                script(kMishaps[mishap]);
                sleep_s(draw(120));
            }
            if (is_replaced) put_sim(++sim);
            script("sim in");

            serve(0);
            SCOPED_TRACE(std::string(kMishaps[mishap]) + (is_replaced ? ", another" : "") +
                         ", turn " + std::to_string(turn));
            ASSERT_EQ(number_in(registration), modem::state().msisdn);
            ASSERT_EQ(server.ask("get /1/0/1"), "2.05 7200");
        }
    });
}

// The client that has just got an observer waits for its data call, and not for the service. So it
// registers before it looks which SIM that is.
TEST(Sim, AnotherOneIsToldOfWhileTheClientRegistersAnyhow) {
    run([] {
        Manager server;
        put_sim(0);
        start({.config = "ACK_TIMEOUT=3000;", .lifetime = 7200});
        std::string number;
        const auto serve = [&] {
            for (std::string heard; !(heard = server.next(20)).empty();)
                if (heard.starts_with("POST /rd?")) number = number_in(heard);
        };
        serve();
        EXPECT_EQ(server.ask("observe /1/0/1"), "2.05 #1 7200");
        // The second time, the answer that would tell which SIM that is gets lost.
        for (const auto& [sim, mishap] : {std::pair(1, ""), {3, "lose uim 0x20\n"}}) {
            script("sim out");
            put_sim(sim);
            sleep_s(3);
            script(mishap + std::string("sim in"));
            serve();
            EXPECT_EQ(number, modem::state().msisdn) << mishap;
        }
    });
}

}  // namespace
