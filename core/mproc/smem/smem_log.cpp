/*
 * A ring of the 128 newest events, in RAM that outlives a reset. The running count gives both the
 * next place and the number of valid entries.
 */
#include "core/mproc/smem/smem_log.h"

#include <algorithm>

#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kEvents = 128;

struct Log {
    std::uint32_t count;  // since power-on
    smem_log_event events[kEvents];
};
HW_KEPT Log kept;

}  // namespace

void smem_log_event6_ex(std::uint32_t, std::uint32_t event, std::uint32_t word1,
                        std::uint32_t word2, std::uint32_t word3, std::uint32_t word4,
                        std::uint32_t word5, std::uint32_t word6) {
    // Keeps an interrupt from logging between taking a place and filling it.
    kernel::InterruptLock masked;
    kept.events[kept.count++ % kEvents] = {
        hw::clock_now(), event, {word1, word2, word3, word4, word5, word6}, 0};
}

const smem_log_event* smem_log_get(std::uint32_t index) {
    if (index >= std::min(kept.count, kEvents)) return nullptr;
    // With a count of 200, index 0 is place 199 % 128 = 71 and index 127 is place 72.
    return &kept.events[(kept.count - 1 - index) % kEvents];
}

void smem_log_init() {
    const auto reason = static_cast<std::uint32_t>(hw::reset_reason());
    smem_log_event6_ex(0, kSmemLogStart, reason, 0, 0, 0, 0, 0);
}
