// Times of the Kron layer are counts of the 19.2 MHz counter; the kernel works in 10 ms ticks.
#pragma once

#include <cstdint>

#include "platform/kernel/kernel.h"

inline constexpr std::uint64_t kKronCountsPerMs = 19'200;

// A time-out that never ends.
inline constexpr std::uint64_t kKronForever = 0xFFFFFFFF;

// Rounds to the nearest tick, halves up. All 64 bits count; what the kernel cannot hold saturates
// at its longest finite wait.
kernel::Ticks kron_counts_to_ticks(std::uint64_t counts);

// The same for a time-out: `kKronForever` waits for ever, and an exact one is marked so.
kernel::Ticks kron_timeout_to_ticks(std::uint64_t counts, bool exact);
