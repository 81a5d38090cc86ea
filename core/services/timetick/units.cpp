#include "core/services/timetick/units.h"

#include <limits>

namespace units {
namespace {

constexpr std::uint32_t kUsPerSecond = 1'000'000;

// A unit is `seconds` / `parts` long.
struct Length {
    std::uint32_t seconds;
    std::uint32_t parts;
};
constexpr Length kLengths[] = {{0, 0}, {1, kUsPerSecond}, {1, 1000}, {1, 1}, {60, 1}, {3600, 1}};

bool has_length(std::uint32_t unit) { return unit >= kMicroseconds && unit <= kHours; }

}  // namespace

std::uint64_t scale(std::uint64_t value, std::uint64_t multiplier, std::uint64_t divisor) {
    std::uint64_t whole;
    if (__builtin_mul_overflow(value / divisor, multiplier, &whole)) {
        return std::numeric_limits<std::uint64_t>::max();
    }
    return whole + value % divisor * multiplier / divisor;
}

std::uint64_t to_counts(std::uint64_t value, std::uint32_t unit, std::uint32_t hertz) {
    if (!has_length(unit)) return value;
    return scale(value, std::uint64_t{hertz} * kLengths[unit].seconds, kLengths[unit].parts);
}

std::uint64_t from_counts(std::uint64_t counts, std::uint32_t unit, std::uint32_t hertz) {
    if (!has_length(unit)) return counts;
    if (unit == kMilliseconds) return round_to_ms(counts, hertz);
    return scale(counts, kLengths[unit].parts, std::uint64_t{hertz} * kLengths[unit].seconds);
}

std::uint64_t to_us(std::uint64_t value, std::uint32_t unit) {
    return to_counts(value, unit, kUsPerSecond);
}

std::uint64_t from_us(std::uint64_t us, std::uint32_t unit) {
    if (!has_length(unit)) return us;
    return scale(us, kLengths[unit].parts, std::uint64_t{kUsPerSecond} * kLengths[unit].seconds);
}

std::uint64_t round_to_ms(std::uint64_t counts, std::uint32_t hertz) {
    return counts / hertz * 1000 + (counts % hertz * 1000 + hertz / 2) / hertz;
}

}  // namespace units
