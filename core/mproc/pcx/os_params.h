// How a thread learns of the framework's events: a signal of its own, or one that the block makes.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"

struct pcx_os_params {         // zeroed by the caller
    kron_signal_t* signal;     // the caller's; null: the block makes one
    std::uint32_t event_bits;  // 0 is taken as 1
    std::uint32_t timer_bits;  // 0 is taken as 2
    std::uint32_t timed_out;   // 1 when the last wait ended by the time
    alignas(8) std::uint64_t deadline;
    kron_signal_t own_signal;
    std::uint32_t reserved[18];
};
static_assert(sizeof(pcx_os_params) == 160);

// The wait ends with the event, at its own time-out, or when the started timer is over. A time-out
// of 0 leaves only the timer.
void pcx_os_signal_start_timer(pcx_os_params* params, std::uint32_t ms);
std::int32_t pcx_os_signal_wait(pcx_os_params* params, std::uint32_t ms);
void pcx_os_signal_clear(pcx_os_params* params);  // stops the timer too
