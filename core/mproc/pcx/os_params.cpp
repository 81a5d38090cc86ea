/*
 * Lets a thread wait for an event bit in a signal, with a time-out for each wait and a deadline
 * that lasts over several waits, on the caller's signal or one inside the block.
 */
#include "core/mproc/pcx/os_params.h"

#include <algorithm>

#include "core/kernel/dxi/waits.h"
#include "core/kernel/threads.h"
#include "core/mproc/pcx/framework.h"

namespace pcx {

void open_params(pcx_os_params* params) {
    if (params == nullptr) return;
    if (params->event_bits == 0) params->event_bits = 1;
    if (params->timer_bits == 0) params->timer_bits = 2;
    if (params->signal != nullptr) return;
    kron_signal_init(&params->own_signal);
    // The block now points into itself: a copy of it would still use the signal of the first.
    params->signal = &params->own_signal;
}

void close_params(pcx_os_params* params) {
    // A signal of the caller's is left alone, and a second call finds null and does nothing.
    if (params == nullptr || params->signal != &params->own_signal) return;
    kron_signal_destroy(&params->own_signal);
    params->signal = nullptr;
}

void raise(pcx_os_params* params) {
    if (params != nullptr) kron_signal_set(params->signal, params->event_bits);
}

}  // namespace pcx

void pcx_os_signal_start_timer(pcx_os_params* params, std::uint32_t ms) {
    // 0 means that no timer runs.
    params->deadline =
        std::max<std::uint64_t>(1, kron_sysclock_get_ticks() + ms * kKronCountsPerMs);
}

std::int32_t pcx_os_signal_wait(pcx_os_params* params, std::uint32_t ms) {
    if (params == nullptr || params->signal == nullptr) return kPcxBadArgument;
    const std::uint64_t now = kron_sysclock_get_ticks();
    std::uint64_t left = ms == 0 || ms == 0xFFFFFFFF ? kKronForever : ms * kKronCountsPerMs;
    if (params->deadline != 0) {
        // The inner `min` keeps the difference from wrapping: deadline 500 at time 700 gives 500 -
        // 500 = 0. The deadline stays, so later waits get 0 too until it is cleared or started
        // anew.
        left = std::min(left, params->deadline - std::min(now, params->deadline));
    }
    params->timed_out =
        dxi::wait(params->signal, params->event_bits, left, params->timer_bits) == 0 ? 1 : 0;
    return params->timed_out == 0 ? kPcxOk : kPcxTimeout;
}

void pcx_os_signal_clear(pcx_os_params* params) {
    if (params == nullptr || params->signal == nullptr) return;
    params->deadline = 0;
    kron_signal_clear(params->signal, params->event_bits | params->timer_bits);
}
