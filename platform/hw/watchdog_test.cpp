/*
 * Drives the watchdog through its registers and checks when it barks, bites or stays quiet.
 * `start_watchdog` leaves 15.6 ms between bark and bite, and the waits are chosen to fall on
 * either side of these two limits.
 */
#include "platform/hw/watchdog.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"
#include "platform/hw/reset.h"
#include "platform/testing/fatal.h"

namespace {

constexpr std::uint64_t kMs = hw::kCountsPerSecond / 1000;
constexpr std::uint32_t kPet = 0x0B017004, kEnable = 0x0B017008, kStatus = 0x0B01700C,
                        kBarkTime = 0x0B017010, kBiteTime = 0x0B017014;

void start_watchdog() {
    hw::write32(kBarkTime, 0x3000);  // 375 ms
    hw::write32(kBiteTime, 0x3200);  // 390.6 ms
    // Comes last, so that counting starts with both times in place.
    hw::write32(kEnable, 1);
}

int barks;

}  // namespace

TEST(Watchdog, BarksThenBites) {
    hw::interrupt_register(
        19, [](void*) { ++barks; }, nullptr, hw::Trigger::kRisingEdge);
    start_watchdog();
    for (int i = 0; i < 10; ++i) {
        // Ten waits make 3.7 seconds, yet each stays below 375 ms, and the pet after it starts the
        // count anew.
        hw::busy_wait(370 * kMs);
        hw::write32(kPet, 1);
    }
    EXPECT_EQ(barks, 0);
    // Falls between the two limits, so it barks without a bite.
    hw::busy_wait(380 * kMs);
    EXPECT_EQ(barks, 1);
    EXPECT_EQ(hw::read32(kStatus), 2u);
    hw::write32(kPet, 1);
    EXPECT_EQ(hw::read32(kStatus), 0u);
    EXPECT_FATAL(hw::busy_wait(391 * kMs), "reset: watchdog");
    hw::write32(kEnable, 0);
    hw::busy_wait(1000 * kMs);
    EXPECT_EQ(barks, 1);
}

TEST(Watchdog, ABiteTimeOfOneResetsAtOnce) {
    hw::write32(kEnable, 1);
    EXPECT_FATAL(hw::write32(kBiteTime, 1), "reset: watchdog");
}

TEST(Watchdog, AThreadWithoutKernelCallsIsHung) {
    const auto hang = [] {
        hw::clock_mode(hw::ClockMode::kHost);
        hw::watchdog_hung_after(200 * kMs);
        start_watchdog();
        // Volatile, so that the compiler keeps the empty loop.
        for (volatile bool hung = true; hung;) {
        }
    };
    EXPECT_FATAL(hang(), "reset: watchdog");

    // Leaving with 7 from the handler proves that the bark reaches a hung thread before the reset
    // does.
    hw::interrupt_register(
        19, [](void*) { ::_exit(7); }, nullptr, hw::Trigger::kRisingEdge);
    EXPECT_EXIT(hang(), testing::ExitedWithCode(7), "");
}
