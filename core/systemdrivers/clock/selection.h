// How a wanted frequency finds its entry in a list that ends with a frequency of 0.
#pragma once

#include <cstdint>
#include <limits>

#include "core/systemdrivers/clock/clock.h"

// Exact hits always count; else the nearest above or below, as `match` has it; null: none does.
// `frequency_of(entry)` and `fits(entry)` tell the rest.
template <typename Entry, typename FrequencyOf, typename Fits>
const Entry* clock_select(const Entry* list, std::uint32_t hz, std::uint32_t match,
                          FrequencyOf frequency_of, Fits fits) {
    const Entry* above = nullptr;
    const Entry* below = nullptr;
    for (const Entry* entry = list; entry != nullptr && frequency_of(*entry) != 0; ++entry) {
        if (!fits(*entry)) continue;
        const std::uint32_t its = frequency_of(*entry);
        if (its == hz) return entry;
        if (its > hz && (above == nullptr || its < frequency_of(*above))) above = entry;
        if (its < hz && (below == nullptr || its > frequency_of(*below))) below = entry;
    }
    switch (match) {
        case kClockAtLeast:
            return above;
        case kClockAtMost:
            return below;
        case kClockClosest:
            if (above == nullptr || below == nullptr) return above != nullptr ? above : below;
            return frequency_of(*above) - hz < hz - frequency_of(*below) ? above : below;
        default:
            return nullptr;
    }
}

// A frequency as clients give it: the match mode has its unit too.
struct ClockWish {
    std::uint32_t unit = 1;
    std::uint32_t hz = 0;  // at most what 32 bits hold
    std::uint32_t match = 0;

    ClockWish(std::uint32_t frequency, std::uint32_t mode) : match(mode) {
        if (mode >= kClockMHz) {
            unit = 1'000'000;
            match -= kClockMHz;
        } else if (mode >= kClockKHz) {
            unit = 1000;
            match -= kClockKHz;
        }
        constexpr std::uint64_t kMost = std::numeric_limits<std::uint32_t>::max();
        const std::uint64_t wanted = std::uint64_t{frequency} * unit;
        hz = static_cast<std::uint32_t>(wanted < kMost ? wanted : kMost);
    }
};
