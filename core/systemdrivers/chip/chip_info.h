// Device 0x200006F: which chip this is.
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kChipInfoId = 0x200006F;

struct ChipInfoInterface {
    DalDeviceInterface common;
    int (*version)(DalDeviceHandle*, std::uint32_t* version);       // major * 65536 + minor
    int (*name)(DalDeviceHandle*, char* name, std::uint32_t size);  // at most 16 characters
    int (*id)(DalDeviceHandle*, std::uint32_t* id);
    int (*unused[2])(DalDeviceHandle*);
    int (*family)(DalDeviceHandle*, std::uint32_t* family);
};
static_assert(offsetof(ChipInfoInterface, id) == 11 * sizeof(void*));
static_assert(offsetof(ChipInfoInterface, family) == 14 * sizeof(void*));

extern const DalDriverInfo chip_info_driver;
