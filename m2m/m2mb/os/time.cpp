// Ticks, and the interrupt mask.
#include "m2m/m2mb/os/os.h"
#include "platform/kernel/kernel.h"

float m2mb_os_getSysTickDuration_ms() { return 10.185f; }

std::uint32_t m2mb_os_ms2ticks(std::uint32_t ms) {
    if (ms == 0) return 0;
    // The fraction is cut off and one is added: 1000 ms is 98.18 ticks, cut to 98, and gives 99.
    const auto ticks = static_cast<float>(ms * 0.09818360333824251);
    return static_cast<std::uint32_t>(ticks) + 1;
}

std::uint32_t m2mb_os_getSysTicks() { return kernel::tick_get(); }

void m2mb_os_setSysTicks(std::uint32_t ticks) { kernel::tick_set(ticks); }

// Zero masks the interrupts, anything else opens them. The former state comes back in the same
// form, so handing it in again restores it.
std::uint32_t m2mb_os_enterCritical(std::uint32_t state) {
    const kernel::Posture posture = state == 0 ? kernel::Posture::kMasked : kernel::Posture::kOpen;
    return kernel::interrupts(posture) == kernel::Posture::kOpen ? 1 : 0;
}
