#include "core/kernel/dxi/waits.h"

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
    Waker waker{signal, end_bit};
    dxi_set_caller_waker(wake, &waker);
    std::uint32_t seen = 0;
    if (dxi_caller_is_ending()) {
        seen = kron_signal_get(signal);
    } else {
        kron_signal_wait_timed(signal, bits | end_bit, 0, &seen, time);
    }
    dxi_set_caller_waker(nullptr, nullptr);
    if ((seen & end_bit) != 0) kron_signal_clear(signal, end_bit);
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
