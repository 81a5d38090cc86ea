// Device 0x2000067: the ADC. An input is looked up by its name once, then read; dxi_adc.h lists
// them.
#pragma once

#include "core/systemdrivers/adc/dxi_adc.h"
#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kAdcId = 0x2000067;
inline constexpr std::uint32_t kAdcVersion = 0x40001;

// Results besides 0.
inline constexpr int kAdcBadDevice = 3;
inline constexpr int kAdcNoSuchInput = 4;
inline constexpr int kAdcBadChannel = 5;
inline constexpr int kAdcNullPointer = -20;

struct AdcInterface {
    DalDeviceInterface common;
    // The length may count the name's end or not.
    int (*get_input_properties)(DalDeviceHandle*, const char* name, std::uint32_t length,
                                AdcInputProperties* properties);
    int (*read)(DalDeviceHandle*, const AdcInputProperties* properties, AdcResult* result);
};
static_assert(offsetof(AdcInterface, read) == 10 * sizeof(void*));

extern const DalDriverInfo adc_driver;
