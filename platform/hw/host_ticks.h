// The host's timer signal: while threads run, it tells the next kernel call that time has passed.
#pragma once

#include <cstdint>

namespace hw {

std::uint64_t host_clock();           // the host's monotonic clock in counts
std::uint64_t host_processor_time();  // of this process, in counts

// The first signal comes at `due` (host clock), then one a tick until `host_ticks_stop`.
void host_ticks_start(std::uint64_t due);
void host_ticks_stop();

// True once after each signal.
bool host_tick_came();

// Called in each signal, with the host's context of the interrupted code.
void host_tick_hook(void (*hook)(void* context));

}  // namespace hw
