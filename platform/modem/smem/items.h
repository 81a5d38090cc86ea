// Shared memory as all processors of the chip find it: numbered items.
#pragma once

#include <cstdint>

namespace smem {

inline constexpr std::uint32_t kItems = 512;

// Items of the processors' own.
inline constexpr std::uint32_t kFirmwareWords = 428;
inline constexpr std::uint32_t kModemWords = 429;

// Makes the table. Before that there are no items.
void start();

// The item's address, 8-byte aligned; made and zeroed with that size when it does not exist yet.
// Null when there is no room, no such number, or the item is smaller.
void* item(std::uint32_t number, std::uint32_t size);

}  // namespace smem
