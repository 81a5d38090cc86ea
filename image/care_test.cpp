// Time, alarm and temperature limits in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

TEST(Care, TheModemArmsAnAlarm) {
    const testing_image::Folder folder;
    const testing_image::Module module(folder, {"at 5 request rtc 0x20 01040001000000\n"});
    EXPECT_TRUE(module.logs("rtc indicates 0x02: 010c00000000000000000003000000"));
    EXPECT_EQ(module.file("nv/item_files/apps_dcvs/CoreCpu/CoreAll/Startup/Algorithm.txt"),
              "Disabl");
}

TEST(Care, ARuleOfTheFileReachesTheModem) {
    const testing_image::Folder folder;
    testing_image::put(folder, "nv/item_files/thermal-engine/thermal-engine.conf",
                       "[DEMO]\nalgo_type monitor\nsensor tsens_tz_sensor0\nthresholds 90000\n"
                       "thresholds_clr 85000\nactions modem\naction_info 2\n");
    const testing_image::Module module(folder, {"at 5 temperature 0 91\n"});
    EXPECT_TRUE(module.logs("tmd: pa at level 2"));
}

}  // namespace
