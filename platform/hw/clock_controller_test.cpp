/*
 * Sets clock registers as firmware would and checks the outcome through status bits and the
 * measuring circuit. The first test configures a source, a root and a branch while the source is
 * still off, then starts it and changes its multiplier. The second has a branch that follows a
 * vote in another register.
 */
#include "platform/hw/clock_controller.h"

#include <gtest/gtest.h>

#include "platform/hw/clock.h"
#include "platform/hw/registers.h"

namespace {

using namespace hw;

// In periods of the reference.
std::uint32_t measure(std::uint32_t input) {
    // The wait is as long as the count asked for, 19'200 periods, so ready bit 25 is clear before
    // it and set after; the result is in the 25 bits below.
    write32(kMeasureInput, input);
    write32(kMeasureControl, 1 << 20 | 19'200);
    EXPECT_EQ(read32(kMeasureStatus), 0u);
    busy_wait(19'200);
    EXPECT_NE(read32(kMeasureStatus) & 1 << 25, 0u);
    return read32(kMeasureStatus) & 0x1FFFFFF;
}

TEST(ClockController, DividesASourceThatRuns) {
    write32(clock_source(5) + kSourceL, 50);
    write32(clock_source(5) + kSourceDividers, 1 << 16 | 2 << 8);
    write32(clock_root(4) + kRootConfiguration, 1 << 13 | 5 << 8 | 4);  // by 2.5
    write32(clock_root(4) + kRootM, 3);
    write32(clock_root(4) + kRootN, 8);
    // Bit 31 of the root stays set until a branch asks for it. The branch itself still reads as
    // off and measures 0, as its source does not run yet.
    EXPECT_NE(read32(clock_root(4)) & 1u << 31, 0u);
    write32(clock_branch(4, 2), kBranchEnable);
    EXPECT_EQ(read32(clock_root(4)) & 1u << 31, 0u);
    EXPECT_NE(read32(clock_branch(4, 2)) & kBranchOff, 0u);
    EXPECT_EQ(measure(measure_input(4, 2)), 0u);

    write32(clock_source(5), 1);
    EXPECT_EQ(read32(clock_source(5)), 1u | 1u << 31);
    EXPECT_EQ(read32(clock_branch(4, 2)), kBranchEnable);
    // 19.2 MHz times 50 is 960 MHz; halved by the source's dividers, divided by 2.5 and multiplied
    // by 3/8 that leaves 72 MHz.
    EXPECT_EQ(measure(measure_input(4, 2)), 72'000u);  // counts in a millisecond: 72 MHz

    write32(clock_source(5) + kSourceL, 100);  // not before it is told
    EXPECT_EQ(measure(measure_input(4, 2)), 72'000u);
    write32(clock_source(5) + kSourceUpdate, 1);
    EXPECT_EQ(measure(measure_input(4, 2)), 144'000u);
}

TEST(ClockController, SharedClocksFollowTheirVote) {
    constexpr std::uint32_t kRandomGenerator = 0x1813004;
    write32(kRandomGenerator, kBranchEnable);
    EXPECT_NE(read32(kRandomGenerator) & kBranchOff, 0u);
    // The branch's own enable bit was not enough; bit 8 here turns it on, until the fault
    // overrides the vote.
    write32(0x1845004, 1 << 8);
    EXPECT_EQ(read32(kRandomGenerator) & kBranchOff, 0u);
    clock_fault(kRandomGenerator, ClockFault::kStaysOff);
    EXPECT_NE(read32(kRandomGenerator) & kBranchOff, 0u);
}

}  // namespace
