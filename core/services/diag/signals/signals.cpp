#include <atomic>

#include "core/debugtools/dog/dog.h"
#include "core/debugtools/err.h"
#include "core/services/diag/signals/diag_signals.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kWatchdogTimeoutMs = 60'000;
constexpr std::uint32_t kMaskChangeMs = 100;  // gathers the changes of one request after the other

bool started = false;
timer_type task_timer, watchdog_timer, drain_timer, mask_timer;
std::uint32_t dog_handle;
std::uint32_t dog_period_ms;

std::uint32_t drain_period_ms = 200;
std::atomic<bool> drain_timer_runs = false;
std::atomic<std::uint32_t> internal = 0;
std::atomic<std::uint8_t> mask_changes = 0;

void check(int result) {
    if (result != 0) ERR_FATAL("diag", __LINE__, result, osal_last_error(), 0);
}

void report_to_watchdog() {
    check(osal_reset_sigs(&diag_thread, kDiagWatchdog));
    dog_report(dog_handle);
    if (dog_period_ms != 0) check(osal_set_timer(&watchdog_timer, dog_period_ms));
}

bool may_lock() { return !osal_in_interrupt_context() && !osal_is_interrupt_locked(); }

}  // namespace

osal_thread diag_thread;
osal_thread diag_fwd_thread;

void diag_signals_init() {
    check(osal_register_thread(kron_thread_get_id(), &diag_thread));
    // The task stands still while this one runs, so the processor wakes for it.
    check(osal_def_timer_grp(&task_timer, &diag_thread, kDiagTaskTimer));
    check(osal_def_timer(&watchdog_timer, &diag_thread, kDiagWatchdog));
    check(osal_def_timer(&drain_timer, &diag_thread, kDiagPeriodicDrain));
    check(osal_def_timer_cb(
        &mask_timer, [](std::uint32_t) { diag_set_internal_sigs(kDiagTellMaskChange); }, 0));

    dog_handle = dog_register(err_word(&diag_thread), kWatchdogTimeoutMs);
    dog_period_ms = dog_report_get_period(dog_handle);
    started = true;
    report_to_watchdog();
}

void diag_signal(std::uint32_t bits) {
    if (started) check(osal_set_sigs(&diag_thread, bits));
}

void diag_fwd_signal(std::uint32_t bits) {
    if (diag_fwd_thread.id != nullptr) check(osal_set_sigs(&diag_fwd_thread, bits));
}

void diag_request_drain() { diag_signal(kDiagDrain); }
void diag_request_drain_later() {
    if (!may_lock()) return diag_request_drain();
    if (!drain_timer_runs) diag_set_internal_sigs(kDiagStartDrainTimer);
}
void diag_request_rsp_drain() { diag_signal(kDiagResponses); }
void diag_rx_notify() { diag_signal(kDiagReceived); }

void diag_masks_changed(diag_mask_kind kind) {
    mask_changes |= kind;
    if (started) check(osal_set_timer(&mask_timer, kMaskChangeMs));
}
std::uint8_t diag_take_mask_changes() { return mask_changes.exchange(0); }

std::uint32_t diag_set_internal_sigs(std::uint32_t bits) {
    const std::uint32_t before = internal.fetch_or(bits);
    diag_signal(kDiagInternal);
    return before;
}
void diag_clear_internal_sigs(std::uint32_t bits) {
    const kernel::InterruptLock lock;
    if ((internal &= ~bits) == 0) check(osal_reset_sigs(&diag_thread, kDiagInternal));
}
std::uint32_t diag_get_internal_sigs() { return internal; }

std::uint32_t diag_signal_waits(std::uint32_t mask) {
    std::uint32_t signals = 0;
    check(osal_get_sigs(&diag_thread, &signals));
    if ((signals & kDiagWatchdog) != 0) report_to_watchdog();
    return signals & mask;
}

std::uint32_t diag_signal_wait(std::uint32_t mask) {
    for (;;) {
        const std::uint32_t signals = osal_thread_wait(&diag_thread, mask | kDiagWatchdog);
        if ((signals & kDiagWatchdog) != 0) report_to_watchdog();
        if ((signals & mask) != 0) return signals;
    }
}

void diag_timed_wait(std::uint32_t ms, std::uint32_t mask) {
    if (ms == 0) return;
    check(osal_set_timer(&task_timer, ms));
    diag_signal_wait(kDiagTaskTimer | mask);
    check(osal_reset_timer(&task_timer));
    check(osal_reset_sigs(&diag_thread, kDiagTaskTimer));
}

void diag_set_drain_timer(std::uint32_t period_ms) {
    if (period_ms == 0) {
        check(osal_reset_timer(&drain_timer));
        drain_timer_runs = false;
        drain_period_ms = 0;
        return;
    }
    drain_period_ms = period_ms;
    diag_start_drain_timer();
}
void diag_start_drain_timer() {
    if (drain_period_ms == 0 || drain_timer_runs.exchange(true)) return;
    check(osal_set_timer(&drain_timer, drain_period_ms));
}
void diag_drain_timer_expired() { drain_timer_runs = false; }
