#include "m2m/at/gps/gps.h"

#include <algorithm>

#include "dataservices/location/engine/testing.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;

void run(const std::function<void()>& body) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        testing_location::set_clock();
        ASSERT_EQ(app_init_atgps(parser), 1);
        host.talk("AT+CMEE=1\r");
        m2mb_atp_at_command_conf(parser, 0, "E0", 0, nullptr);
        body();
    });
}

TEST(GpsCommands, TakeOnlyWhatTheyKnow) {
    const std::string refused = "+CME ERROR: 4";
    const std::pair<const char*, std::string> kSteps[] = {
        {"NMUN=1", "+CME ERROR: 3"},
        {"NMUN=?", "+CME ERROR: 3"},
        {"P=0", "ERROR"},
        {"P", refused},
        {"P=2", refused},
        {"P=-1", refused},
        {"P=01", refused},
        {"P=x", refused},
        {"P=?", "$GPSP: (0,1)\r\n\r\nOK"},
        {"P=1", "OK"},
        {"P=1", "ERROR"},
        {"P?", "$GPSP: 1\r\n\r\nOK"},
        {"NMUN", refused},
        {"NMUN=2", refused},
        {"NMUN=11111111111", refused},
        {"NMUN=1,0,0,0,0,0,0", refused},
        {"NMUN?", "$GPSNMUN: 0\r\n\r\nOK"},
        {"NMUN=?", "$GPSNMUN: (0-3),(0,1),(0,1),(0,1),(0,1),(0,1),(0,1)\r\n\r\nOK"},
        {"P=,", "OK"},
        {"P?", "$GPSP: 0\r\n\r\nOK"},
    };
    run([&] {
        testing_location::configure("LOCATION_ENABLED=0\n");
        EXPECT_EQ(host.talk("AT$GPSP=1\r"), "\r\nERROR\r\n");
        testing_location::configure("");
        for (const auto& [command, answer] : kSteps) {
            EXPECT_EQ(host.talk(std::string("AT$GPS") + command + "\r"), "\r\n" + answer + "\r\n")
                << command;
        }
    });
}

TEST(GpsCommands, LeaveRoomForOtherLinesAtABusyPort) {
    run([] {
        testing_location::configure("NMEA_PROVIDER=1\n");
        testing_atp::script("set nmea on");
        host.talk("AT$GPSP=1\r");
        host.talk("AT$GPSNMUN=1\r");
        host.talk("A", 60'000);  // half a line
        EXPECT_EQ(1, m2mb_atp_unsolicited_instance(nullptr, 0, "#RING", 0));
        host.talk("T$GPSNMUN=0\r", 0);
        const std::string text = host.talk("");
        EXPECT_LE(std::ranges::count(text, '$'), 10);
        EXPECT_NE(text.npos, text.find("#RING"));
    });
}

TEST(GpsCommands, PassOnTheModemsSentencesAlone) {
    run([] {
        testing_location::configure("NMEA_PROVIDER=1\n");
        testing_atp::script("set nmea on");
        host.talk("AT$GPSP=1\r");
        host.talk("AT$GPSNMUN=1\r");
        const std::string text = host.talk("", 2000);
        std::string names;
        for (auto at = text.find('$'); at != text.npos; at = text.find('$', at + 1))
            names += text.substr(at + 3, 3) + " ";
        EXPECT_EQ(names, "GGA RMC GSA GSV GSV GGA RMC GSA GSV GSV ");
        EXPECT_EQ(host.talk("AT$GPSP=0\r", 5000), "\r\nOK\r\n");
    });
}

}  // namespace
