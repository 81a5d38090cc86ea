// The real-time clock in seconds. The calls answer 0, or the power chip's error.
#pragma once

#include <cstdint>
#include <optional>

#include "core/services/time/calendar/calendar.h"

int psm_rtc_enable_rtc();  // also takes the alarm back, and leaves somebody else's as it was
int psm_rtc_get_time(std::uint32_t* seconds);
// Somebody else's alarm stays when it comes earlier, or less than `start_s` later.
int psm_rtc_set_alarm(std::uint32_t seconds_from_now, std::uint32_t start_s = 0);

// For a modem that sets the alarm itself, until `psm_rtc_enable_rtc`. Answers for how long it may
// do so: somebody else's alarm may come earlier.
std::uint32_t psm_rtc_lend_alarm(std::uint32_t seconds);
bool psm_rtc_has_lent_alarm();
bool psm_rtc_has_modems_alarm();  // and nobody has set or cleared one since

namespace psm {

std::uint32_t now();  // 0 when the clock cannot be read

struct Clocks {
    Clocks();

    std::uint32_t chip, time_of_day;  // seconds
};

// By the chip's clock. That mostly began in 1980, so a moment more than a year away from it is one
// of the time of day when that is nearer. Nothing for a record that is no date, or has passed.
std::optional<std::uint32_t> seconds_until(const time_julian_type& moment, const Clocks& now);

}  // namespace psm
