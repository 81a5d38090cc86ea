// The watchdog's registers, for the service that pets it and for the fatal path, which takes no
// lock.
#pragma once

#include <cstdint>

#include "platform/hw/registers.h"

inline constexpr std::uint32_t kDogReset = 0x0B017004;
inline constexpr std::uint32_t kDogEnable = 0x0B017008;
inline constexpr std::uint32_t kDogStatus = 0x0B01700C;
inline constexpr std::uint32_t kDogBarkTime = 0x0B017010;
inline constexpr std::uint32_t kDogBiteTime = 0x0B017014;

inline void dog_hw_pet_unlocked() { hw::write32(kDogReset, 1); }

// Resets the chip at once.
inline void dog_hw_bite() {
    hw::write32(kDogEnable, 1);
    hw::write32(kDogBiteTime, 1);
}
