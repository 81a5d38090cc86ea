// Which chips a row of board data is for.
#pragma once

#include <cstdint>

struct ClockHWVersionType {
    std::uint8_t min_major = 0;  // from this version on ...
    std::uint8_t min_minor = 0;
    std::uint8_t max_major = 0;  // ... and below this one; all 0: every version
    std::uint8_t max_minor = 0;
    std::uint32_t family = 0;              // 0: every family
    const std::uint32_t* chips = nullptr;  // chip ids up to `kLastChip`; null: every chip
};
inline constexpr std::uint32_t kLastChip = 389;

struct ChipVersion {
    std::uint32_t version = 0;  // major * 65536 + minor
    std::uint32_t id = 0;
    std::uint32_t family = 0;
};
int chip_version_read(ChipVersion* chip);  // the result of the device 0x200006F
bool chip_is_emulated();

bool chip_fits(const ClockHWVersionType& filter, const ChipVersion& chip);
