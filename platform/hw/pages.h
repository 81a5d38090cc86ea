// Whole pages of RAM, and what lies at an address.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace hw {

inline constexpr std::uint32_t kPageSize = 4096;

// Zeroed. The size is a multiple of `kPageSize`; null when there is no room.
void* pages_allocate(std::size_t size);
void pages_release(void* pages, std::size_t size);

// A number that tells the allocation that holds all of these bytes from every other one, earlier
// and later ones at that address too. 0: no allocation holds them.
std::uint32_t pages_identity(std::uint32_t address, std::uint32_t size);

// The area that all processors of the chip see; zeroed at the start.
std::span<std::uint8_t> shared_memory();

// True for RAM and for registers that a device claims.
bool is_mapped(std::uint32_t address);

}  // namespace hw
