#include "core/kernel/dxi/waits.h"

#include <algorithm>

#include "core/kernel/threads.h"

namespace dxi {
namespace {

struct Waker {
    kron_signal_t* signal;
    std::uint32_t bit;
};

void wake(void* context) {
    const auto* waker = static_cast<const Waker*>(context);
    kron_signal_set(waker->signal, waker->bit);
}

}  // namespace

std::uint32_t wait(kron_signal_t* signal, std::uint32_t bits, std::uint64_t time,
                   std::uint32_t end_bit) {
    const std::uint64_t start = kron_sysclock_get_ticks();
    std::uint64_t left = time;
    Waker waker{signal, end_bit};
    dxi_set_caller_waker(wake, &waker);
    std::uint32_t seen = kron_signal_get(signal);
    while ((seen & bits) == 0 && !dxi_caller_is_ending()) {
        if (kron_signal_wait_timed(signal, bits | end_bit, 0, &seen, left) != 0) break;
        // Another task that waits here may be the one that ends.
        if ((seen & end_bit) != 0) kron_signal_clear(signal, end_bit);
        if (time != kKronForever) left = time - std::min(time, kron_sysclock_get_ticks() - start);
    }
    dxi_set_caller_waker(nullptr, nullptr);
    if (dxi_caller_is_ending()) kron_signal_clear(signal, end_bit);
    return seen & bits;
}

bool pause_ms(std::uint32_t ms) {
    kron_signal_t signal{};
    kron_signal_init(&signal);
    wait(&signal, 0, ms * kKronCountsPerMs);
    kron_signal_destroy(&signal);
    return !dxi_caller_is_ending();
}

}  // namespace dxi
