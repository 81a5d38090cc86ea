#include "core/systemdrivers/pm/battery/battery.h"

#include <gtest/gtest.h>

#include "core/buses/i2c/i2c.h"
#include "core/kernel/testing.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/i2c/charger.h"
#include "platform/hw/pmic.h"
#include "platform/hw/sensors.h"

namespace {

constexpr std::uint32_t kVbatt = 0, kBattId = 1;

void run(std::function<void()> body) {
    hw::charger_fit(true);
    testing_kernel::run([&] {
        testing_dal::start(
            {{nullptr, &i2c_driver}, {nullptr, &adc_driver}, {nullptr, &chip_info_driver}});
        pm_utils_init();
        body();
    });
}

// The value, or a failure as a negative number.
int ask(int (*query)(std::uint8_t*)) {
    std::uint8_t value = 0xEE;
    const int result = query(&value);
    return result == 0 ? value : -std::abs(result);
}

TEST(Battery, LevelAndStatusFollowTheVoltage) {
    run([] {
        constexpr int kCases[][3] = {{3150, 0, 1},   {3200, 0, 3},   {3700, 50, 3},
                                     {4300, 100, 3}, {4400, 100, 3}, {4401, 100, 0}};
        for (const auto& [millivolts, percent, status] : kCases) {
            hw::adc_set(kVbatt, millivolts * 1000);
            EXPECT_EQ(ask(dxi_pm_battery_level), percent) << millivolts;
            EXPECT_EQ(ask(dxi_pm_status57), status) << millivolts;
        }
    });
}

TEST(Battery, OneModelIsCorrectedAlsoWhenNearlyDead) {
    run([] {
        hw::adc_set(kVbatt, 4'000'000);
        hw::charger_register(0x3C) = 0x04;
        EXPECT_EQ(ask(dxi_pm_battery_level), 80);
        pm_comm_write_byte(hw::kPmicSlave, hw::kPmicModel, 36);
        EXPECT_EQ(ask(dxi_pm_battery_level), 50);
        hw::adc_set(kVbatt, 2'400'000);
        EXPECT_EQ(ask(dxi_pm_battery_level), 0);
    });
}

TEST(Battery, TheFirstQueryConfiguresTheCharger) {
    run([] {
        hw::adc_set(kBattId, 8625);
        hw::charger_register(0x06) = 0x40;
        EXPECT_EQ(pm_utils_get_zero_state(nullptr), 115);
        EXPECT_EQ(hw::charger_register(0x30), 0x82);
        EXPECT_EQ(hw::charger_register(0x06), 0x43);
        EXPECT_EQ(hw::charger_register(0x09), 0x20);
    });
}

TEST(Battery, StatesComeFromTheRegisters) {
    run([] {
        const struct {
            int (*query)(std::uint8_t*);
            std::uint8_t number, value;
            int state;
        } cases[] = {
            {pm_utils_get_charger_state, 0x39, 0x05, 1},
            {pm_utils_get_charger_state, 0x39, 0x10, 2},
            {pm_utils_get_charger_state, 0x39, 0x40, 0},
            {pm_utils_get_charger_state, 0x39, 0x44, 3},
            {pm_utils_get_input_state, 0x38, 0x13, 0},
            {pm_utils_get_input_state, 0x38, 0x40, 1},
            {pm_utils_get_input_state, 0x38, 0x05, 2},
            {pm_utils_get_fault_flag, 0x3D, 0x04, 1},
            {pm_utils_get_fault_flag, 0x3D, 0x09, 0},
            {pm_utils_get_thermal_state, 0x3E, 1, -23},
        };
        for (const auto& c : cases) {
            hw::charger_register(c.number) = c.value;
            EXPECT_EQ(ask(c.query), c.state) << +c.number << ' ' << +c.value;
        }
        hw::charger_fit(false);
        EXPECT_EQ(ask(pm_utils_get_fault_flag), -5);
    });
}

TEST(Battery, AMissingChargerIsProbedOnce) {
    run([] {
        hw::charger_fit(false);
        EXPECT_EQ(ask(pm_utils_get_charger_state), -134);
        hw::charger_fit(true);
        EXPECT_EQ(ask(pm_utils_get_thermal_state), -134);
        EXPECT_EQ(ask(dxi_pm_battery_level), -210001);
        EXPECT_EQ(ask(dxi_pm_status57), 2);
    });
}

}  // namespace
