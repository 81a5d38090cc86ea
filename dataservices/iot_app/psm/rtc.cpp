#include "dataservices/iot_app/psm/rtc.h"

#include <algorithm>

#include "core/systemdrivers/pm/rtc.h"
#include "dataservices/iot_app/psm/support/log.h"

int psm_rtc_enable_rtc() {
    const auto checked = [](pm_err_flag error) {
        if (error != kPmOk)
            psm::log("psm_rtc_enable_rtc", "Failed to enable RTC alarm functionality");
        return error;
    };
    checked(pm_rtc_disable_alarm1());
    return checked(pm_set_rtc_display_mode(kRtc24Hours));
}

int psm_rtc_get_time(std::uint32_t* seconds) {
    pm_rtc_julian record{};
    const pm_err_flag error = pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &record);
    if (error == kPmOk) *seconds = pm_rtc_app_rtc_julian_to_secs(&record);
    return error;
}

int psm_rtc_set_alarm(std::uint32_t seconds_from_now) {
    constexpr std::uint32_t kAlarm = 1;
    std::uint32_t now = 0;
    if (const int error = psm_rtc_get_time(&now)) return error;
    pm_rtc_julian record{};
    const std::uint32_t due = now + std::min(seconds_from_now, UINT32_MAX - now);
    std::uint32_t other = 0;
    if (pm_rtc_get_armed_alarm(&other) == kPmOk && other > now && other <= due) {
        PSM_LOG("An alarm comes %u s earlier", unsigned(due - other));
        return 0;
    }
    if (const int error = pm_rtc_app_rtc_secs_to_julian(due, &record)) return error;
    return pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, kAlarm, &record);
}

std::uint32_t psm::now() {
    std::uint32_t seconds = 0;
    psm_rtc_get_time(&seconds);
    return seconds;
}

std::optional<std::uint32_t> psm::seconds_until(const time_julian_type& moment, std::uint32_t now) {
    if (pm_rtc_julian_is_valid(kRtc24Hours, &moment) != kPmOk) return std::nullopt;
    const std::uint32_t then = pm_rtc_app_rtc_julian_to_secs(&moment);
    return then >= now ? std::optional(then - now) : std::nullopt;
}
