/*
 * Reads version, id and family from the chip information device and decides whether a row of board
 * data applies to such a chip.
 */
#include "core/systemdrivers/vcs/hw_version.h"

#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/platform_info.h"

// Stops at the first failing call but detaches in either case. After a failure the record may be
// only partly filled.
int chip_version_read(ChipVersion* chip) {
    DalDeviceHandle* info;
    int result = DalSys_DeviceAttach(kChipInfoId, &info);
    if (result != kDalOk) return result;
    result = dal_call(info, &ChipInfoInterface::version, &chip->version);
    if (result == kDalOk) result = dal_call(info, &ChipInfoInterface::id, &chip->id);
    if (result == kDalOk) result = dal_call(info, &ChipInfoInterface::family, &chip->family);
    DalSys_DeviceDetach(info);
    return result;
}

// A device that is absent or fails counts as no emulator, so real rails get defined.
bool chip_is_emulated() {
    constexpr std::uint32_t kEmulator = 15;
    DalDeviceHandle* device;
    if (DalSys_DeviceAttach(kPlatformInfoId, &device) != kDalOk) return false;
    PlatformInfo platform{};
    const int result = dal_call(device, &PlatformInfoInterface::platform, &platform);
    DalSys_DeviceDetach(device);
    return result == kDalOk && platform.type == kEmulator;
}

bool chip_fits(const ClockHWVersionType& filter, const ChipVersion& chip) {
    if (filter.family != 0 && filter.family != chip.family) return false;
    // The list must end with `kLastChip`, or the search runs past it.
    if (const std::uint32_t* id = filter.chips) {
        while (*id != kLastChip && *id != chip.id) ++id;
        if (*id == kLastChip) return false;
    }
    // For a row from 2.0 to 3.1 the bounds are 0x20000 and 0x30001: version 3.0 fits, 3.1 does
    // not. A row with a lower bound but a zero upper one fits nothing.
    const std::uint32_t from = filter.min_major << 16 | filter.min_minor;
    const std::uint32_t below = filter.max_major << 16 | filter.max_minor;
    return (from == 0 && below == 0) || (from <= chip.version && chip.version < below);
}
