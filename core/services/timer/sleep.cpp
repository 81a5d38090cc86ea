#include "core/services/timer/timer.h"

#include "core/services/msg/msg.h"

namespace {

constexpr std::uint32_t kAwake = 8;

void wake(std::uint32_t signal) {
    kron_signal_set(reinterpret_cast<kron_signal_t*>(signal), kAwake);
}

}  // namespace

void timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable) {
    kron_signal_t signal{};
    kron_signal_init(&signal);
    timer_type timer{};
    timer_def_osal(&timer, non_deferrable ? &timer_non_deferrable_group : &timer_default_group,
                   kTimerNotifyFunc1, wake, reinterpret_cast<std::uint32_t>(&signal));
    timer_set_64(&timer, time, 0, unit);

    char task[20] = "";
    kron_thread_get_name(task, sizeof task);
    MSG_TEXT(kMsgLow, "TIMER_SLEEP: Entering timer_sleep, taskname = %s; timeout=%d; unit=%d", task,
             static_cast<int>(time), static_cast<int>(unit));
    kron_signal_wait(&signal, kAwake, 0);
    kron_signal_clear(&signal, kAwake);
    MSG_TEXT(kMsgLow, "TIMER_SLEEP: Exiting from timer_sleep, taskname = %s; timeout=%d; unit=%d",
             task, static_cast<int>(time), static_cast<int>(unit));
    kron_signal_destroy(&signal);
}

void timer_sleep_ms(std::uint32_t ms) { timer_sleep(ms, 2, true); }
