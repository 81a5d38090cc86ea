// The clock between the time services, the power-management chip and the modem that the image runs
// with.
#include "m2m/m2mb/rtc/rtc.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/systemdrivers/pm/rtc.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/modem.h"
#include "platform/modem/script/script.h"

namespace {

bool ask(int clock, std::uint32_t request, M2MB_RTC_TIME_T& time) {
    return m2mb_rtc_ioctl(clock, request, &time, 1) == 0;
}

bool ask(int clock, std::uint32_t request, M2MB_RTC_TIMEVAL_T& value) {
    return m2mb_rtc_ioctl(clock, request, &value) == 0;
}

void run(const std::function<void(int clock)>& body) {
    testing_m2mb::run({.modem = true, .starts = {m2mb_rtc_init}}, [&] {
        const int clock = m2mb_rtc_open("/dev/rtc0", 0);
        ASSERT_NE(-1, clock);
        body(clock);
        EXPECT_EQ(0, m2mb_rtc_close(clock));
        EXPECT_EQ(-1, m2mb_rtc_close(clock));
    });
}

TEST(Rtc, KeepsTimeZoneAndDaylightSaving) {
    run([](int clock) {
        M2MB_RTC_TIME_T time{59, 59, 23, 31, 12, 0, 2024, -22, 2};
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, time));
        testing_kernel::sleep_ms(1000);
        ASSERT_TRUE(ask(clock, M2MB_RTC_GET_TIME, time));
        EXPECT_EQ(2025, time.year);
        EXPECT_EQ(1, time.month);
        EXPECT_EQ(0, time.hour);
        EXPECT_EQ(-22, time.time_zone);
        EXPECT_EQ(2, time.daylight_saving);

        time.daylight_saving = 255;
        time.time_zone = 96;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, time));
        const int other = m2mb_rtc_open("/dev/rtc", 0);
        ASSERT_TRUE(ask(other, M2MB_RTC_GET_TIME, time));
        EXPECT_EQ(96, time.time_zone);
        EXPECT_EQ(2, time.daylight_saving) << "as it was";
        EXPECT_EQ(0, m2mb_rtc_close(other));

        M2MB_RTC_TIMEVAL_T value{315964799, 0};
        EXPECT_FALSE(ask(clock, M2MB_RTC_SET_TIMEVAL, value));
        value = {1'700'000'000, 0};
        EXPECT_TRUE(ask(clock, M2MB_RTC_SET_TIMEVAL, value));
        testing_kernel::sleep_ms(250);
        EXPECT_TRUE(ask(clock, M2MB_RTC_GET_TIMEVAL, value));
        EXPECT_EQ(1'700'000'000u, value.seconds);
        EXPECT_NEAR(250, value.milliseconds, 20);
    });
}

TEST(Rtc, IsSetToTheMillisecond) {
    run([](int clock) {
        const struct {
            std::uint32_t set, read;
        } kCases[] = {{734, 734}, {999, 999}, {0, 0}, {1000, 0}, {0xA5A5A5A5, 0}};
        for (const auto& [set, read] : kCases) {
            M2MB_RTC_TIMEVAL_T value{1'700'000'000, set};
            ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIMEVAL, value));
            ASSERT_TRUE(ask(clock, M2MB_RTC_GET_TIMEVAL, value));
            EXPECT_EQ(1'700'000'000u, value.seconds);
            EXPECT_EQ(read, value.milliseconds);
        }
    });
}

