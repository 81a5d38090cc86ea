/*
 * Puts the kernel's mutexes, signals and timers, and the message log, behind the calls that power
 * saving uses. A condition is one bit of a signal: waiting gives up the caller's mutex, waits for
 * the bit, clears it and takes the mutex again. Timers share one group, and their `state` tells
 * whether they are defined, which lets them be stopped or deleted at any time.
 */
#include "dataservices/iot_app/psm/support/os.h"

#include <cstdarg>
#include <cstdio>

#include "core/kernel/time_counts.h"
#include "core/services/msg/msg.h"
#include "dataservices/iot_app/psm/support/log.h"

namespace {

constexpr std::uint32_t kCondition = 1;

timer_group_type g_timers;  // not deferrable

}  // namespace

void psm::log(const char* function, const char* format, ...) {
    char text[100];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    char line[sizeof text];
    // Cut a second time, as the name shares the 100 bytes: a name of 20 letters leaves 77 for the
    // text, after the colon, the space and the final null.
    psm_os_snprintf(line, sizeof line, "%s: %s", function, text);
    // Passed as an argument, so a percent sign in the finished text is not read as a format.
    MSG_TEXT(kMsgMedium, "%s", line);
}

// Answers 0 and not the length, so a caller cannot learn from it that the text was cut. A negative
// size must be caught here, as it would turn into a huge unsigned one.
int psm_os_snprintf(char* buffer, int size, const char* format, ...) {
    if (buffer == nullptr || size <= 0) return 0;
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return 0;
}

void psm_os_sleep_ms(std::uint64_t ms) { timer_sleep(ms, units::kMilliseconds, true); }

int psm_os_mutex_init(kron_mutex_t* mutex) { return kron_pimutex_init(mutex); }
int psm_os_mutex_destroy(kron_mutex_t* mutex) {
    kron_pimutex_destroy(mutex);
    return 0;
}
int psm_os_mutex_lock(kron_mutex_t* mutex) { return kron_pimutex_lock(mutex); }
int psm_os_mutex_unlock(kron_mutex_t* mutex) { return kron_pimutex_unlock(mutex); }

int psm_os_cond_init(kron_signal_t* signal) { return kron_signal_init(signal); }
int psm_os_cond_destroy(kron_signal_t* signal) { return kron_signal_destroy(signal); }
int psm_os_cond_signal(kron_signal_t* signal) { return kron_signal_set(signal, kCondition); }

// The mutex is free during the wait, so what it guards may have changed by the return and must be
// looked at again.
std::uint32_t psm_os_cond_wait(kron_signal_t* signal, kron_mutex_t* mutex) {
    psm_os_mutex_unlock(mutex);
    const std::uint32_t bits = kron_signal_wait(signal, kCondition, kSignalClear);
    psm_os_mutex_lock(mutex);
    return bits;
}

int psm_os_cond_timedwait(kron_signal_t* signal, kron_mutex_t* mutex, std::uint32_t ms) {
    psm_os_mutex_unlock(mutex);
    const int result =
        kron_signal_wait_timed(signal, kCondition, kSignalClear, nullptr, ms * kKronCountsPerMs);
    // Taken again after a timeout too, so the caller holds the mutex whatever the result.
    psm_os_mutex_lock(mutex);
    return result;
}

// The timer must be zeroed or have been through these calls before, since its `state` is read
// first. An earlier definition is dropped. If any step fails, the timer is deleted again, so none
// is left defined but not running. A `module` of 0 skips the reservation.
int psm_os_timer_start(timer_type* timer, timer_func1 callback, std::uint32_t argument,
                       std::uint64_t ms, std::uint32_t module) {
    psm_os_timer_delete(timer);
    int error = timer_def_osal(timer, &g_timers, kTimerNotifyFunc1, callback, argument);
    if (error == kTimerOk && module != 0) error = timer_reserve_for_module(timer, module);
    if (error == kTimerOk) error = psm_os_timer_restart(timer, ms);
    if (error != kTimerOk) psm_os_timer_delete(timer);
    return error;
}

// Keeps the callback and argument of `psm_os_timer_start`, so a timer that was not started, or has
// been deleted, is refused.
int psm_os_timer_restart(timer_type* timer, std::uint64_t ms) {
    return psm::exists(*timer) ? timer_try_set_64(timer, ms, 0, units::kMilliseconds)
                               : kTimerBadArgument;
}

int psm_os_timer_stop(timer_type* timer) {
    if (psm::exists(*timer)) timer_clr(timer, units::kMilliseconds);
    return 0;
}

// Deleting twice does no harm: the second call finds no timer and answers 0.
int psm_os_timer_delete(timer_type* timer) { return psm::exists(*timer) ? timer_undef(timer) : 0; }

bool psm::exists(const timer_type& timer) {
    // Zeroed memory counts as no timer, and so does the timer service's own undefined state.
    return timer.state != 0 && timer.state != kTimerStateUndefined;
}
