// What the chip's simple devices do, seen through their registers.
#include <gtest/gtest.h>

#include <string>

#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"
#include "platform/log/log.h"

namespace {

std::string lines;

// The search goes on one character after each find, so overlapping matches count too: "aa" is in
// "aaa" twice.
std::size_t count(const std::string& text, const std::string& part) {
    std::size_t found = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
    return found;
}

}  // namespace

TEST(Registers, UnclaimedAddressesArePlainMemoryAndSayItOnce) {
    log_capture(&lines);
    hw::write32(0x0A000010, 0x11223344);
    // Bytes lie in little-endian order: offset 1 holds 0x33, which becomes 0xAA, and offset 3
    // holds the top byte 0x11.
    hw::write8(0x0A000011, 0xAA);
    EXPECT_EQ(hw::read32(0x0A000010), 0x1122AA44u);
    EXPECT_EQ(hw::read8(0x0A000013), 0x11);
    EXPECT_EQ(count(lines, "0x0A000010"), 1u);
    log_capture(nullptr);
}

TEST(Registers, ARangeInTheProcessesMemoryEndsTheStart) {
    struct : hw::Device {
        std::uint32_t read(std::uint32_t) override { return 0; }
        void write(std::uint32_t, std::uint32_t) override {}
    } device;
    // Static, so that its address belongs to the process's image. The claim runs in a child
    // process, as it is expected to exit.
    static std::uint32_t used;
    const auto address = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(&used));
    EXPECT_EXIT(hw::claim(address, 4, device), testing::ExitedWithCode(1), "overlap");
}

TEST(Mutexes, BelongToTheFirstUntilHeFreesThem) {
    constexpr std::uint32_t kNinth = hw::kControlBlock + 0x5000 + 0x1000 * 9;
    hw::write32(kNinth, 1);
    // A second owner's write is ignored while the first holds the lock; only after the 0 does the
    // same write succeed.
    hw::write32(kNinth, 2);
    EXPECT_EQ(hw::read32(kNinth), 1u);
    hw::write32(kNinth, 0);
    hw::write32(kNinth, 2);
    EXPECT_EQ(hw::read32(kNinth), 2u);
    EXPECT_EQ(hw::read32(hw::kIdentity) >> 16, 0x2013u);
}

TEST(Timer, RaisesItsLineWhileEnabledAndReached) {
    constexpr std::uint32_t kFrame = hw::kTimerBase + hw::kTimerOffset;
    constexpr std::uint32_t kControl = kFrame + hw::kTimerCompare + 44;
    EXPECT_EQ(hw::read32(kFrame + hw::kTimerFrequency), 19'200'000u);

    hw::busy_wait(1000);
    hw::write32(kFrame + hw::kTimerCompare + 36, 0);
    // The compare value is 64 bits wide, in two registers: 5000 here, and 0 in the upper half
    // above.
    hw::write32(kFrame + hw::kTimerCompare + 32, 5000);
    hw::write32(kControl, 1);
    // The handler must convert to a plain function pointer and so can capture nothing; it leaves
    // the time in a static.
    static std::uint64_t taken_at;
    ASSERT_TRUE(hw::interrupt_register(
        38,
        [](void*) {
            taken_at = hw::clock_now();
            // Switching the timer off lowers its level line. Left up, the line would be taken
            // again and still be pending at the end.
            hw::write32(kControl, 0);
        },
        nullptr, hw::Trigger::kHighLevel));
    // 1000 and 3999 make 4999, one count short of the compare value. The next wait runs far past
    // it, yet the handler sees exactly 5000: it is called within the wait.
    hw::busy_wait(3999);
    EXPECT_EQ(taken_at, 0u);
    hw::busy_wait(10'000);
    EXPECT_EQ(taken_at, 5000u);
    EXPECT_FALSE(hw::interrupt_pending(38));
}