TEST(Rtc, RefusesWhatIsNoTime) {
    run([](int clock) {
        const struct {
            M2MB_RTC_TIME_T time;
            bool is_good;
        } kCases[] = {
            {{0, 0, 0, 29, 2, 0, 2100, 0, 0}, false}, {{0, 0, 0, 29, 2, 0, 2000, 0, 0}, true},
            {{0, 0, 0, 29, 2, 0, 2024, 0, 0}, true},  {{0, 0, 0, 29, 2, 0, 2023, 0, 0}, false},
            {{0, 0, 0, 31, 4, 0, 2024, 0, 0}, false}, {{0, 0, 0, 0, 4, 0, 2024, 0, 0}, false},
            {{0, 0, 0, 1, 13, 0, 2024, 0, 0}, false}, {{0, 0, 24, 1, 1, 0, 2024, 0, 0}, false},
            {{0, 60, 0, 1, 1, 0, 2024, 0, 0}, false}, {{60, 0, 0, 1, 1, 0, 2024, 0, 0}, false},
            {{0, 0, 0, 1, 1, 0, 2024, 97, 0}, false}, {{0, 0, 0, 1, 1, 0, 2024, -97, 0}, false},
            {{0, 0, 0, 1, 1, 0, 2024, 0, 3}, false},  {{0, 0, 0, 5, 1, 0, 1980, 0, 0}, false},
        };
        for (auto one : kCases) {
            EXPECT_EQ(one.is_good, ask(clock, M2MB_RTC_SET_TIME, one.time))
                << &one - kCases << ": " << one.time.year;
        }
        EXPECT_EQ(-1, m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIME, nullptr));
        EXPECT_EQ(-1, m2mb_rtc_ioctl(clock, 6, nullptr, 1));
        for (const char* path : {"/dev/rtc1", "/dev/rtc0x", "/dev/rt", ""}) {
            EXPECT_EQ(-1, m2mb_rtc_open(path, 0)) << path;
        }
    });
}

TEST(Rtc, TheAlarmIsDueInTheChipsTime) {
    run([](int clock) {
        M2MB_RTC_TIME_T time{0, 0, 12, 1, 6, 0, 2030, 0, 0};
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, time));
        pm_rtc_julian other_time{2020, 1, 1, 0, 0, 0, 0};
        ASSERT_EQ(kPmOk, pm_rtc_rw_cmd(kRtcWrite, &other_time));
        ASSERT_EQ(kPmOk, pm_set_rtc_display_mode(kRtcAmPm)) << "as a module may want it";

        const auto has_expired = [] {
            std::uint8_t expired = 0;
            EXPECT_EQ(kPmOk, pm_rtc_get_alarm_status(&expired));
            return expired != 0;
        };
        EXPECT_FALSE(ask(clock, M2MB_RTC_SET_ALARM, time)) << "not later than now";
        time.minute = 1;
        EXPECT_EQ(-1, m2mb_rtc_ioctl(clock, M2MB_RTC_SET_ALARM, &time, 0));
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        testing_kernel::sleep_ms(58'000);
        EXPECT_FALSE(has_expired());
        testing_kernel::sleep_ms(3'000);
        EXPECT_TRUE(has_expired());

        time.minute = 3;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        EXPECT_EQ(-1, m2mb_rtc_ioctl(clock, M2MB_RTC_CLEAR_ALARM, nullptr, 0));
        EXPECT_EQ(0, m2mb_rtc_ioctl(clock, M2MB_RTC_CLEAR_ALARM, nullptr, 1));
        testing_kernel::sleep_ms(200'000);
        EXPECT_FALSE(has_expired());
    });
}

bool rings_after(std::uint32_t ms) {
    std::uint8_t before = 0, after = 0;
    testing_kernel::sleep_ms(ms - 2'000);
    pm_rtc_get_alarm_status(&before);
    testing_kernel::sleep_ms(4'000);
    pm_rtc_get_alarm_status(&after);
    return before == 0 && after != 0;
}

TEST(Rtc, TheAlarmFollowsTheTimeOfDay) {
    run([](int clock) {
        M2MB_RTC_TIME_T noon{0, 0, 12, 1, 6, 0, 2030, 0, 0};
        M2MB_RTC_TIME_T time = noon;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, time));
        time.minute = 30;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        M2MB_RTC_TIME_T past = noon;
        past.hour = 11;
        EXPECT_FALSE(ask(clock, M2MB_RTC_SET_ALARM, past)) << "and the other one stays";

        M2MB_RTC_TIME_T corrected = noon;
        corrected.minute = 20;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, corrected));
        EXPECT_TRUE(rings_after(600'000));

        time.hour = 13;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        corrected.hour = 14;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, corrected)) << "past the alarm";
        EXPECT_TRUE(rings_after(3'598'000)) << "now it would wake nobody";

        // In 20 minutes; then the clock, which nobody had set yet, is put right.
        time.hour = 15;
        time.minute = 40;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        corrected.year = 2031;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, corrected));
        corrected.year = 2030;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, corrected));
        EXPECT_TRUE(rings_after(1'200'000));

        // Not what somebody else has set in the chip.
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        pm_rtc_julian other;
        pm_rtc_rw_cmd(kRtcRead, &other);
        pm_rtc_app_rtc_secs_to_julian(pm_rtc_app_rtc_julian_to_secs(&other) + 1'000, &other);
        pm_rtc_alarm_rw_cmd(kRtcWrite, 1, &other);
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, corrected));
        EXPECT_TRUE(rings_after(1'000'000));
    });
}

