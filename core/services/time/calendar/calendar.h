// Calendar records and what they convert to and from. No state; any thread or interrupt.
//
// Two epochs: the time of day counts from 1980-01-06 00:00:00, file time stamps from 1970-01-01.
#pragma once

#include <cstdint>

// The one calendar record: modules, the time services and the real-time clock share it.
struct time_julian_type {
    std::uint16_t year;   // 2024
    std::uint16_t month;  // 1 to 12
    std::uint16_t day;    // 1 to 31
    std::uint16_t hour;
    std::uint16_t minute;
    std::uint16_t second;
    std::uint16_t day_of_week;  // 0 is Monday; ignored on the way to seconds
};
static_assert(sizeof(time_julian_type) == 14);

// Seconds from 1970-01-01 to 1980-01-06.
inline constexpr std::uint32_t kTimeEpochFrom1970 = 315'964'800;

// Time of day, seconds since 1980-01-06.
void time_jul_from_secs(std::uint32_t secs, time_julian_type* out);
void time_jul_from_secs_ms(std::uint64_t ms, time_julian_type* out);
std::uint32_t time_jul_to_secs(const time_julian_type* record);  // 0 when it has no such time
// Whether it has: its month is one, and its time lies in the 32 bits since the epoch.
bool time_jul_has_secs(const time_julian_type* record);

// Seconds since 1970-01-01. Before 1980-01-01 the record is all zero.
void time_jul_from_unix_secs(std::uint32_t secs, time_julian_type* out);
std::int64_t time_jul_to_unix_secs(const time_julian_type* record);  // -1: no such time

// The packed words of FAT directories, with a resolution of two seconds.
std::uint16_t time_dos_date(std::uint32_t unix_secs);  // 33 (1980-01-01) for anything earlier
std::uint16_t time_dos_time(std::uint32_t unix_secs);
std::int64_t time_dos_to_unix_secs(std::uint16_t date, std::uint16_t time);  // -1: no such time
