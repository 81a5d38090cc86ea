// The sleep clock: the 19.2 MHz counter as a count of 32.768 kHz, and its conversions.
//
// Units: 0 ticks of the sleep clock, 1 microseconds, 2 milliseconds, 3 seconds, 4 minutes, 5 hours.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kCountsPerSclk = 586;

void timetick_client_init();  // once; fatal without the device "SystemTimer"

std::uint64_t timetick_get_sclk64();
std::uint32_t timetick_get();
std::uint64_t timetick_get_ms();

// To the nearest millisecond; the others are truncated.
std::uint32_t timetick_sclk_to_ms32(std::uint32_t sclk);
std::uint64_t timetick_sclk_to_ms(std::uint64_t sclk);
std::uint32_t timetick_ms_to_sclk(std::uint32_t ms);
std::uint64_t timetick_ms_to_sclk64(std::uint64_t ms);
std::uint32_t timetick_us_to_sclk(std::uint32_t us);
std::uint64_t timetick_us_to_sclk64(std::uint64_t us);
std::uint64_t timetick_sclk_to_us(std::uint64_t sclk);

// An unknown unit leaves the value unchanged. Microseconds come in steps of 100.
std::uint32_t timetick_cvt_to_sclk(std::uint32_t value, std::uint32_t unit);
std::uint64_t timetick_cvt_to_sclk64(std::uint64_t value, std::uint32_t unit);
std::uint32_t timetick_cvt_from_sclk(std::uint32_t sclk, std::uint32_t unit);
std::uint64_t timetick_cvt_from_sclk64(std::uint64_t sclk, std::uint32_t unit);

std::uint64_t timetick_cvt_from_usec(std::uint64_t us, std::uint32_t unit);  // unknown unit: 0
std::uint64_t timetick_cvt_to_usec(std::uint64_t value, std::uint32_t unit);

std::uint32_t timetick_diff_cvt(std::uint32_t start, std::uint32_t end, std::uint32_t unit);
std::uint32_t timetick_elapsed(std::uint32_t start, std::uint32_t unit);
