// The clock as device "/dev/rtc0": time of day with its time zone, and an alarm that wakes the
// module.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

// In UTC, whatever the zone, which says what local time adds to it.
struct M2MB_RTC_TIME_T {
    std::uint8_t second;
    std::uint8_t minute;
    std::uint8_t hour;
    std::uint8_t day;    // 1 to 31
    std::uint8_t month;  // 1 to 12
    std::uint8_t unused;
    std::uint16_t year;
    std::int16_t time_zone;        // quarter hours, -96 to 96
    std::uint8_t daylight_saving;  // 0 to 2; 255: not given
};
static_assert(sizeof(M2MB_RTC_TIME_T) == 12 && offsetof(M2MB_RTC_TIME_T, time_zone) == 8);

struct M2MB_RTC_TIMEVAL_T {
    std::uint32_t seconds;  // since 1970-01-01
    std::uint32_t milliseconds;
};
static_assert(sizeof(M2MB_RTC_TIMEVAL_T) == 8);

enum M2MB_RTC_REQUEST : std::uint32_t {
    M2MB_RTC_GET_TIME = 0,  // M2MB_RTC_TIME_T, here and in the next two
    M2MB_RTC_SET_TIME = 1,
    M2MB_RTC_SET_ALARM = 2,    // flag 1; the module is switched on at that time
    M2MB_RTC_CLEAR_ALARM = 3,  // flag 1
    M2MB_RTC_GET_TIMEVAL = 4,  // M2MB_RTC_TIMEVAL_T
    M2MB_RTC_SET_TIMEVAL = 5,  // not before 1980-01-06; more than 999 milliseconds count as none
};

// From here on a set alarm follows each change of the time of day, until a restart.
void m2mb_rtc_init();

// All answer -1 for a failure. The time zone, daylight saving and the alarm are kept by the modem.
int m2mb_rtc_open(const char* path, std::uint32_t flags);  // a handle; there are no flags
int m2mb_rtc_close(int handle);
int m2mb_rtc_ioctl(int handle, std::uint32_t request, void* record, std::uint32_t flag = 0);
