// Arithmetic between time units and counts, exact over all 64 bits.
#pragma once

#include <cstdint>

namespace units {

enum Unit : std::uint32_t { kTicks, kMicroseconds, kMilliseconds, kSeconds, kMinutes, kHours };

// value × multiplier / divisor, truncated. What 64 bits cannot hold is the largest value.
std::uint64_t scale(std::uint64_t value, std::uint64_t multiplier, std::uint64_t divisor);

// Between a unit and the counts of a clock of that frequency. Ticks and unknown units: unchanged.
std::uint64_t to_counts(std::uint64_t value, std::uint32_t unit, std::uint32_t hertz);
std::uint64_t from_counts(std::uint64_t counts, std::uint32_t unit, std::uint32_t hertz);

// Between a unit other than ticks and microseconds. Unknown units: unchanged.
std::uint64_t to_us(std::uint64_t value, std::uint32_t unit);
std::uint64_t from_us(std::uint64_t us, std::uint32_t unit);

// Milliseconds, to the nearest.
std::uint64_t round_to_ms(std::uint64_t counts, std::uint32_t hertz);

}  // namespace units