TEST(Rtc, TheAlarmFollowsCorrectionsOfLessThanASecond) {
    run([](int clock) {
        M2MB_RTC_TIME_T time{0, 0, 12, 1, 6, 0, 2030, 0, 0};
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIME, time));
        time.minute = 30;
        ASSERT_TRUE(ask(clock, M2MB_RTC_SET_ALARM, time));
        for (int i = 0; i < 100; ++i) {
            M2MB_RTC_TIMEVAL_T now{};
            ASSERT_TRUE(ask(clock, M2MB_RTC_GET_TIMEVAL, now));
            now.milliseconds += 600;
            now.seconds += now.milliseconds / 1000;
            now.milliseconds %= 1000;
            ASSERT_TRUE(ask(clock, M2MB_RTC_SET_TIMEVAL, now));
        }
        EXPECT_TRUE(rings_after(1'740'000));
    });
}

// Each answer of the modem takes 1.9 seconds.
TEST(Rtc, TellsTheSecondsWhileOthersWaitForTheModem) {
    run([](int clock) {
        static int shared;
        shared = clock;
        testing_m2mb::script("late m2m 7 1900\nlate m2m 9 1900");
        for (const char* name : {"one", "other"}) {
            testing_kernel::spawn(name, 200, [] {
                M2MB_RTC_TIME_T time;
                ask(shared, M2MB_RTC_GET_TIME, time);
            });
        }
        testing_kernel::sleep_ms(100);
        const std::uint64_t start = kron_sysclock_get_ticks();
        M2MB_RTC_TIMEVAL_T value;
        EXPECT_TRUE(ask(clock, M2MB_RTC_GET_TIMEVAL, value));
        const int second = m2mb_rtc_open("/dev/rtc0", 0);
        EXPECT_TRUE(ask(second, M2MB_RTC_GET_TIMEVAL, value));
        EXPECT_EQ(0, m2mb_rtc_close(second));
        EXPECT_LT(kron_sysclock_get_ticks() - start, 19'200u * 100);
    });
}

TEST(Rtc, SurvivesAModemThatAnswersLateOrNever) {
    run([](int clock) {
        std::string fault;
        M2MB_RTC_TIME_T time;
        for (const char* step : {"late m2m 7 5000", "lose m2m 7"}) {
            ASSERT_TRUE(modem::run_script(step, &fault)) << fault;
            EXPECT_FALSE(ask(clock, M2MB_RTC_GET_TIME, time)) << step;
            EXPECT_TRUE(ask(clock, M2MB_RTC_GET_TIME, time)) << step;
            testing_kernel::sleep_ms(5000);
            EXPECT_TRUE(ask(clock, M2MB_RTC_GET_TIME, time)) << step;
        }
        // It is closed right after this one.
        ASSERT_TRUE(modem::run_script("lose m2m 7", &fault)) << fault;
        EXPECT_FALSE(ask(clock, M2MB_RTC_GET_TIME, time));
    });
}

}  // namespace
