// Kernel-level timers whose expiry sets signal bits or calls a function from deferred work. Times
// are counts of 19.2 MHz, kept in whole kernel ticks.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"

struct kron_timer_attr_t {    // zeroed by the caller
    std::uint64_t duration;   // first expiry, kernel ticks
    std::uint64_t expiry;     // reload interval, kernel ticks; 0: none
    std::uint64_t remaining;  // counts, filled by `kron_timer_get_attr`
    std::uint32_t type;
    std::uint32_t notification;  // 1 function, 2 signal
    void* object;
    std::uint32_t value;  // the function's argument or the signal's mask
};
inline constexpr std::uint32_t kTimerNoReload = 1;
inline constexpr std::uint32_t kTimerStopped = 4;     // created, not started
inline constexpr std::uint32_t kTimerDeferrable = 8;  // the processor does not wake up for it

using kron_timer_t = struct kron_timer*;
using kron_timer_function = void (*)(std::uint32_t argument);

int kron_timer_attr_set_duration(kron_timer_attr_t* attr, std::uint64_t counts);
int kron_timer_attr_set_expiry(kron_timer_attr_t* attr, std::uint64_t counts);
int kron_timer_attr_set_callback(kron_timer_attr_t* attr, kron_timer_function function,
                                 std::uint32_t argument);
int kron_timer_attr_set_signal(kron_timer_attr_t* attr, kron_signal_t* signal, std::uint32_t mask);
int kron_timer_attr_set_type(kron_timer_attr_t* attr, std::uint32_t type);
int kron_timer_attr_get_duration(const kron_timer_attr_t* attr, std::uint64_t* counts);
int kron_timer_attr_get_expiry(const kron_timer_attr_t* attr, std::uint64_t* counts);
int kron_timer_attr_get_remaining(const kron_timer_attr_t* attr, std::uint64_t* counts);
int kron_timer_attr_get_type(const kron_timer_attr_t* attr, std::uint32_t* type);

int kron_timer_create(kron_timer_t* out, const kron_timer_attr_t* attr);
int kron_timer_start(kron_timer_t timer);
// Stop and restart also withdraw an expiry whose function has not begun.
int kron_timer_stop(kron_timer_t timer);
int kron_timer_restart(kron_timer_t timer, std::uint64_t counts);  // expires once
int kron_timer_get_attr(kron_timer_t timer, kron_timer_attr_t* attr);
int kron_timer_delete(kron_timer_t timer);  // -4 when it is no live timer

// For the idle thread, like `kron_thread_next_timeout`: the next expiry of one that is not
// deferrable.
std::uint64_t kron_timer_next_timeout();
