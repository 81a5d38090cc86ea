// The real-time clock with its alarm, as calendar records.
#pragma once

#include <cstdint>

#include "core/services/time/calendar/calendar.h"
#include "core/systemdrivers/pm/results.h"

// The day of week is 0 in what is read, and ignored in what is written.
using pm_rtc_julian = time_julian_type;

enum pm_rtc_op : std::uint32_t { kRtcWrite = 0, kRtcRead = 1 };

// Hours of records in the first mode: 12 is midnight, 1 to 11 the morning, 32 noon, 21 to 31 the
// rest of the day.
enum pm_rtc_display : std::uint8_t { kRtcAmPm = 0, kRtc24Hours = 1, kRtcNoMode = 2 };

void pm_init();  // start-up row `pm`

// Until it has run every call below answers `kPmNoDevice`.
pm_err_flag pm_rtc_app_init();

// No mode is set at start, and without one no record is read or written.
pm_err_flag pm_set_rtc_display_mode(std::uint32_t mode);
pm_err_flag pm_get_rtc_display_mode(std::uint8_t* mode);

pm_err_flag pm_rtc_rw_cmd(std::uint32_t op, pm_rtc_julian* record);
// The only alarm is 1. It switches the module on when it is off.
pm_err_flag pm_rtc_alarm_rw_cmd(std::uint32_t op, std::uint32_t alarm, pm_rtc_julian* record);
// The same two with records in another mode than the one that is set.
pm_err_flag pm_rtc_rw_in_mode(std::uint8_t mode, std::uint32_t op, pm_rtc_julian* record);
pm_err_flag pm_rtc_alarm_rw_in_mode(std::uint8_t mode, std::uint32_t op, std::uint32_t alarm,
                                    pm_rtc_julian* record);
pm_err_flag pm_rtc_disable_alarm(std::uint32_t mask);  // bit 0: alarm 1
pm_err_flag pm_rtc_disable_alarm1();
pm_err_flag pm_rtc_get_alarm_status(std::uint8_t* expired);
// The clock's seconds at which it is due, also when that has passed; 0 while it is disabled.
pm_err_flag pm_rtc_get_armed_alarm(std::uint32_t* secs);
// The one that was written here last, 0 when it was disabled; the modem may have armed another
// since. False: neither since the start.
bool pm_rtc_get_own_alarm(std::uint32_t* secs);

// Calibration, 0 to 127.
pm_err_flag pmapp_rtc_set_time_adjust(std::uint32_t value);
pm_err_flag pmapp_rtc_get_time_adjust(std::uint8_t* value);

// 1 when the clock stood at start.
pm_err_flag pm_rtc_get_status_field(std::uint8_t* not_running);

// Seconds since 1980-01-06.
pm_err_flag pm_rtc_app_rtc_secs_to_julian(std::uint32_t secs, pm_rtc_julian* record);
std::uint32_t pm_rtc_app_rtc_julian_to_secs(const pm_rtc_julian* record);
pm_err_flag pm_rtc_julian_is_valid(std::uint32_t mode, const pm_rtc_julian* record);

// What the time services install as their clock.
struct pm_rtc_operations {
    pm_err_flag (*set_display_mode)(std::uint32_t mode);
    pm_err_flag (*get_display_mode)(std::uint8_t* mode);
    pm_err_flag (*rw_cmd)(std::uint32_t op, pm_rtc_julian* record);
    pm_err_flag (*is_valid)(std::uint32_t mode, const pm_rtc_julian* record);
    std::uint32_t (*to_secs)(const time_julian_type* record);
    void (*from_secs)(std::uint32_t secs, time_julian_type* record);
};
extern const pm_rtc_operations pm_rtc_ops;
