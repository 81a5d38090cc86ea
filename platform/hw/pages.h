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

// The area that all processors of the chip see; zeroed at the start.
std::span<std::uint8_t> shared_memory();

// True for RAM and for registers that a device claims.
bool is_mapped(std::uint32_t address);

}  // namespace hw
