/*
 * Converts between second counts and calendar records by counting days in four-year cycles from
 * 1980-01-01, with no search beyond two small tables. Everything passes through from_1980 and
 * to_1980, which count from that day; the public functions shift their own epoch to it and check
 * ranges. The conversions from and to Unix seconds also step over 2100-02-29, which the cycle has
 * and the calendar has not. The DOS functions only pack and unpack bits around the Unix ones.
 */
#include "core/services/time/calendar/calendar.h"

#include <array>
#include <cstddef>
#include <limits>

namespace {

constexpr std::uint32_t kSecondsPerDay = 86'400;
constexpr std::uint32_t kDaysPerCycle = 1'461;  // four years, the first of them a leap year
constexpr std::uint32_t kFirstYear = 1980;
constexpr std::uint32_t kEpoch = 5 * kSecondsPerDay;  // 1980-01-06, since 1980-01-01

constexpr std::uint32_t k1970To1980 = 315'532'800;
// The four-year cycle knows a 2100-02-29, which the calendar does not have.
constexpr std::uint32_t kLastOfFebruary2100 = 3'792'009'599;  // its last second, since 1980
// Added to k1970To1980 this gives 4'294'967'294, one below the largest 32-bit value, which would
// read as -1.
constexpr std::uint32_t kLastFrom1980 = 3'979'434'494;

// The last entry of this and the month tables starts no year or month: it ends the last interval,
// so that the search stops.
constexpr std::array<std::uint16_t, 5> kYearStart = {0, 366, 731, 1096, 1461};
constexpr std::array<std::uint16_t, 4> kYearWeekday = {1, 3, 4, 5};  // 1980-01-01: a Tuesday
constexpr std::array<std::uint16_t, 13> kDaysBefore = {0,   31,  59,  90,  120, 151, 181,
                                                       212, 243, 273, 304, 334, 365};
constexpr std::array<std::uint16_t, 13> kLeapDaysBefore = {0,   31,  60,  91,  121, 152, 182,
                                                           213, 244, 274, 305, 335, 366};

// The interval of an ascending table in which the day lies.
template <std::size_t Size>
std::uint16_t interval(const std::array<std::uint16_t, Size>& starts, std::uint32_t day) {
    // The day must be below the last entry, or the loop runs off the table. Day 366 gives 1 in
    // kYearStart, as a start belongs to its own interval.
    std::uint16_t i = 0;
    while (starts[i + 1] <= day) ++i;
    return i;
}

time_julian_type from_1980(std::uint64_t secs) {
    const auto days = static_cast<std::uint32_t>(secs / kSecondsPerDay);
    const std::uint32_t cycles = days / kDaysPerCycle;
    std::uint32_t day = days % kDaysPerCycle;
    const std::uint16_t year = interval(kYearStart, day);
    day -= kYearStart[year];

    const auto& before = year == 0 ? kLeapDaysBefore : kDaysBefore;
    const std::uint16_t month = interval(before, day);
    const auto second = static_cast<std::uint32_t>(secs % kSecondsPerDay);
    // A cycle moves the weekday by 5, as 1461 % 7 is 5. For 2024-03-01 there are 11 cycles, year 0
    // and day 60: (60 + 55 + 1) % 7 is 4, a Friday.
    return {
        .year = static_cast<std::uint16_t>(kFirstYear + 4 * cycles + year),
        .month = static_cast<std::uint16_t>(month + 1),
        .day = static_cast<std::uint16_t>(day - before[month] + 1),
        .hour = static_cast<std::uint16_t>(second / 3600),
        .minute = static_cast<std::uint16_t>(second / 60 % 60),
        .second = static_cast<std::uint16_t>(second % 60),
        .day_of_week = static_cast<std::uint16_t>((day + 5 * cycles + kYearWeekday[year]) % 7),
    };
}

// Whether the tables have an entry for it.
bool in_calendar(const time_julian_type& record) {
    return record.year >= kFirstYear && record.month >= 1 && record.month <= 12;
}

// Needs in_calendar first: an earlier year would wrap in the unsigned subtraction, and the month
// is an index. 1980 divides by 4, so year % 4 is also the place in the cycle.
std::int64_t to_1980(const time_julian_type& record) {
    const std::uint32_t cycles = (record.year - kFirstYear) / 4;
    const std::uint32_t year = record.year % 4;
    const auto& before = year == 0 ? kLeapDaysBefore : kDaysBefore;
    const std::int64_t days = std::int64_t{cycles} * kDaysPerCycle + kYearStart[year] +
                              before[record.month - 1] + record.day - 1;
    return days * kSecondsPerDay + record.hour * 3600 + record.minute * 60 + record.second;
}

}  // namespace

