// The board's memory layout, as far as the firmware asks for it.
#pragma once

#include <cstdint>
#include <span>

namespace hw {

// The default heap's region: zeroed, and nobody else's.
std::span<std::uint8_t> heap_region();

// Under the address sanitiser, an access to poisoned memory ends the process with a report. The
// firmware's allocators mark with these what nobody may touch. Elsewhere they do nothing.
void poison(const void* memory, std::size_t size);
void unpoison(const void* memory, std::size_t size);

}  // namespace hw
