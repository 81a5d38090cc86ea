// All armed timers by expiry, and what the system must wake for. The caller holds the timer mutex.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/services/timer/entries.h"

extern kron_mutex_t timer_mutex;

// Timers whose callbacks run in the task `timer`. It cannot be disabled, so its own list holds them
// while they run.
extern timer_group_type timer_internal_group;

// Puts the timer on the list it belongs to: its group's own while that is disabled.
void schedule_add(timer_entry& entry);
void schedule_remove(timer_entry& entry);

// The next timer that is due at `time`, or null.
timer_entry* schedule_due(std::uint64_t time);

// Of all that can expire. Null without a timer.
const timer_entry* schedule_first();
const timer_entry* schedule_first_non_deferrable();

std::uint32_t schedule_armed();
extern std::uint32_t timer_paused;  // how many are
