#include "dataservices/netservice/socket/sleepers.h"

#include <algorithm>
#include <array>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/time_counts.h"

namespace sock {
namespace {

constexpr std::uint64_t kCountsPerTick = 1000;

// The newest first. A module's stop waits for its requests, so only the last few matter.
std::array<std::uint32_t, 8> g_ended;

}  // namespace

bool Sleepers::sleep(net_sig* signal, int lock, std::int32_t timeout) {
    if (caller_has_ended()) return false;
    const std::uint32_t bit = ~bits_ & (bits_ + 1);
    if (bit == 0) {
        const net::Unlocked unlocked(lock);
        net_sleep_ms(kPollMs);
        return !caller_has_ended();
    }

    bits_ |= bit;
    kron_signal_clear(signal, bit);
    {
        const net::Unlocked unlocked(lock);
        const std::uint64_t counts = timeout == net::kForever
                                         ? kKronForever
                                         : std::max(timeout, kPollTicks) * kCountsPerTick;
        std::uint32_t seen;
        kron_signal_wait_timed(signal, bit, kSignalClear, &seen, counts);
    }
    bits_ &= ~bit;
    return !caller_has_ended();
}

void Sleepers::wake(net_sig* signal) const {
    if (any()) net_sig_set(signal, bits_);
}

std::int32_t Deadline::left() const {
    if (end_ == kNever) return net::kForever;
    const std::uint64_t now = net::long_ticks();
    return end_ > now ? std::min<std::uint64_t>(end_ - now, INT32_MAX) : 1;
}

void note_module_end(std::uint32_t module) {
    if (std::ranges::count(g_ended, module) != 0) return;
    std::shift_right(g_ended.begin(), g_ended.end(), 1);
    g_ended.front() = module;
}

bool caller_has_ended() {
    const std::uint32_t module = dxi_calling_module();
    return module != 0 && std::ranges::count(g_ended, module) != 0;
}

}  // namespace sock