// The sum needs 64 bits: with the five days added, the last counts no longer fit 32.
void time_jul_from_secs(std::uint32_t secs, time_julian_type* out) {
    *out = from_1980(std::uint64_t{secs} + kEpoch);
}

void time_jul_from_secs_ms(std::uint64_t ms, time_julian_type* out) {
    time_jul_from_secs(static_cast<std::uint32_t>(ms / 1000), out);
}

std::uint32_t time_jul_to_secs(const time_julian_type* record) {
    // 0 is also the right answer for the epoch itself; time_jul_has_secs tells the two apart.
    if (!time_jul_has_secs(record)) return 0;
    return static_cast<std::uint32_t>(to_1980(*record) - kEpoch);
}

bool time_jul_has_secs(const time_julian_type* record) {
    if (!in_calendar(*record)) return false;
    // Signed, so that a time before the epoch is negative and does not wrap: 1980-01-05 23:59:59
    // gives -1.
    const std::int64_t secs = to_1980(*record) - kEpoch;
    return secs >= 0 && secs <= std::numeric_limits<std::uint32_t>::max();
}

void time_jul_from_unix_secs(std::uint32_t secs, time_julian_type* out) {
    if (secs < k1970To1980) {
        *out = {};
        return;
    }
    const std::uint32_t since_1980 = secs - k1970To1980;
    if (since_1980 <= kLastOfFebruary2100) {
        *out = from_1980(since_1980);
        return;
    }
    *out = from_1980(std::uint64_t{since_1980} + kSecondsPerDay);
    // The added day skips 02-29 but also moves the weekday on by one. Adding 6 modulo 7 takes that
    // back without going below 0: for 2100-03-01, 1 becomes 0, a Monday.
    out->day_of_week = (out->day_of_week + 6) % 7;
}

std::int64_t time_jul_to_unix_secs(const time_julian_type* record) {
    if (!in_calendar(*record)) return -1;
    std::int64_t since_1980 = to_1980(*record);
    // Undoes the added day of time_jul_from_unix_secs, and must come before the range check, whose
    // limit counts real days.
    if (since_1980 > kLastOfFebruary2100) since_1980 -= kSecondsPerDay;
    if (since_1980 < 0 || since_1980 > kLastFrom1980) return -1;
    return since_1980 + k1970To1980;
}

std::uint16_t time_dos_date(std::uint32_t unix_secs) {
    // The record would be all zero here, and its year less 1980 negative.
    if (unix_secs < k1970To1980) return 1 << 5 | 1;
    time_julian_type record;
    time_jul_from_unix_secs(unix_secs, &record);
    return static_cast<std::uint16_t>((record.year - kFirstYear) << 9 | record.month << 5 |
                                      record.day);
}

std::uint16_t time_dos_time(std::uint32_t unix_secs) {
    time_julian_type record;
    time_jul_from_unix_secs(unix_secs, &record);
    // Five bits hold half the seconds: 13:37:59 packs as 13, 37 and 29, and reads back as
    // 13:37:58.
    return static_cast<std::uint16_t>(record.hour << 11 | record.minute << 5 | record.second / 2);
}

std::int64_t time_dos_to_unix_secs(std::uint16_t date, std::uint16_t time) {
    const auto field = [](std::uint16_t word, int shift, std::uint16_t mask) {
        return static_cast<std::uint16_t>(word >> shift & mask);
    };
    // The seven bits of the year cannot give one before 1980, but the four of the month can give 0
    // or 13 to 15, which in_calendar refuses.
    const time_julian_type record = {
        .year = static_cast<std::uint16_t>(kFirstYear + date / 512),
        .month = field(date, 5, 15),
        .day = field(date, 0, 31),
        .hour = field(time, 11, 31),
        .minute = field(time, 5, 63),
        .second = static_cast<std::uint16_t>(2 * field(time, 0, 31)),
        .day_of_week = 0,
    };
    return time_jul_to_unix_secs(&record);
}
