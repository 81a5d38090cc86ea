// Echo and flow control.
#include "m2m/at/base/base.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;

constexpr char kOk[] = "\r\nOK\r\n";
constexpr char kRefused[] = "\r\n+CME ERROR: 4\r\n";

TEST(BaseCommands, TakeOnlyWhatTheyKnow) {
    constexpr struct {
        const char *typed, *received;
        int flow_control;  // afterwards, as +IFC shows it
    } kCases[] = {
        {"AT&K3", kOk, 2},           {"AT&K1", kRefused, 2},    {"AT&K", kOk, 0},
        {"AT&K3&K0", kOk, 0},        {"AT+IFC=2,2", kOk, 2},    {"AT+IFC=2,0", kRefused, 2},
        {"AT+IFC=1,1", kRefused, 2}, {"AT+IFC=2", kRefused, 2}, {"AT+IFC=02,2", kRefused, 2},
        {"AT+IFC=,", kRefused, 2},   {"AT+IFC=0,0", kOk, 0},    {"AT+IFC", kRefused, 0},
        {"ATE2", kRefused, 0},       {"ATE10", kRefused, 0},
    };
    testing_atp::run([&](M2MB_ATP_T* parser) {
        app_init_atbase(parser);
        app_init_atamp(parser);
        app_init_atplus(parser);
        EXPECT_EQ("ATE0\r\r\nOK\r\n", host.talk("ATE0\r"));
        EXPECT_EQ(kOk, host.talk("AT+CMEE=1\r"));
        for (const auto& one : kCases) {
            EXPECT_EQ(one.received, host.talk(std::string(one.typed) + "\r")) << one.typed;
            const std::string value = std::to_string(one.flow_control);
            EXPECT_EQ("\r\n+IFC: " + value + "," + value + "\r\n\r\nOK\r\n", host.talk("AT+IFC?\r"))
                << one.typed;
        }
        const std::uint8_t unknown = 7;
        EXPECT_EQ(1, m2mb_atp_profile_param_set(parser, 0, "nKset", &unknown, sizeof unknown));
        app_init_atamp(parser);  // as after a restart
        EXPECT_EQ("\r\n+IFC: 0,0\r\n\r\nOK\r\n", host.talk("AT+IFC?\r"));
        EXPECT_EQ(kOk, host.talk("ATE1\r"));
        EXPECT_EQ("AT\r\r\nOK\r\n", host.talk("AT\r"));
    });
}

}  // namespace
