// Where the caller stands: thread or interrupt, masked or not, and what time it is.
#include "core/kernel/threads.h"
#include "platform/hw/clock.h"

namespace {

constexpr std::uint32_t kNotStarted = 0xF0F0F0F0;
constexpr std::uint32_t kStarting = 0xF0F0F0F1;

}  // namespace

bool kron_in_interrupt() {
    const std::uint32_t state = kernel::system_state();
    return state != 0 && state != kNotStarted && state != kStarting;
}

bool kron_interrupts_masked() {
    const std::uint32_t state = kernel::system_state();
    return state != kNotStarted && state != kStarting &&
           kernel::interrupts_posture() == kernel::Posture::kMasked;
}

std::uint64_t kron_sysclock_get_ticks() { return hw::clock_now(); }
