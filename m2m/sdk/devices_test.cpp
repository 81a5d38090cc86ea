#include <gtest/gtest.h>

#include "m2m/sdk/testing/devices.h"
#include "platform/flash/testing.h"

namespace {

TEST(Devices, AModuleThatHoldsEverythingGetsItAnewAtEachStart) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        testing_devices::start();
        modules::Instance holder{};
        ASSERT_TRUE(testing_devices::load(holder, HOLDER_IMAGE));
        const auto before = testing_devices::stock();
        for (int round = 0; round < 10; ++round) {
            ASSERT_TRUE(testing_devices::start_and_stop_holder(holder)) << round;
            ASSERT_EQ(testing_devices::stock(), before);
        }
    });
}

}  // namespace
