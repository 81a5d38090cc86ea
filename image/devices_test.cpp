// Pins, sensors and timers of customer modules in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

using testing_host::eventually;

std::string checks_of(const testing_image::Module& module) {
    (void)eventually([&] { return module.file("mod/checked").ends_with("done"); });
    return module.file("mod/checked");
}

TEST(Devices, AModuleUsesEachOfThem) {
    const testing_image::Folder folder;
    testing_image::install(folder, {DEVICE_CHECKS_IMAGE});
    const testing_image::Module module(folder,
                                       {"wire 5 6\nadc VBATT 3700000\nat 3 temperature 4 61\n"});
    EXPECT_EQ(checks_of(module), "done");
}

TEST(Devices, AGreedyModuleHoldsNobodyUpAndCanBeStartedAgain) {
    const testing_image::Folder folder;
    testing_image::install(folder, {HOLDER_IMAGE, DEVICE_CHECKS_IMAGE});
    const auto diag_port = folder.path / "diag";
    testing_image::put(folder, "nv/item_files/rdm_map", "0 2\n");
    testing_image::Module module(folder, {.options = {"--uart2", "pty:" + diag_port.string()}});
    EXPECT_EQ(checks_of(module), "done");
    EXPECT_EQ(module.log().find("cut off"), std::string::npos);
    EXPECT_EQ(module.ask("AT"), "AT\r\r\nOK\r\n");

    // Let through the messages of subsystem 9405; the answer begins alike.
    const std::string mask("\x7D\x5D\x04\xBD\x24\xBD\x24\0\0\x1F\0\0\0\x09\xDD\x7E", 16);
    const std::string answer = testing_image::Line(diag_port).talk(mask, 7);
    EXPECT_EQ(answer.substr(0, 7), mask.substr(0, 7));
}

TEST(Devices, TheSampleBlinksAndTells) {
    const testing_image::Folder folder;
    testing_image::install(folder, {BOARD_IMAGE});
    testing_image::Module module(folder,
                                 {"wire 5 6\nwatch 5\nadc VBATT 3700000\ntemperature 4 -3\n"});
    ASSERT_TRUE(module.logs("pin 5: low"));
    const std::string answer = module.ask("AT#BOARD");
    EXPECT_TRUE(answer.ends_with(",3700,-3\r\n\r\nOK\r\n")) << answer;
    EXPECT_GE(std::atoi(answer.c_str() + answer.find(' ')), 2) << answer;
}

}  // namespace
