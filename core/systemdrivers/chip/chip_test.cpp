/*
 * Starts the chip drivers in the test kernel and checks each device through the framework, as its
 * users reach it. Every test hands a device id and a body to run, which starts the drivers,
 * attaches that device and passes its handle on. The bodies call operations by pointer to member
 * and compare result codes and values; what a body sets up, such as a shared record or a handler,
 * is seen by its later calls.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "core/kernel/testing.h"
#include "core/mproc/smem/smem.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/context/context.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/interrupts.h"
#include "platform/log/log.h"

namespace {

// A failing ASSERT returns from the inner lambda, so the body runs only with shared memory,
// drivers and handle in place.
void run(std::uint32_t device, std::function<void(DalDeviceHandle*)> body) {
    testing_kernel::run([&] {
        ASSERT_EQ(smem_init(), 0);
        ASSERT_EQ(testing_dal::start({{nullptr, &chip_info_driver},
                                      {nullptr, &chip_power_driver},
                                      {nullptr, &interrupt_controller_driver},
                                      {nullptr, &platform_info_driver},
                                      {nullptr, &register_mapping_driver}}),
                  0);
        DalDeviceHandle* handle;
        ASSERT_EQ(DalSys_DeviceAttach(device, &handle), 0);
        body(handle);
    });
}

TEST(ChipInfo, TellsWhatTheTablesSelectBy) {
    run(kChipInfoId, [](DalDeviceHandle* chip) {
        std::uint32_t version, id, family;
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::version, &version), 0);
        EXPECT_EQ(version, 0x10000u);
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::id, &id), 0);
        EXPECT_NE(id, 322u);  // has its own clock rules
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::family, &family), 0);
        EXPECT_EQ(family, 99u);

        // A buffer of 4 takes three characters and the terminating zero, so cut equals the first
        // three of name; the length above 3 makes sure that something was cut. Size 0 leaves no
        // room even for the zero and is refused.
        char name[17], cut[4];
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::name, name, sizeof name), 0);
        EXPECT_GT(std::strlen(name), 3u);
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::name, cut, sizeof cut), 0);
        EXPECT_EQ(std::string(cut), std::string(name).substr(0, 3));
        EXPECT_EQ(dal_call(chip, &ChipInfoInterface::name, name, 0), -1);
    });
}

TEST(PlatformInfo, BootLoaderHasTheLastWord) {
    run(kPlatformInfoId, [](DalDeviceHandle* platform) {
        PlatformInfo info{};
        EXPECT_EQ(dal_call(platform, &PlatformInfoInterface::platform, &info), 0);
        EXPECT_EQ(info.download_on_crash, 0u);
        EXPECT_TRUE(info.type != 15 && info.type != 16);

        // The record is made after the first answer, and the second call must report it: nothing
        // is remembered between calls. The payload lies directly behind the header, hence record +
        // 1.
        DalGlbCtxtRecord* record;
        ASSERT_EQ(dal_context_allocate("DAL_PLATFORM_INFO", 48, &record), 0);
        constexpr PlatformInfo left = {15, 2, 3, 1};
        std::memcpy(record + 1, &left, sizeof left);
        EXPECT_EQ(dal_call(platform, &PlatformInfoInterface::platform, &info), 0);
        EXPECT_EQ(info.type, 15u);
        EXPECT_EQ(info.download_on_crash, 1u);
    });
}

TEST(RegisterMapping, KnowsBlocksByName) {
    run(kRegisterMappingId, [](DalDeviceHandle* mapping) {
        std::uint32_t address = 0;
        EXPECT_EQ(dal_call(mapping, &RegisterMappingInterface::map_block, "CORE_TOP_CSR", &address),
                  0);
        EXPECT_EQ(address, 0x01900000u);
        EXPECT_EQ(dal_call(mapping, &RegisterMappingInterface::map_block, "none", &address), -1);
        EXPECT_EQ(dal_call(mapping, &RegisterMappingInterface::map_physical, 0x0B120000, &address),
                  0);
        EXPECT_EQ(address, 0x0B120000u);
    });
}

TEST(InterruptController, ConnectsHandlers) {
    run(kInterruptControllerId, [](DalDeviceHandle* controller) {
        using Interface = InterruptControllerInterface;
        // Static, so that raised can use it without a capture.
        static int taken;
        // The plus turns the lambda into the plain function pointer that register_handler takes.
        const auto handler = +[](void* count) { ++*static_cast<int*>(count); };
        const auto connect = [&](std::uint32_t interrupt, std::uint32_t trigger) {
            return dal_call(controller, &Interface::register_handler, interrupt, handler, &taken,
                            trigger);
        };
        const auto raised = [] {
            taken = 0;
            hw::interrupt_raise(100);
            testing_kernel::sleep_ms(10);
            return taken;
        };
        // 5 is one past kTriggerBothEdges, the last valid trigger.
        EXPECT_EQ(connect(100, 5), -1);
        EXPECT_EQ(connect(hw::kInterruptLines, kTriggerRising), -1);
        ASSERT_EQ(connect(100, kTriggerRising), 0);
        EXPECT_EQ(connect(100, kTriggerRising), -1);
        EXPECT_EQ(raised(), 1);

        // The edge raised while the line is disabled stays pending. Clear drops it before enable;
        // otherwise the handler would run then and taken would not still be 0.
        EXPECT_EQ(dal_call(controller, &Interface::disable, 100), 0);
        EXPECT_EQ(raised(), 0);
        EXPECT_EQ(dal_call(controller, &Interface::clear, 100), 0);
        EXPECT_EQ(dal_call(controller, &Interface::enable, 100), 0);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(taken, 0);
        EXPECT_EQ(dal_call(controller, &Interface::deregister, 100), 0);
        EXPECT_EQ(dal_call(controller, &Interface::deregister, 100), -1);
    });
}

TEST(ChipPower, TurnsOff) {
    EXPECT_EXIT(run(kChipPowerId,
                    [](DalDeviceHandle* power) {
                        // Option 1 must come back with -1, which the log line proves; option 0
                        // then ends the child process that EXPECT_EXIT started, with code 0.
                        const int result = dal_call(power, &ChipPowerInterface::power_off, 1);
                        log_line("refused: %d", result);
                        dal_call(power, &ChipPowerInterface::power_off, 0);
                    }),
                testing::ExitedWithCode(0), "refused: -1\npower off\n");
}

}  // namespace
