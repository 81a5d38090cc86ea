// The task `timer`: takes what is due off the lists, arms periodic timers anew and notifies.
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"

void expiry_init();
bool expiry_is_this_thread();
// Never returns.
void expiry_serve(std::uint32_t argument);

// The caller of these holds the timer mutex.
bool expiry_withdraw(const timer_type& timer);  // false when no expiry of it waited
void expiry_prepare(const timer_type& timer);   // for a start: nothing of the last one is left
