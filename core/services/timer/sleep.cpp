#include "core/services/timer/timer.h"

#include <algorithm>

#include "core/kernel/dxi/module_access.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/expiry.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kAwake = 8;

// The timer sets the signal itself: the sleeper may be the task that runs callbacks.
bool sleep_on_timer(std::uint64_t time, std::uint32_t unit, timer_group_type& group) {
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

// A tick more, since the present one has partly passed.
void sleep_in_kernel(std::uint64_t time, std::uint32_t unit) {
    const std::uint64_t counts = std::min(timer_to_ticks(time, unit), kTimerNever);
    kron_thread_sleep_ticks((counts / kernel::kCountsPerTick + 2) * kernel::kCountsPerTick);
}

// ---- Modules. Their threads may be ended in the middle of a sleep, so nothing of it lies on the
// stack. Each holds a place of the modules' share, so that one is always free.

struct Sleeper {
    std::uint32_t ticket;  // 0: free
    timer_type timer;
    kron_signal_t signal;
};
Sleeper g_sleepers[kTimerModuleShare + 1];
std::uint32_t g_last_ticket;

void release(Sleeper& sleeper) {
    timer_undef(&sleeper.timer);
    sleeper.ticket = 0;
}

void wake_sleepers_of(std::uint32_t module) {
    Lock lock(timer_mutex);
    for (Sleeper& sleeper : g_sleepers) {
        if (sleeper.ticket == 0 || sleeper.timer.process_id != module) continue;
        release(sleeper);
        kron_signal_set(&sleeper.signal, kAwake);
    }
}

// With the timer mutex held. Null when the module gets no timer.
Sleeper* lie_down(std::uint32_t module, std::uint64_t time, std::uint32_t unit,
                  timer_group_type& group) {
    if (g_last_ticket == 0) {
        for (Sleeper& sleeper : g_sleepers) kron_signal_init(&sleeper.signal);
        dxi_on_module_end(wake_sleepers_of);
    }
    Sleeper& sleeper = *std::ranges::find(g_sleepers, 0u, &Sleeper::ticket);
    g_last_ticket = g_last_ticket % UINT32_MAX + 1;
    timer_def_osal(&sleeper.timer, &group, kTimerNotifySignal, &sleeper.signal, kAwake);
    if (timer_reserve_for_module(&sleeper.timer, module) != kTimerOk ||
        timer_try_set_64(&sleeper.timer, time, 0, unit) != kTimerOk) {
        release(sleeper);
        return nullptr;
    }
    sleeper.ticket = g_last_ticket;
    return &sleeper;
}

bool sleep_as_module(std::uint32_t module, std::uint64_t time, std::uint32_t unit,
                     timer_group_type& group) {
    Sleeper* sleeper;
    std::uint32_t ticket;
    {
        Lock lock(timer_mutex);
        sleeper = lie_down(module, time, unit, group);
        if (sleeper == nullptr) return false;
        ticket = sleeper->ticket;
    }
    kron_signal_wait(&sleeper->signal, kAwake, 0);
    Lock lock(timer_mutex);
    if (sleeper->ticket != ticket) return false;
    release(*sleeper);
    return true;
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
    if (!sleep_on_timer(time, unit, group_for(non_deferrable))) sleep_in_kernel(time, unit);
    tell_exiting(time, unit);
}

void timer_sleep_ms(std::uint32_t ms) { timer_sleep(ms, units::kMilliseconds, true); }

bool timer_sleep_for_module(std::uint32_t module, std::uint64_t time, std::uint32_t unit,
                            bool non_deferrable) {
    tell_entering(time, unit);
    const bool has_slept = sleep_as_module(module, time, unit, group_for(non_deferrable));
    tell_exiting(time, unit);
    return has_slept;
}
