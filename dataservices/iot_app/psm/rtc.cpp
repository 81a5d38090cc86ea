/*
 * Shares the chip's one alarm between power saving and whoever else has set it. Before the daemon
 * or the modem takes the alarm, the other one's time goes into a file, and `psm_rtc_enable_rtc`
 * arms it again if it is still to come. The file also serves as a mark: four bytes mean that the
 * alarm is taken, even when they hold 0. The rest reads the clocks and turns calendar records into
 * seconds from now.
 */
#include "dataservices/iot_app/psm/rtc.h"

#include <algorithm>
#include <cstdlib>

#include "core/services/time/time.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/pm/rtc.h"
#include "dataservices/iot_app/psm/support/log.h"

namespace {

// While the module is off, the chip's alarm is the daemon's, or the modem's. This is the one that
// it replaced, in seconds, or 0.
constexpr char kReplaced[] = "/ril/psm/alarm";

bool read_replaced(std::uint32_t& others) {
    return efs_get(kReplaced, &others, sizeof others) == sizeof others;
}

void keep_replaced(std::uint32_t others) {
    efs_put(kReplaced, &others, sizeof others, kEfsCreate, 0666);
}

// One byte is no alarm, and keeps the file's place: the next sleep may find the disk full.
void forget_replaced() {
    char none = '-';
    // Written only when the read does not give one byte, which spares a file that is already in
    // this state.
    if (efs_get(kReplaced, &none, 1) != 1)
        efs_put(kReplaced, &none, 1, kEfsCreate | kEfsDirectories, 0666);
}

// Somebody else's alarm that is still to come, or 0. The modem may have set its own over it.
std::uint32_t others_alarm() {
    std::uint32_t others = 0;
    // The file is asked before the chip, since the armed alarm may be the one that replaced it. A
    // 0 in the file ends the search too, so our own alarm is not taken for somebody else's.
    if (!pm_rtc_get_own_alarm(&others) && !read_replaced(others)) pm_rtc_get_armed_alarm(&others);
    return others > psm::now() ? others : 0;
}

int arm(std::uint32_t due) {
    constexpr std::uint32_t kAlarm = 1;
    pm_rtc_julian record{};
    if (const int error = pm_rtc_app_rtc_secs_to_julian(due, &record)) return error;
    return pm_rtc_alarm_rw_in_mode(kRtc24Hours, kRtcWrite, kAlarm, &record);
}

}  // namespace

int psm_rtc_enable_rtc() {
    const auto checked = [](pm_err_flag error) {
        if (error != kPmOk)
            psm::log("psm_rtc_enable_rtc", "Failed to enable RTC alarm functionality");
        return error;
    };
    // Must come before the alarm is disabled and the file forgotten, as both are sources for it.
    const std::uint32_t others = others_alarm();
    checked(pm_rtc_disable_alarm1());
    if (others != 0) arm(others);
    forget_replaced();
    // This result alone is returned. A failure to disable the alarm is logged and no more.
    return checked(pm_set_rtc_display_mode(kRtc24Hours));
}

int psm_rtc_get_time(std::uint32_t* seconds) {
    pm_rtc_julian record{};
    const pm_err_flag error = pm_rtc_rw_in_mode(kRtc24Hours, kRtcRead, &record);
    // `seconds` stays untouched on an error, which is how `psm::now` comes to answer 0.
    if (error == kPmOk) *seconds = pm_rtc_app_rtc_julian_to_secs(&record);
    return error;
}

int psm_rtc_set_alarm(std::uint32_t seconds_from_now, std::uint32_t start_s) {
    std::uint32_t now = 0;
    if (const int error = psm_rtc_get_time(&now)) return error;
    // Stops at the largest value instead of wrapping to a time in the past.
    const std::uint32_t due = now + std::min(seconds_from_now, UINT32_MAX - now);
    const std::uint32_t others = others_alarm();
    // With `due` at 1600 and `start_s` at 60, an alarm at 1650 stays and one at 1700 is replaced.
    // The sum has 64 bits, as `due` may already be the largest value.
    if (others != 0 && others <= std::uint64_t{due} + start_s) {
        PSM_LOG("An alarm comes in %u s", unsigned(others - now));
        forget_replaced();
        return arm(others);
    }
    // Kept before `arm` overwrites it in the chip. If arming fails, the mark is removed again.
    keep_replaced(others);
    const int error = arm(due);
    if (error != 0) forget_replaced();
    return error;
}

std::uint32_t psm_rtc_lend_alarm(std::uint32_t seconds) {
    const std::uint32_t others = others_alarm();
    keep_replaced(others);
    // With somebody's alarm 300 s away, a request for 900 gets 300.
    return others != 0 ? std::min(seconds, others - psm::now()) : seconds;
}

bool psm_rtc_has_lent_alarm() {
    std::uint32_t others = 0;
    return read_replaced(others);
}

bool psm_rtc_has_modems_alarm() {
    std::uint32_t others = 0, armed = 0;
    pm_rtc_get_armed_alarm(&armed);
    // The alarm that is found now must equal the one in the file. A difference means that somebody
    // has set or cleared theirs since.
    return armed > psm::now() && read_replaced(others) && others == others_alarm();
}

std::uint32_t psm::now() {
    std::uint32_t seconds = 0;
    psm_rtc_get_time(&seconds);
    return seconds;
}

psm::Clocks::Clocks() : chip(psm::now()), time_of_day(time_get_secs()) {}

std::optional<std::uint32_t> psm::seconds_until(const time_julian_type& moment, const Clocks& now) {
    constexpr std::int64_t kYear = 365 * 24 * 60 * 60;
    if (pm_rtc_julian_is_valid(kRtc24Hours, &moment) != kPmOk) return std::nullopt;
    // Signed 64 bits, so that a moment in the past comes out negative instead of huge.
    const std::int64_t then = pm_rtc_app_rtc_julian_to_secs(&moment);
    const std::int64_t by_chip = then - now.chip, by_day = then - now.time_of_day;
    // With the chip at 5,000, the time of day at 1,400,000,000 and a moment at 1,400,000,600, the
    // chip is off by far more than a year and the time of day by 600, so the answer is 600.
    const bool is_by_day = std::abs(by_chip) > kYear && std::abs(by_day) < std::abs(by_chip);
    const std::int64_t left = is_by_day ? by_day : by_chip;
    return left >= 0 ? std::optional<std::uint32_t>(left) : std::nullopt;
}
