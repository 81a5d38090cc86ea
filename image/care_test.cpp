// Time, alarm and temperature limits in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

bool shows_noon(testing_image::Module& module) {
    // The pattern leaves the last digit of the minute open, so it fits from 12:00 to 12:09 and a
    // slow start does no harm.
    return testing_host::eventually(
        [&] { return module.ask("AT+CCLK?").find("30/02/28,12:0") != std::string::npos; });
}

TEST(Care, TheTimeThatAModuleSetsReachesTheModemAndOutlastsAKill) {
    const testing_image::Folder folder;
    testing_image::install(folder, {CLOCK_SETTER_IMAGE});
    {
        testing_image::Module module(folder);
        EXPECT_TRUE(shows_noon(module));
        // Waits until an offset other than zero is stored. The SIGKILL gives the image no chance
        // to save anything later, so killing it sooner could lose the time.
        EXPECT_TRUE(testing_host::eventually([&] {
            const std::string offset = module.file("nvm/alpha/item_file/time/ats_1");
            return offset.size() == 8 && offset != std::string(8, '\0');
        }));
        module.program().end(SIGKILL);
    }
    testing_image::Module module(folder);
    EXPECT_TRUE(shows_noon(module));
}

TEST(Care, TheModemArmsAnAlarm) {
    const testing_image::Folder folder;
    // On a slow host the first requests come before the service, and the alarm goes off before the
    // start has come to its last groups.
    std::string script;
    // Repeats the request at 5, 10 and so on up to 55 seconds, eleven times in all.
    for (int second = 5; second < 60; second += 5) {
        script += "at " + std::to_string(second) + " request rtc 0x20 01040001000000\n";
    }
    const testing_image::Module module(folder, {script});
    EXPECT_TRUE(module.logs("rtc indicates 0x02: 010c00000000000000000003000000"));
    // Waits for this file before the module is destroyed, so the test does not end in the middle
    // of the start.
    EXPECT_TRUE(testing_host::eventually([&] {
        return module.file("nv/item_files/apps_dcvs/CoreCpu/CoreAll/Startup/Algorithm.txt") ==
               "Disabl";
    }));
}

TEST(Care, ARuleOfTheFileReachesTheModem) {
    const testing_image::Folder folder;
    // The limits are in thousandths of a degree: 91 degrees are 91000, above the 90000 of the
    // rule, whose action_info asks for level 2. The file must be there before the start.
    testing_image::put(folder, "nv/item_files/thermal-engine/thermal-engine.conf",
                       "[DEMO]\nalgo_type monitor\nsensor tsens_tz_sensor0\nthresholds 90000\n"
                       "thresholds_clr 85000\nactions modem\naction_info 2\n");
    const testing_image::Module module(folder, {"at 5 temperature 0 91\n"});
    EXPECT_TRUE(module.logs("tmd: pa at level 2"));
}

}  // namespace
