/*
 * Checks the calendar calls and the register layer beneath them, often by writing through one and
 * reading through the other. Records pass only once a display mode is set, which start does after
 * pm_init; busy_wait then lets the clock run on. The last test replaces the clock with a
 * peripheral whose count changes on demand.
 */
#include "core/systemdrivers/pm/rtc.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "core/systemdrivers/pm/rtc_hal.h"
#include "platform/hw/clock.h"
#include "platform/hw/pmic.h"
#include "platform/log/log.h"

namespace {

pm_rtc_julian read() {
    pm_rtc_julian record{};
    EXPECT_EQ(pm_rtc_rw_cmd(kRtcRead, &record), kPmOk);
    return record;
}

void start(pm_rtc_display mode) {
    pm_init();
    ASSERT_EQ(pm_set_rtc_display_mode(mode), kPmOk);
}

}  // namespace

// Compares raw bytes, so the day of week counts too and has to be 0 in what a read is compared
// with. It stands outside the unnamed namespace because gtest finds it through the record's own.
bool operator==(const pm_rtc_julian& a, const pm_rtc_julian& b) {
    return std::memcmp(&a, &b, sizeof a) == 0;
}

TEST(PmRtc, WritesAndReadsRecords) {
    start(kRtc24Hours);
    // The last field, day 3, is ignored by the write and comes back as 0. One second later the
    // leap day is over.
    pm_rtc_julian record = {2024, 2, 29, 23, 59, 59, 3};
    ASSERT_EQ(pm_rtc_rw_cmd(kRtcWrite, &record), kPmOk);
    hw::busy_wait(hw::kCountsPerSecond);
    EXPECT_EQ(read(), (pm_rtc_julian{2024, 3, 1, 0, 0, 0, 0}));

    std::uint32_t secs;
    ASSERT_EQ(pm_dev_hal_rtc_get_time(0, &secs), kPmOk);
    // 16126 days of 86400 seconds after 1980-01-06, the first second of 2024-03-01.
    EXPECT_EQ(secs, 1'393'286'400u);
    EXPECT_EQ(pm_rtc_app_rtc_julian_to_secs(&record), 1'393'286'399u);
}

TEST(PmRtc, HalfDaysHaveHoursOfTheirOwn) {
    start(kRtcAmPm);
    // Hours after noon are shown as the hour plus 8: 13 becomes 21 and 23 becomes 31. Writing the
    // record back has to give the same second, 46800 for hour 13.
    constexpr struct {
        std::uint32_t hour;
        std::uint16_t shown;
    } kHours[] = {{0, 12}, {1, 1}, {11, 11}, {12, 32}, {13, 21}, {23, 31}};
    for (const auto& [hour, shown] : kHours) {
        ASSERT_EQ(pm_rtc_start(0, hour * 3600), kPmOk);
        pm_rtc_julian record = read();
        EXPECT_EQ(record.hour, shown);
        ASSERT_EQ(pm_rtc_rw_cmd(kRtcWrite, &record), kPmOk);
        std::uint32_t secs;
        pm_dev_hal_rtc_get_time(0, &secs);
        EXPECT_EQ(secs, hour * 3600);
    }
}

TEST(PmRtc, RefusesWhatIsNoDate) {
    start(kRtc24Hours);
    // 1000 seconds is 00:16:40 on the first day, so the year 1980 at the end shows that no refused
    // write reached the clock.
    pm_rtc_start(0, 1000);
    constexpr pm_rtc_julian kBad[] = {
        {2101, 1, 1, 0, 0, 0, 0},  {1979, 1, 1, 0, 0, 0, 0},  {2024, 13, 1, 0, 0, 0, 0},
        {2024, 0, 1, 0, 0, 0, 0},  {2024, 1, 32, 0, 0, 0, 0}, {2024, 1, 0, 0, 0, 0, 0},
        {2024, 1, 1, 24, 0, 0, 0}, {2024, 1, 1, 0, 60, 0, 0}, {2024, 1, 1, 0, 0, 60, 0},
        {2024, 1, 1, 0, 0, 0, 7},  {1980, 1, 5, 0, 0, 0, 0},  // before the clock's epoch
    };
    for (pm_rtc_julian record : kBad) {
        EXPECT_EQ(pm_rtc_rw_cmd(kRtcWrite, &record), kPmBadRecord);
        EXPECT_EQ(pm_rtc_alarm_rw_cmd(kRtcWrite, 1, &record), kPmBadRecord);
    }
    // The hours just outside the two ranges, 1 to 12 and 21 to 32.
    for (const std::uint16_t hour : {0, 13, 20, 33}) {
        const pm_rtc_julian record = {2024, 1, 1, hour, 0, 0, 0};
        EXPECT_EQ(pm_rtc_julian_is_valid(kRtcAmPm, &record), kPmBadRecord) << hour;
    }
    EXPECT_EQ(read().year, 1980);
}

TEST(PmRtc, RefusesBadCalls) {
    pm_rtc_julian record{};
    std::uint8_t byte;
    EXPECT_EQ(pm_rtc_rw_cmd(kRtcRead, &record), kPmNoDevice);
    EXPECT_EQ(pm_rtc_disable_alarm1(), kPmNoDevice);
    pm_init();
    EXPECT_EQ(pm_get_rtc_display_mode(&byte), kPmOk);
    EXPECT_EQ(byte, kRtcNoMode);
    EXPECT_EQ(pm_rtc_rw_cmd(kRtcRead, &record), kPmNoDisplayMode);
    // Mode 2 is kRtcNoMode, which can be read but not set.
    EXPECT_EQ(pm_set_rtc_display_mode(2), kPmOutOfRange);
    EXPECT_EQ(pm_set_rtc_display_mode(1), kPmOk);
    EXPECT_EQ(pm_rtc_rw_cmd(2, &record), kPmOutOfRange);
    EXPECT_EQ(pm_rtc_rw_cmd(kRtcRead, nullptr), kPmNullPointer);
    EXPECT_EQ(pm_rtc_alarm_rw_cmd(kRtcRead, 2, &record), kPmOutOfRange);
    EXPECT_EQ(pm_rtc_disable_alarm(2), kPmOutOfRange);
    EXPECT_EQ(pm_rtc_get_alarm_status(nullptr), kPmNullStatus);
    // The register layer numbers the one alarm 0, while the calls above it use 1.
    EXPECT_EQ(pm_rtc_alarm_write(0, 1, 5), kPmOutOfRange);
    EXPECT_EQ(pm_rtc_set_time_adjust(0, 128), kPmBadValue);
    EXPECT_EQ(pm_rtc_start(7, 0), kPmNoDevice);
}

TEST(PmRtc, TheAlarmExpiresOnce) {
    start(kRtc24Hours);
    pm_rtc_start(0, 1000);
    pm_rtc_julian alarm;
    pm_rtc_app_rtc_secs_to_julian(1060, &alarm);
    ASSERT_EQ(pm_rtc_alarm_rw_cmd(kRtcWrite, 1, &alarm), kPmOk);
    pm_rtc_julian stored;
    ASSERT_EQ(pm_rtc_alarm_rw_cmd(kRtcRead, 1, &stored), kPmOk);
    EXPECT_EQ(stored, alarm);
    std::uint32_t armed;
    ASSERT_EQ(pm_rtc_get_armed_alarm(&armed), kPmOk);
    EXPECT_EQ(armed, 1060u);

    std::uint8_t expired;
    // This takes the clock from 1000 to 1059, one short of the alarm. The next second reaches
    // 1060, and equality is enough to expire.
    hw::busy_wait(59ull * hw::kCountsPerSecond);
    pm_rtc_get_alarm_status(&expired);
    EXPECT_EQ(expired, 0);
    hw::busy_wait(hw::kCountsPerSecond);
    pm_rtc_get_alarm_status(&expired);
    EXPECT_EQ(expired, 1);
    ASSERT_EQ(pm_rtc_disable_alarm(1), kPmOk);
    pm_rtc_get_alarm_status(&expired);
    EXPECT_EQ(expired, 0);
    pm_rtc_get_armed_alarm(&armed);
    EXPECT_EQ(armed, 0u);
}

TEST(PmRtc, CalibrationIsStoredInTheChipsOwnOrder) {
    start(kRtc24Hours);
    // The pairs fit 64 plus the value up to 63, and 128 minus the value from 64 on: 63 gives 127,
    // and 127 gives 1. Thus 0 and 64 share the stored 64, which reads back as 0.
    constexpr struct {
        std::uint8_t value, stored;
    } kValues[] = {{0, 64}, {63, 127}, {64, 64}, {127, 1}};
    for (const auto& [value, stored] : kValues) {
        ASSERT_EQ(pmapp_rtc_set_time_adjust(value), kPmOk);
        std::uint8_t now;
        pm_rtc_get_time_adjust(0, &now);
        EXPECT_EQ(now, stored);
        pmapp_rtc_get_time_adjust(&now);
        EXPECT_EQ(now, stored == 64 ? 0 : value);
    }
    EXPECT_EQ(pmapp_rtc_set_time_adjust(128), kPmOutOfRange);
}

TEST(PmRtc, AStoppedClockIsReported) {
    // Stopped before pm_init, because the status field tells what was found at start.
    ASSERT_EQ(pm_rtc_stop(0), kPmOk);
    std::string lines;
    log_capture(&lines);
    start(kRtc24Hours);
    std::uint8_t not_running;
    pm_rtc_get_status_field(&not_running);
    EXPECT_EQ(not_running, 1);
    pm_rtc_julian record;
    EXPECT_EQ(pm_rtc_rw_cmd(kRtcRead, &record), kPmNotRunning);
    EXPECT_NE(lines.find("ERROR: pm_dev_hal_rtc_get_time: error = 34\n"), lines.npos);
    EXPECT_NE(lines.find("ERROR: pm_rtc_rw_cmd: error=34\n"), lines.npos);
    // `lines` ends with the test, so the capture must end before it.
    log_capture(nullptr);
}

TEST(PmRtc, ACountThatNeverSettlesIsNoTime) {
    struct : hw::PmicPeripheral {
        std::uint8_t read(std::uint8_t offset) override {
            if (offset == hw::kRtcControl) return hw::kRtcEnable;
            // Counts once per word, at its first byte, so the four bytes of one read are equal.
            // The value climbs to `restless` and stays there.
            if (offset == hw::kRtcRead) ++reads;
            return static_cast<std::uint8_t>(reads < restless ? reads : restless);
        }
        void write(std::uint8_t, std::uint8_t) override {}
        unsigned reads = 0, restless = 10;
    } clock;
    hw::pmic_attach(0, hw::kPmicRtc, clock);

    std::uint32_t secs = 7;
    EXPECT_EQ(pm_dev_hal_rtc_get_time(0, &secs), kPmOk);
    EXPECT_EQ(secs, 0x0A0A0A0Au);
    // Reads 10 and 11 both give 10, so the last permitted read settles it. With `restless` at 11
    // they still differ.
    EXPECT_EQ(clock.reads, 11u);

    clock.reads = 0;
    clock.restless = 11;
    EXPECT_EQ(pm_dev_hal_rtc_get_time(0, &secs), kPmNotSettled);
    EXPECT_EQ(secs, 0u);
}
