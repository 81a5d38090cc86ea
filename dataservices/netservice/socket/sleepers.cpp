/*
 * Gives each sleeping task a free bit of the signal, wakes it by time-out, by `wake` or when its
 * module ends, and turns an end time into such a time-out.
 */
#include "dataservices/netservice/socket/sleepers.h"

#include <algorithm>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/time_counts.h"

namespace sock {
namespace {

struct Sleeper {
    net_sig* signal;
    std::uint32_t bit;
};

void wake_one(void* context) {
    const auto* sleeper = static_cast<const Sleeper*>(context);
    net_sig_set(sleeper->signal, sleeper->bit);
}

}  // namespace

bool Sleepers::sleep(net_sig* signal, int lock, std::int32_t timeout) {
    if (dxi_caller_is_ending()) return false;
    // The lowest clear bit: 0b1011 gives 0b0100. With all 32 taken this is 0, and the task polls
    // instead.
    const std::uint32_t bit = ~bits_ & (bits_ + 1);
    if (bit == 0) {
        const net::Unlocked unlocked(lock);
        net_sleep_ms(kPollMs);
        return !dxi_caller_is_ending();
    }

    bits_ |= bit;
    // Before the lock is given up, or this would wipe out a fresh wake-up.
    kron_signal_clear(signal, bit);
    Sleeper sleeper{signal, bit};
    dxi_set_caller_waker(wake_one, &sleeper);
    // Asked again, as the end may have come before the waker was set.
    if (!dxi_caller_is_ending()) {
        const net::Unlocked unlocked(lock);
        const std::uint64_t counts = timeout == net::kForever
                                         ? kKronForever
                                         : std::max(timeout, kPollTicks) * net::kCountsPerStackTick;
        std::uint32_t seen;
        kron_signal_wait_timed(signal, bit, kSignalClear, &seen, counts);
    }
    // The waker points to `sleeper` in this frame, so it must go before the return.
    dxi_set_caller_waker(nullptr, nullptr);
    bits_ &= ~bit;
    return !dxi_caller_is_ending();
}

void Sleepers::wake(net_sig* signal) const {
    if (any()) net_sig_set(signal, bits_);
}

std::int32_t Deadline::left() const {
    if (end_ == kNever) return net::kForever;
    const std::uint64_t now = net::long_ticks();
    if (end_ <= now) return 1;
    // The kernel counts from the beginning of its present tick: a wait must not end a tick early.
    const std::uint64_t kernels = (end_ + kPollTicks - 1) / kPollTicks - now / kPollTicks;
    return std::min<std::uint64_t>(kernels * kPollTicks, INT32_MAX);
}

}  // namespace sock
