#include "m2m/fota/autofwswitch/autofwswitch.h"

#include "m2m/m2mb/atp/testing.h"
#include "platform/log/log.h"

namespace {

using testing_atp::host;

TEST(AutoFwSwitch, KeepsZeroOrOneAndTellsTheModem) {
    testing_atp::run([](M2MB_ATP_T* parser) {
        const std::string ok = "\r\nOK\r\n";
        const auto ask = [](const std::string& rest) {
            return host.talk("AT#AUTOFWSWITCH" + rest + '\r');
        };
        ASSERT_EQ(1, app_init_AUTOFWSWITCH(parser));
        m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr);
        EXPECT_EQ(ok, host.talk("AT+CMEE=1\r"));
        EXPECT_EQ("\r\n#AUTOFWSWITCH: 0\r\n" + ok, ask("?"));
        EXPECT_EQ("\r\n#AUTOFWSWITCH: (0,1)\r\n" + ok, ask("=?"));

        std::string log;
        log_capture(&log);
        EXPECT_EQ(ok, ask("=1"));
        log_capture(nullptr);
        EXPECT_NE(log.npos, log.find("modem: automatic firmware switch 1")) << log;
        for (const char* rest : {"", "=", "=2", "=00", "=0,0", "=x"}) {
            EXPECT_EQ("\r\n+CME ERROR: 4\r\n", ask(rest)) << rest;
        }
        EXPECT_EQ("\r\n#AUTOFWSWITCH: 1\r\n" + ok, ask("?"));

        testing_atp::script("answer 23 ERROR");
        EXPECT_EQ(0, m2mb_autofwswitch_set(nullptr, 0));
        EXPECT_EQ("\r\n+CME ERROR: 4\r\n", ask("=0"));
        EXPECT_EQ("\r\n#AUTOFWSWITCH: 1\r\n" + ok, ask("?"));
    });
}

}  // namespace
