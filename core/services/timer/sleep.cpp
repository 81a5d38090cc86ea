/*
 * Puts the calling thread to sleep with a timer on its own stack, whose signal it then waits for.
 * When no timer can be had, the kernel counts the time instead, rounded up to its ticks. Firmware
 * and module sleeps take separate paths: a module's wait goes through `dxi::wait` and may end
 * before the time is up, so that path must stop the timer itself and tells whether the module is
 * ending.
 */
#include "core/services/timer/timer.h"

#include <algorithm>

#include "core/kernel/dxi/waits.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/expiry.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kAwake = 8;

// The timer sets the signal itself: the sleeper may be the task that runs callbacks.
bool sleep_on_timer(std::uint64_t time, std::uint32_t unit, timer_group_type& group) {
    // The task that serves expiries would wait here for a timer that it has to expire itself.
    if (expiry_is_this_thread()) return false;
    kron_signal_t signal{};
    kron_signal_init(&signal);
    timer_type timer{};
    timer_def_osal(&timer, &group, kTimerNotifySignal, &signal, kAwake);
    timer_for_module(&timer, dxi_calling_module());
    const bool armed = timer_try_set_64(&timer, time, 0, unit) == kTimerOk;
    if (armed) kron_signal_wait(&signal, kAwake, kSignalClear);
    kron_signal_destroy(&signal);
    return armed;
}

// What the kernel waits for that long. A tick more, since the present one has partly passed.
std::uint64_t in_kernel_ticks(std::uint64_t time, std::uint32_t unit) {
    // The cap also keeps the sum and the product below from overflowing.
    const std::uint64_t counts = std::min(timer_to_ticks(time, unit), kTimerNever);
    // One of the two ticks makes up for the division, which rounds down. If a tick were 100
    // counts, 250 counts would give (2 + 2) * 100 = 400.
    return (counts / kernel::kCountsPerTick + 2) * kernel::kCountsPerTick;
}

// Of a module, in its thread. Its place among the modules' timers is taken before the sleep; when
// there is none left, the kernel counts the time.
bool sleep_as_module(std::uint32_t module, std::uint64_t time, std::uint32_t unit,
                     timer_group_type& group) {
    kron_signal_t signal{};
    kron_signal_init(&signal);
    timer_type timer{};
    timer_def_osal(&timer, &group, kTimerNotifySignal, &signal, kAwake);
    const bool has_timer = timer_reserve_for_module(&timer, module) == kTimerOk &&
                           timer_try_set_64(&timer, time, 0, unit) == kTimerOk;
    // With a timer the wait has no time-out; without one nothing sets the signal, and the time-out
    // ends the wait.
    dxi::wait(&signal, kAwake, has_timer ? kKronForever : in_kernel_ticks(time, unit));
    // The wait may have ended before the expiry, so the timer is stopped before the signal and the
    // record leave the stack. This also gives back the reserved place.
    timer_undef(&timer);
    kron_signal_destroy(&signal);
    return !dxi_caller_is_ending();
}

void tell_entering(std::uint64_t time, std::uint32_t unit) {
    char task[20] = "";
    kron_thread_get_name(task, sizeof task);
    MSG_TEXT(kMsgLow, "TIMER_SLEEP: Entering timer_sleep, taskname = %s; timeout=%d; unit=%d", task,
             static_cast<int>(time), static_cast<int>(unit));
}

void tell_exiting(std::uint64_t time, std::uint32_t unit) {
    char task[20] = "";
    kron_thread_get_name(task, sizeof task);
    MSG_TEXT(kMsgLow, "TIMER_SLEEP: Exiting from timer_sleep, taskname = %s; timeout=%d; unit=%d",
             task, static_cast<int>(time), static_cast<int>(unit));
}

timer_group_type& group_for(bool non_deferrable) {
    return non_deferrable ? timer_non_deferrable_group : timer_default_group;
}

}  // namespace

void timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable) {
    tell_entering(time, unit);
    if (!sleep_on_timer(time, unit, group_for(non_deferrable))) {
        kron_thread_sleep_ticks(in_kernel_ticks(time, unit));
    }
    tell_exiting(time, unit);
}

// Not deferrable, so the end of such a sleep wakes the system.
void timer_sleep_ms(std::uint32_t ms) { timer_sleep(ms, units::kMilliseconds, true); }

bool timer_sleep_for_module(std::uint32_t module, std::uint64_t time, std::uint32_t unit,
                            bool non_deferrable) {
    tell_entering(time, unit);
    const bool has_slept = sleep_as_module(module, time, unit, group_for(non_deferrable));
    tell_exiting(time, unit);
    return has_slept;
}
