/*
 * Converts between time stamps and ticks, milliseconds, 32.768 kHz counts and seconds. The
 * additions all end in `time_ts_add_ticks`, which keeps whole units and fractions apart until the
 * carry is settled. Conversions back drop the fraction.
 */
#include "core/debugtools/err.h"
#include "core/services/time/time.h"

namespace {

constexpr std::uint32_t kTicksPerUnit = 24'000;  // of 1.25 ms
constexpr std::uint32_t kTicksPerMs = 19'200;
constexpr std::uint32_t kTicksPerSclk = 586;
constexpr std::uint32_t kUnitsPerSecond = 800;
constexpr std::uint64_t kTooManySclk = 0x6FD60FBA1A37;

}  // namespace

std::uint64_t time_ts_add_ticks(std::uint64_t ts, std::uint64_t ticks) {
    std::uint64_t units = (ts >> 16) + ticks / kTicksPerUnit;
    // A tick is 49,152 / 24,000 = 256 / 125 fractions: 23,999 ticks give 49,149, and the remainder
    // is cut off.
    std::uint64_t fractions = (ts & 0xFFFF) + ticks % kTicksPerUnit * 256 / 125;
    if (fractions >= kTimeStampFractions) {
        fractions -= kTimeStampFractions;
        ++units;
    }
    return units << 16 | fractions;
}

std::uint64_t time_ts_add_ms(std::uint64_t ts, std::uint64_t ms) {
    return time_ts_add_ticks(ts, ms * kTicksPerMs);
}

std::uint64_t time_ts_add_sclk(std::uint64_t ts, std::uint64_t sclk) {
    if (sclk >= kTooManySclk) ERR_FATAL("time.c", __LINE__, sclk >> 32, sclk, 0);
    return time_ts_add_ticks(ts, sclk * kTicksPerSclk);
}

std::uint64_t time_ts_to_ms(std::uint64_t ts) { return (ts >> 16) * 5 / 4; }
// Shifting by 21 drops the 16 fraction bits and divides by 32; with 25 that makes 800 units a
// second.
std::uint64_t time_ts_to_secs(std::uint64_t ts) { return (ts >> 21) / 25; }
std::uint64_t time_ts_from_ms(std::uint64_t ms) { return time_ts_add_ms(0, ms); }
std::uint64_t time_ts_from_secs(std::uint64_t secs) { return secs * kUnitsPerSecond << 16; }
