/*
 * Checks the calendar conversions against std::chrono over their range, and then at chosen dates
 * and limits. The sweeps turn each count into a record, compare it with the reference and convert
 * it back, so an error that both directions share still shows. Records are compared as arrays of
 * seven words in the order of the struct's fields.
 */
#include "core/services/time/calendar/calendar.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <cstdint>

namespace {

using Record = std::array<std::uint16_t, 7>;

// The struct has no comparison of its own; an array has one, and the test library prints its
// elements when a check fails.
Record fields(const time_julian_type& r) {
    return {r.year, r.month, r.day, r.hour, r.minute, r.second, r.day_of_week};
}

Record from_secs(std::uint32_t secs) {
    time_julian_type record;
    time_jul_from_secs(secs, &record);
    return fields(record);
}

Record from_unix_secs(std::uint32_t secs) {
    time_julian_type record;
    time_jul_from_unix_secs(secs, &record);
    return fields(record);
}

// The standard library's calendar, as an independent reference.
Record reference(std::int64_t unix_secs) {
    using namespace std::chrono;
    const sys_seconds time{seconds{unix_secs}};
    const auto day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock{time - day};
    // The casts are explicit because braces refuse a narrowing conversion.
    const auto word = [](auto value) { return static_cast<std::uint16_t>(value); };
    // ISO weekdays run from 1 for Monday to 7 for Sunday; the records start at 0.
    return {word(static_cast<int>(date.year())),     word(static_cast<unsigned>(date.month())),
            word(static_cast<unsigned>(date.day())), word(clock.hours().count()),
            word(clock.minutes().count()),           word(clock.seconds().count()),
            word(weekday{day}.iso_encoding() - 1)};
}

// Steps of a prime number of seconds below a day meet every day and all times of day.
constexpr std::uint32_t kStep = 79'999;
// The first second after 2100-02-28, where the plain four-year cycle and the real calendar part.
constexpr std::uint32_t kMarch2100 = 4'107'542'400;  // since 1970

TEST(Calendar, TimeOfDayAgreesWithTheReferenceBothWays) {
    // Ends before March 2100, as the time of day is converted by the plain cycle and the reference
    // is not.
    for (std::uint32_t secs = 0; secs < kMarch2100 - kTimeEpochFrom1970; secs += kStep) {
        const Record record = from_secs(secs);
        ASSERT_EQ(record, reference(std::int64_t{secs} + kTimeEpochFrom1970)) << secs;
        // The weekday is left at 0 to show that the way back does not need it.
        const time_julian_type back{record[0], record[1], record[2], record[3],
                                    record[4], record[5], 0};
        ASSERT_EQ(time_jul_to_secs(&back), secs);
    }
}

TEST(Calendar, FileTimesAgreeWithTheReferenceBothWaysBeyondThe2100LeapDay) {
    // A 32-bit counter would wrap before it reached the limit, and the loop would not end. The
    // limit itself is left out: as a Unix time it has no way back.
    for (std::uint64_t secs = 315'532'800; secs < 0xFFFFFFFF; secs += kStep) {
        const Record record = from_unix_secs(static_cast<std::uint32_t>(secs));
        ASSERT_EQ(record, reference(static_cast<std::int64_t>(secs))) << secs;
        const time_julian_type back{record[0], record[1], record[2], record[3],
                                    record[4], record[5], 0};
        ASSERT_EQ(time_jul_to_unix_secs(&back), static_cast<std::int64_t>(secs));
    }
}

TEST(Calendar, NamedDates) {
    EXPECT_EQ(from_secs(0), (Record{1980, 1, 6, 0, 0, 0, 6}));
    EXPECT_EQ(from_secs(1'393'286'400), (Record{2024, 3, 1, 0, 0, 0, 4}));
    EXPECT_EQ(from_unix_secs(kMarch2100 - 1), (Record{2100, 2, 28, 23, 59, 59, 6}));
    EXPECT_EQ(from_unix_secs(kMarch2100)[1], 3);
    // One second before 1980 gives the all-zero record.
    EXPECT_EQ(from_unix_secs(315'532'799), Record{});

    time_julian_type record;
    // The 999 milliseconds are dropped, not rounded up to the next second.
    time_jul_from_secs_ms(1'393'286'400'999, &record);
    EXPECT_EQ(fields(record), (Record{2024, 3, 1, 0, 0, 0, 4}));
}

TEST(Calendar, RecordsThatAreNoTimeAreRefused) {
    struct Case {
        time_julian_type record;
        bool time_of_day;
        bool file_time;
    };
    // Month 0 and the months above 12 would index outside the month tables. The two records of
    // 2106 lie on either side of the last file time, 4'294'967'294.
    constexpr Case kCases[] = {
        {{2024, 0, 1, 0, 0, 0, 0}, false, false},
        {{2024, 13, 1, 0, 0, 0, 0}, false, false},
        {{2024, 65535, 1, 0, 0, 0, 0}, false, false},
        {{1980, 1, 5, 23, 59, 59, 0}, false, true},  // before the epoch of the time of day
        {{1979, 12, 31, 23, 59, 59, 0}, false, false},
        {{0, 1, 1, 0, 0, 0, 0}, false, false},
        {{2106, 2, 7, 6, 28, 14, 0}, true, true},
        {{2106, 2, 7, 6, 28, 15, 0}, true, false},  // its 32 bits would read as -1
        {{2120, 1, 1, 0, 0, 0, 0}, false, false},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.record.year << "-" << c.record.month);
        EXPECT_EQ(time_jul_has_secs(&c.record), c.time_of_day);
        // Comparing with 0 works because no case is the epoch itself, whose count is 0 as well.
        EXPECT_EQ(time_jul_to_secs(&c.record) != 0, c.time_of_day);
        EXPECT_EQ(time_jul_to_unix_secs(&c.record) >= 0, c.file_time);
    }
}

TEST(Calendar, DosWords) {
    // 2024-02-29 13:37:59, known from a FAT directory: 0x585D, 0x6CBD.
    EXPECT_EQ(time_dos_date(1'709'213'879), 0x585D);
    EXPECT_EQ(time_dos_time(1'709'213'879), 0x6CBD);
    // One second less than went in, as the odd second is lost in the packed word.
    EXPECT_EQ(time_dos_to_unix_secs(0x585D, 0x6CBD), 1'709'213'878);

    EXPECT_EQ(time_dos_date(0), 33);
    EXPECT_EQ(time_dos_date(315'532'799), 33);
    EXPECT_EQ(time_dos_to_unix_secs(33, 0), 315'532'800);
    EXPECT_EQ(time_dos_to_unix_secs(1, 0), -1);            // month 0
    EXPECT_EQ(time_dos_to_unix_secs(15 << 5 | 1, 0), -1);  // month 15
}

}  // namespace
