// The random generator's bus clock, which is needed before the driver has started too.
#include "core/systemdrivers/clock/prng.h"
#include "core/services/timetick/busywait.h"
#include "platform/hw/clock_controller.h"
#include "platform/hw/registers.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr char kName[] = "gcc_prng_ahb_clk";
constexpr std::uint32_t kControl = hw::kClockVotes;
constexpr std::uint32_t kEnable = 1 << 8;
constexpr std::uint32_t kWritable = 0x1BF7FF;  // bits of the control word
constexpr std::uint32_t kStatus = hw::clock_branch(hw::kBusBlock, 0);

std::uint32_t early;  // references from before the driver's start

ClockNode* clock() { return clock_driver_context.clocks != nullptr ? clock_find(kName) : nullptr; }

}  // namespace

int clock_prng_enable() {
    if (ClockNode* known = clock()) {
        ClockLock lock;
        return clock_enable(*known) == kClockOk ? 0 : -1;
    }
    kernel::InterruptLock masked;
    if (early++ != 0) return 0;
    hw::write32(kControl, (hw::read32(kControl) & kWritable) | kEnable);
    for (std::uint32_t polls = 0; polls < kHalPolls; ++polls) {
        if ((hw::read32(kStatus) & hw::kBranchOff) == 0) return 0;
        busywait(1);
    }
    clock_prng_disable();
    return -1;
}

int clock_prng_disable() {
    if (ClockNode* known = clock()) {
        ClockLock lock;
        clock_disable(*known);
        return 0;
    }
    kernel::InterruptLock masked;
    if (early == 0 || --early != 0) return 0;
    hw::write32(kControl, hw::read32(kControl) & kWritable & ~kEnable);
    return 0;
}

void clock_prng_hand_over() {
    ClockLock lock;
    ClockNode* known = clock();
    for (; known != nullptr && early != 0; --early) clock_enable(*known);
}
