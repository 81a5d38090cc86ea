// Waits that end when their caller is to end: its module is being stopped, or has ended that task.
// Whoever may wait long in a module's task waits like this, leaves its request by the usual way
// then, and asks `dxi_caller_is_ending` before it tries again.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/signals.h"
#include "core/kernel/time_counts.h"

namespace dxi {

inline constexpr std::uint32_t kCallerEnds = 1u << 31;

// The bits among `bits` that are set, which stay so; 0: the time is over, or the caller is to end.
// The end sets `end_bit`, which nobody else may use. Time in counts of 19.2 MHz.
std::uint32_t wait(kron_signal_t* signal, std::uint32_t bits, std::uint64_t time = kKronForever,
                   std::uint32_t end_bit = kCallerEnds);

// False, at once or on waking, when the caller is to end.
bool pause_ms(std::uint32_t ms);

}  // namespace dxi
