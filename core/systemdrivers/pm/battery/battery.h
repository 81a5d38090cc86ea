// The battery and its charger, a chip on an I2C bus. The first query probes and configures the
// charger; one that was not there then is not looked for again. For any thread.
#pragma once

#include <cstdint>

enum pm_utils_result : int {
    kPmUtilsOk = 0,
    kPmUtilsUnreachable = 5,  // the bus did not open, or a read failed
    kPmUtilsBusFailed = 6,    // a write or the close
    kPmUtilsNoThermalState = 23,
    kPmUtilsBadInput = 28,  // of the ADC: unknown, or its sample is not valid
    kPmUtilsNoAdc = 53,
    kPmUtilsNullOutput = 115,
    kPmUtilsAdcFailed = 133,
    kPmUtilsNoCharger = 134,
};

void pm_utils_init();  // once, before any call below; it touches no device

int pm_utils_charger_init();

int pm_utils_get_battery_percent(std::uint8_t* percent);  // 3,200 mV are 0, 4,200 mV are 100
// Which one of the bits 6, 2 and 4 of register 0x39 is set: 0, 1 or 2; else 3.
int pm_utils_get_charger_state(std::uint8_t* state);
// Of register 0x38: 0 for the bits 0 and 4, 1 for the bits 2 and 6, 2 for none or a mixture.
int pm_utils_get_input_state(std::uint8_t* state);
int pm_utils_get_zero_state(std::uint8_t* state);
int pm_utils_get_fault_flag(std::uint8_t* fault);
int pm_utils_get_thermal_state(std::uint8_t* state);  // chips of family 99 have none

// ---- For the upper layers: 0, or a negative code

inline constexpr int kDxiPmNoBattery = -210001;

enum : std::uint8_t { kBatteryOverVoltage, kBatteryLowVoltage, kBatteryMissing, kBatteryGood };

int dxi_pm_battery_level(std::uint8_t* percent);
int dxi_pm_status57(std::uint8_t* status);
