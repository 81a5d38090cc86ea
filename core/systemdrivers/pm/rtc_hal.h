// The registers of the real-time clock, chip by chip (0 to 6).
#pragma once

#include <cstdint>

#include "core/systemdrivers/pm/results.h"

// Times are seconds since 1980-01-06.
pm_err_flag pm_rtc_start(std::uint32_t pmic, std::uint32_t time);
pm_err_flag pm_rtc_stop(std::uint32_t pmic);
pm_err_flag pm_dev_hal_rtc_get_time(std::uint32_t pmic, std::uint32_t* time);

pm_err_flag pm_rtc_set_time_adjust(std::uint32_t pmic, std::uint8_t value);  // below 128
pm_err_flag pm_rtc_get_time_adjust(std::uint32_t pmic, std::uint8_t* value);

// There is one alarm: any `alarm` but 0 is refused.
pm_err_flag pm_rtc_alarm_write(std::uint32_t pmic, std::uint32_t alarm, std::uint32_t time);
pm_err_flag pm_rtc_alarm_read(std::uint32_t pmic, std::uint32_t alarm, std::uint32_t* time);
pm_err_flag pm_rtc_alarm_disable(std::uint32_t pmic, std::uint32_t alarm);
pm_err_flag pm_rtc_alarm_armed(std::uint32_t pmic, std::uint32_t* time);  // 0: disabled
pm_err_flag pm_rtc_alarm_status(std::uint32_t pmic, std::uint8_t* expired);
