// Times as counts of the 19.2 MHz system counter and back, for time-outs of the Kron layer.
//
// Units: 0 counts, 1 microseconds, 2 milliseconds, 3 seconds; any other gives all ones.
#pragma once

#include <cstdint>

inline constexpr std::uint64_t kSysclockBadUnit = ~std::uint64_t{0};

std::uint64_t kron_sysclock_units_to_ticks(std::uint64_t value, std::uint32_t unit);
std::uint64_t kron_sysclock_ticks_to_units(std::uint64_t ticks, std::uint32_t unit);
