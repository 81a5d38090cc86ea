// Time stamps for statistics: 64-bit counts of the device "SystemTimer", 19.2 MHz.
#pragma once

#include <cstdint>

std::uint64_t core_time_stamp();  // fatal without the device

// The framework's priorities grow with urgency, the kernel's with patience.
constexpr std::uint32_t core_priority_to_kernel(std::uint32_t priority) { return 255 - priority; }
constexpr std::uint32_t core_priority_from_kernel(std::uint32_t priority) { return 255 - priority; }
