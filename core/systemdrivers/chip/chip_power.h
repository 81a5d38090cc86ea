// Device 0x2000144: the chip's power.
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kChipPowerId = 0x2000144;

struct ChipPowerInterface {
    DalDeviceInterface common;
    int (*power_off)(DalDeviceHandle*, std::uint32_t option);  // option 0: at once; does not return
};

extern const DalDriverInfo chip_power_driver;
