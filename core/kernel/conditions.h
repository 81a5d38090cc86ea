// Condition variables over a Kron mutex.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "platform/kernel/kernel.h"

struct kron_cond_t {
    kernel::Semaphore semaphore;
    std::uint32_t initialised;
};

int kron_cond_init(kron_cond_t* condition);  // zeroed memory; -4 when already initialised
int kron_cond_destroy(kron_cond_t* condition);
int kron_cond_signal(kron_cond_t* condition);     // nobody waits: 0, and nothing is kept
int kron_cond_broadcast(kron_cond_t* condition);  // nobody waits: -4

// Time-outs in counts of 19.2 MHz. A failed wait, a time-out (-7) included, leaves the mutex
// unlocked.
int kron_cond_wait(kron_cond_t* condition, kron_mutex_t* mutex);
int kron_cond_wait_timed(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout);
int kron_cond_wait_timed_exact(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout);
int kron_cond_wait_timed_ext(kron_cond_t* condition, kron_mutex_t* mutex, std::uint32_t timeout,
                             bool exact);
