/*
 * Drives the clock through the PMIC's byte accesses, as firmware would, and checks counting,
 * stopping and what survives a power-off. The helpers put words together from single bytes, lowest
 * first.
 */
#include "platform/hw/rtc.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "platform/hw/clock.h"
#include "platform/hw/pmic.h"
#include "platform/hw/reset.h"
#include "platform/testing/fatal.h"

namespace {

constexpr std::uint64_t kSecond = hw::kCountsPerSecond;

std::uint32_t word(std::uint16_t address) {
    std::uint8_t bytes[4];
    pm_comm_read_byte_array(0, address, 4, bytes);
    // The top byte is widened to unsigned first, since as an int its shift by 24 could reach the
    // sign bit.
    return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t{bytes[3]} << 24;
}

void set_word(std::uint16_t address, std::uint32_t value) {
    for (int i = 0; i < 4; ++i) pm_comm_write_byte(0, address + i, value >> 8 * i);
}

// Stops the clock for the change, because the count's bytes are ignored while it runs. The last
// write starts it again and saves the setting.
void set_clock(std::uint32_t seconds) {
    pm_comm_write_byte_mask(0, hw::kPmicRtc + hw::kRtcControl, 0x80, 0);
    set_word(hw::kPmicRtc + hw::kRtcWrite, seconds);
    pm_comm_write_byte_mask(0, hw::kPmicRtc + hw::kRtcControl, 0x80, 0x80);
}

std::uint32_t rtc_count() { return word(hw::kPmicRtc + hw::kRtcRead); }

}  // namespace

TEST(Rtc, RunsWithTheClockAndStandsWhenStopped) {
    set_clock(1000);
    hw::busy_wait(60 * kSecond);
    EXPECT_EQ(rtc_count(), 1060u);
    pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcControl, 0);
    hw::busy_wait(60 * kSecond);
    EXPECT_EQ(rtc_count(), 1060u);
    pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcControl, 0x80);
    hw::busy_wait(5 * kSecond);
    EXPECT_EQ(rtc_count(), 1065u);
}

TEST(Rtc, SettingAndAlarmAreKeptInTheFlashFolder) {
    // The process number keeps test runs at the same time out of each other's folder.
    const std::string folder = testing::TempDir() + "rtc_test_" + std::to_string(::getpid());
    const auto first_start = [&] {
        hw::flash_folder(folder);
        // Above 2^31, so a count treated as signed would fail here as well. The alarm lies 600
        // seconds later, the wait that the message below names.
        set_clock(4'000'000'000);
        set_word(hw::kPmicRtc + hw::kRtcAlarm, 4'000'000'600);
        pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarmControl, 0x80);
        hw::power_off();
    };
    EXPECT_FATAL(first_start(), "power off for 600 seconds");

    hw::flash_folder(folder);
    EXPECT_EQ(rtc_count(), 4'000'000'600) << "the wait was a jump";
    EXPECT_EQ(hw::reset_reason(), hw::ResetReason::kAlarm);
    EXPECT_EQ(word(hw::kPmicRtc + hw::kRtcAlarm), 4'000'000'600);
    std::uint8_t alarm;
    pm_comm_read_byte(0, hw::kPmicRtc + hw::kRtcAlarmControl, &alarm);
    // Armed (0x80) and expired (0x01): the count equals the alarm time, which already counts as
    // due.
    EXPECT_EQ(alarm, 0x81);
    // Disarms the expired alarm, so the next power-off has none to wait for.
    pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarmClear, 0xFF);
    EXPECT_EXIT(hw::power_off(), testing::ExitedWithCode(0), "power off");
    std::filesystem::remove_all(folder);
}
