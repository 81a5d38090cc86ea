// The service through which another processor arms one alarm of the real-time clock and is told
// when it expires. Others write the same alarm; the last writer counts.
#pragma once

#include <cstdint>

void pcx_rtc_service_start();

// 0, or -1 when the clock cannot be read.
int pcx_rtc_get_alarm_state(bool* armed, bool* expired);
// 1 and the seconds that were asked for, or 0 when no alarm is armed.
int pcx_rtc_get_expiration(std::uint32_t* seconds);

// Each is -1 when it cannot be read.
std::int64_t pcx_rtc_get_seconds();
int pcx_rtc_get_alarm_status();
int pcx_rtc_get_not_running();
