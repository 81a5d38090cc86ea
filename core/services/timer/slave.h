// The task `tmr_slave1`, in which callbacks run, so that a slow one holds up no other timer.
#pragma once

#include <cstdint>

#include "core/services/timer/entries.h"

inline constexpr std::uint8_t kTimerFirstSlave = 0;
inline constexpr std::uint8_t kTimerNoSlave = 255;  // callbacks run in the task `timer`

// Calls the function of a notification of type 4 or 8.
void timer_call(const timer_notification& notify, std::uint64_t elapsed_ms);

void slave_init();
// Never returns.
void slave_serve(std::uint32_t argument);

struct SlaveCommand {
    const timer_type* timer;
    timer_notification notify;  // type 4 or 8
    std::uint64_t elapsed_ms;
    timer_place* place;  // of a module's timer: held until the callback has returned
};

// The caller of these holds the timer mutex.

// Does nothing while an earlier expiry of that timer waits. Fatal when 64 other timers do.
void slave_post(std::uint32_t slave, const SlaveCommand& command);
bool slave_withdraw(const timer_type& timer);  // false when no expiry of it waited
