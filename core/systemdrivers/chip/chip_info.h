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

// One number of the chip, for those who keep no handle. False when it cannot be had.
inline bool chip_info_read(int (*ChipInfoInterface::*what)(DalDeviceHandle*, std::uint32_t*),
                           std::uint32_t* value) {
    DalDeviceHandle* chip;
    if (DalSys_DeviceAttach(kChipInfoId, &chip) != kDalOk) return false;
    const int result = dal_call(chip, what, value);
    DalSys_DeviceDetach(chip);
    return result == kDalOk;
}
