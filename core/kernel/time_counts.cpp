#include "core/kernel/time_counts.h"

#include <algorithm>

namespace {

// One below the kernel's 31 bits: marked exact, it still differs from "for ever".
constexpr std::uint64_t kLongestWait = 0x7FFFFFFE;

}  // namespace

kernel::Ticks kron_counts_to_ticks(std::uint64_t counts) {
    const std::uint64_t whole = counts / kernel::kCountsPerTick;
    const bool round_up = counts % kernel::kCountsPerTick >= kernel::kCountsPerTick / 2;
    return static_cast<kernel::Ticks>(std::min(whole + round_up, kLongestWait));
}

kernel::Ticks kron_timeout_to_ticks(std::uint64_t counts, bool exact) {
    if (counts == kKronForever) return kernel::kForever;
    const kernel::Ticks ticks = kron_counts_to_ticks(counts);
    return exact && ticks != 0 ? ticks | kernel::kExact : ticks;
}
