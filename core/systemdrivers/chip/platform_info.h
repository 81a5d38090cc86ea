// Device 0x2000139: the board around the chip. It attaches the devices 0x200006F and 0x2000070.
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kPlatformInfoId = 0x2000139;

struct PlatformInfo {
    std::uint32_t type;  // 15 and 16 are emulators
    std::uint32_t version;
    std::uint32_t subtype;
    std::uint32_t download_on_crash;  // a development board: every crash ends in download mode
};
static_assert(sizeof(PlatformInfo) == 16);

struct PlatformInfoInterface {
    DalDeviceInterface common;
    int (*platform)(DalDeviceHandle*, PlatformInfo* info);
};

extern const DalDriverInfo platform_info_driver;
