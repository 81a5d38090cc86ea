// Positions on the running image, read by a program that knows NMEA.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

using namespace testing_image;

// Types nothing itself. The condition counts afresh over all that has come since the call, and the
// caller gets the whole text.
std::string wait_for(Module& module, const std::string& text, int times = 1) {
    const std::string received = module.line().talk_until("", [&](const std::string& so_far) {
        int count = 0;
        for (auto at = so_far.find(text); at != so_far.npos; at = so_far.find(text, at + 1))
            ++count;
        return count >= times;
    });
    EXPECT_NE(received.find(text), received.npos) << received;
    return received;
}

TEST(Positions, AHostReadsThemAsNmea) {
    const Folder folder;
    Module module(folder);
    ASSERT_TRUE(module.knows("AT$GPSP?"));
    module.ask("AT+CMEE=1");
    EXPECT_TRUE(module.ask("AT$GPSNMUN=1").ends_with("+CME ERROR: 3\r\n"));
    EXPECT_TRUE(module.ask("AT$GPSP=1").ends_with("OK\r\n"));
    // Switching on a second time is refused, with a bare ERROR although AT+CMEE=1 is set.
    EXPECT_TRUE(module.ask("AT$GPSP=1").ends_with("\nERROR\r\n"));
    module.line().send("AT$GPSNMUN=1\r");
    // NMEA runs degrees and minutes together: 4530.0000 is 45 degrees 30 minutes, which is 45.5,
    // and 00915.0000 is 9 degrees 15 minutes, which is 9.25.
    const std::string lines = wait_for(module, ",A,4530.0000,N,00915.0000,E,", 3);
    // The decoder gets only what follows the answer, hence the four characters of OK and its line
    // end are skipped.
    testing_host::write_file(folder.path / "nmea", lines.substr(lines.find("OK\r\n") + 4));
    const std::string decoded =
        testing_host::shell("gpsdecode <" + (folder.path / "nmea").string());
    EXPECT_NE(decoded.find("\"lat\":45.500000000,\"lon\":9.250000000"), decoded.npos) << decoded;
}

TEST(Positions, SampleModulesFollowThem) {
    const Folder folder;
    install(folder, {TRACKER_IMAGE, NAVIGATOR_IMAGE});
    // It goes to and fro, however long the start takes.
    std::string script;
    // The position changes every two seconds, from second 2 to second 120, so a text awaited late
    // still gets a move that causes it.
    for (int second = 2; second < 120; second += 4) {
        script += "at " + std::to_string(second) + " fix 46 9 120\nat " +
                  std::to_string(second + 2) + " fix 45.5 9.25 120\n";
    }
    Module module(folder, {.script = script});
    for (const char* text : {"#TRACKER: left geofence", "#TRACKER: at 46.00000,9.00000",
                             "#NAV: 144 bytes, 120 m high", "characters, $GPRMC"}) {
        wait_for(module, text);
    }
}

}  // namespace
