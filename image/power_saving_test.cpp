// The running image switches itself off, and comes back.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

using testing_image::Module;

TEST(PowerSaving, TheSameTerminalAnswersAfterTheAlarm) {
    const testing_image::Folder folder;
    testing_image::put(folder, "ril/psm/enable_auto_test", "ACTIVE_TIMER=10\nTIME_IN_PSM=30\n");
    Module module(folder, {"set psm 1\n"});
    EXPECT_TRUE(module.ask("AT").ends_with("OK\r\n"));
    ASSERT_TRUE(module.logs("power off for "));
    ASSERT_TRUE(module.logs("power-on reason 0x04"));
    EXPECT_TRUE(module.ask("AT").ends_with("OK\r\n"));
}

// Sends the signal until the module has started for that reason.
bool wakes(Module& module, int signal, const char* reason, int seconds = 60) {
    const auto has_started = [&] {
        ::kill(module.id(), signal);
        return module.log().find(reason) != std::string::npos;
    };
    return testing_host::eventually(has_started, std::chrono::seconds(seconds));
}

TEST(PowerSaving, TheKeyWakesItButNotTheCable) {
    const testing_image::Folder folder;
    testing_image::put(folder, "ril/psm/enable_auto_test", "TIME_IN_PSM=3000\n");
    Module module(folder, {"set psm 1\n"});
    ASSERT_TRUE(module.logs("power off for "));
    EXPECT_FALSE(wakes(module, SIGUSR2, "power-on reason 0x10", 2));
    EXPECT_TRUE(wakes(module, SIGUSR1, "power-on reason 0x80"));
}

TEST(PowerSaving, TheCableWakesItWhenItsTriggerIsLeftOn) {
    const testing_image::Folder folder;
    testing_image::put(folder, "ril/psm/enable_auto_test", "TIME_IN_PSM=3000\n");
    testing_image::put(folder, "ril/psm/server_config", "PON_SUPPRESS=0\n");
    Module module(folder, {"set psm 1\n"});
    ASSERT_TRUE(module.logs("power-on reason 0x40"));
    EXPECT_TRUE(wakes(module, SIGUSR2, "power-on reason 0x10"));
}

}  // namespace
