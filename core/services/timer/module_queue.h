// Where the expiries of a module's own timers go: into its event flags, or into its queue of
// callbacks, which it empties itself.
#pragma once

#include <cstdint>

#include "core/services/timer/dxi_timer.h"

inline constexpr std::uint32_t kMostTimersOfModule = 64;  // defined at once; each fits the queue

// Makes the module's queue, or gives it another signal. That is called at every expiry, with the
// timers' mutex held. False: no memory.
[[nodiscard]] bool timer_queue_create(std::uint32_t module, void (*signal)());
void timer_queue_delete(std::uint32_t module);
bool timer_queue_exists(std::uint32_t module);
// The oldest; false when there is none.
bool timer_queue_fetch(std::uint32_t module, dxi_timer_call* call);

extern const timer_module_notifier kTimerModuleNotifier;  // `timer_init` installs it
