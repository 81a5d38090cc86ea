#include "core/services/timetick/timetick.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/services/msg/testing.h"
#include "core/services/timetick/busywait.h"
#include "core/services/timetick/sysclock.h"
#include "core/services/timetick/system_timer.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/clock.h"

namespace {

constexpr std::uint64_t kYear = 31'536'000ull * hw::kCountsPerSecond;

TEST(Timetick, SleepClockConversions) {
    EXPECT_EQ(timetick_sclk_to_ms32(16), 0u);
    EXPECT_EQ(timetick_sclk_to_ms32(17), 1u);
    EXPECT_EQ(timetick_ms_to_sclk(1000), 32'764u);
    EXPECT_EQ(timetick_us_to_sclk(1'000'000), 32'764u);
    EXPECT_EQ(timetick_sclk_to_us(32'764), 999'984u);

    struct Case {
        std::uint32_t unit;
        std::uint32_t value;
        std::uint32_t sclk;
        std::uint32_t back;
    };
    constexpr Case kCases[] = {
        {0, 77, 77, 77},      {1, 12'345, 404, 12'300}, {2, 500, 16'382, 500},
        {3, 10, 327'645, 9},  // 586 counts are a little more than a tick
        {4, 3, 5'897'610, 2}, {5, 1, 117'952'218, 0},   {6, 77, 77, 77},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.unit);
        EXPECT_EQ(timetick_cvt_to_sclk(c.value, c.unit), c.sclk);
        EXPECT_EQ(timetick_cvt_from_sclk(c.sclk, c.unit), c.back);
        EXPECT_EQ(timetick_diff_cvt(0xFFFFFF00, 0xFFFFFF00 + c.sclk, c.unit), c.back);
    }

    EXPECT_EQ(timetick_cvt_from_usec(90'000'000, 4), 1u);
    EXPECT_EQ(timetick_cvt_from_usec(1'000'000, 0), 32'764u);
    EXPECT_EQ(timetick_cvt_from_usec(90, 6), 0u);
    EXPECT_EQ(timetick_cvt_to_usec(2, 5), 7'200'000'000u);
    EXPECT_EQ(timetick_cvt_to_usec(32'764, 0), 999'984u);
    EXPECT_EQ(timetick_cvt_to_usec(90, 6), 90u);
}

TEST(Sysclock, ConvertsBothWays) {
    struct Case {
        std::uint32_t unit;
        std::uint64_t value;
        std::uint64_t ticks;
    };
    constexpr Case kCases[] = {
        {0, 5, 5},
        {1, 31'536'000'000'000, kYear},  // more than 64 bits on the way
        {2, 10, 192'000},
        {3, 31'536'000, kYear},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.unit);
        EXPECT_EQ(kron_sysclock_units_to_ticks(c.value, c.unit), c.ticks);
        EXPECT_EQ(kron_sysclock_ticks_to_units(c.ticks, c.unit), c.value);
    }
    EXPECT_EQ(kron_sysclock_ticks_to_units(9'600, 2), 1u);
    EXPECT_EQ(kron_sysclock_ticks_to_units(9'599, 2), 0u);
    EXPECT_EQ(kron_sysclock_units_to_ticks(1, 4), kSysclockBadUnit);
    EXPECT_EQ(kron_sysclock_ticks_to_units(1, 4), kSysclockBadUnit);
    EXPECT_EQ(kron_sysclock_units_to_ticks(~std::uint64_t{0}, 3), ~std::uint64_t{0});
}

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_dal::start(
            {{"SystemTimer", &system_timer_driver}, {nullptr, &register_mapping_driver}});
        body();
    });
}

TEST(SystemTimer, CountsConvertsAndCompares) {
    run([] {
        DalDeviceHandle* timer;
        ASSERT_EQ(DalSys_DeviceAttachByNameEx(0, "SystemTimer", 0x10000, &timer), kDalOk);
        std::uint32_t word;
        std::uint64_t value;
        dal_call(timer, &SystemTimerInterface::get_frequency, &word);
        EXPECT_EQ(word, 19'200'000u);
        dal_call(timer, &SystemTimerInterface::get_interrupt, &word);
        EXPECT_EQ(word, 38u);

        // Beyond the low word.
        hw::busy_wait(0x1'0000'0000 - hw::clock_now() + 19'200'000);
        dal_call(timer, &SystemTimerInterface::get_count, &value);
        EXPECT_EQ(value, 0x1'0000'0000u + 19'200'000);
        dal_call(timer, &SystemTimerInterface::get_count_low, &word);
        EXPECT_EQ(word, 19'200'000u);
        dal_call(timer, &SystemTimerInterface::elapsed, 0xFFFFFFFF, 2, &word);
        EXPECT_EQ(word, 1000u);
        dal_call(timer, &SystemTimerInterface::get_ms, &value);
        EXPECT_EQ(value, 224'696u);

        const std::uint64_t match = 0x2'0000'0005;
        dal_call(timer, &SystemTimerInterface::set_next_interrupt, match, 0, &value);
        EXPECT_EQ(value, match);
        dal_call(timer, &SystemTimerInterface::get_compare, &value);
        EXPECT_EQ(value, match);

        dal_call(timer, &SystemTimerInterface::Timetick_CvtFromTimetick32, 19'200 * 3 + 9'600, 1,
                 &word);
        EXPECT_EQ(word, 3'500u);
        dal_call(timer, &SystemTimerInterface::Timetick_CvtToUsec, 2, 4, &value);
        EXPECT_EQ(value, 120'000'000u);
        dal_call(timer, &SystemTimerInterface::Timetick_CvtFromUsec, 10, 0, &value);
        EXPECT_EQ(value, 192u);

        std::string log;
        testing_msg::capture(&log);
        dal_call(timer, &SystemTimerInterface::Timetick_CvtToTimetick64, 55, 6, &value);
        testing_msg::capture(nullptr);
        EXPECT_EQ(value, 55u);
        EXPECT_EQ(log, "Timetick_CvtToTimetick64: Invalid timetick conversion 6\n");
    });
}

TEST(Busywait, SpinsForTheTimeGiven) {
    run([] {
        const std::uint64_t start = hw::clock_now();
        busywait(1'000'000);
        EXPECT_EQ(hw::clock_now(), start) << "not before its start-up row";
        ASSERT_EQ(busywait_init(), kDalOk);
        busywait(1);
        EXPECT_EQ(hw::clock_now() - start, 19u);
        busywait(223'696'213);
        EXPECT_EQ(hw::clock_now() - start, 19u + 4'294'967'289);
    });
}

TEST(Timetick, ReadsTheSleepClock) {
    run([] {
        timetick_client_init();
        timetick_client_init();
        hw::busy_wait(586 * 1000 - hw::clock_now());
        EXPECT_EQ(timetick_get(), 1000u);
        EXPECT_EQ(timetick_get_ms(), 31u);
        EXPECT_EQ(timetick_elapsed(0, 2), 31u);
    });
}

}  // namespace
