// What the algorithm and the monitor both look at: the processor's levels, and how busy it was.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "core/debugtools/ulog/ulog.h"

namespace dcvs {

inline constexpr char kClock[] = "/clk/cpu";

struct Level {
    std::uint32_t mips, khz, bus;
};
std::span<const Level> levels();  // ascending; once the clock's resource exists

std::optional<std::uint32_t> present_khz();
constexpr std::uint32_t mips_of(std::uint32_t khz) { return khz / 1000; }

// In counts of 19.2 MHz.
struct Reading {
    std::uint64_t time, sleep;
};
Reading read_counters();

// Gives the log a buffer of that size, or of the default one when there is no room for it.
ULogHandle open_log(const char* name, const char* header, std::uint32_t bytes);

}  // namespace dcvs
