// Signals: 32 event bits that a thread waits for.
#pragma once

#include <cstdint>

#include "platform/kernel/kernel.h"

struct kron_signal_t {
    kernel::EventFlags flags;
    std::uint32_t reserved[7];
};
static_assert(sizeof(kron_signal_t) == 64);

// Options of a wait. Bit 0 is passed by many callers for "any" and has no meaning.
inline constexpr std::uint32_t kSignalAll = 2;
inline constexpr std::uint32_t kSignalClear = 4;  // clears the satisfying bits on return

// The kernel's status. Set and clear may be called from interrupts.
std::uint32_t kron_signal_init(kron_signal_t* signal);
std::uint32_t kron_signal_destroy(kron_signal_t* signal);  // null is ignored
std::uint32_t kron_signal_set(kron_signal_t* signal, std::uint32_t mask);
std::uint32_t kron_signal_clear(kron_signal_t* signal, std::uint32_t mask);
std::uint32_t kron_signal_get(kron_signal_t* signal);  // the current bits

// Waits for ever; the signal's bits at the moment that satisfied the wait, 0 on a kernel failure.
std::uint32_t kron_signal_wait(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags);

// Time-outs in counts of 19.2 MHz, `kKronForever` for none: 0, -4, -5 not in time, -7.
int kron_signal_wait_timed(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                           std::uint32_t* bits, std::uint64_t timeout);
int kron_signal_wait_timed_exact(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                                 std::uint32_t* bits, std::uint64_t timeout);
int kron_signal_wait_timed_ext(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                               std::uint32_t* bits, std::uint64_t timeout, bool exact);
