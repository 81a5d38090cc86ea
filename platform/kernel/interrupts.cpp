/*
 * Switches the interrupt mask and keeps the adjustable tick count as an offset to the ticks since
 * power-on, so deadlines are not affected when it is set.
 */
#include <utility>

#include "platform/kernel/threads.h"

namespace kernel {
namespace {

Ticks offset;

}  // namespace

Posture interrupts(Posture posture) {
    const bool before = std::exchange(hw::processor.masked, posture == Posture::kMasked);
    if (before) settle();
    return before ? Posture::kMasked : Posture::kOpen;
}

Posture interrupts_posture() { return hw::processor.masked ? Posture::kMasked : Posture::kOpen; }

Ticks tick_get() {
    const KernelCall call;
    return static_cast<Ticks>(tick_now()) + offset;
}

// Unsigned wrap-around makes this work backwards too: set to 5 at tick 100, it reads 8 at tick
// 103.
void tick_set(Ticks tick) { offset = tick - static_cast<Ticks>(tick_now()); }

}  // namespace kernel
