// The time of day, and the period for which a server has the radio switched off. There is one of
// each for all agents.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/m2mb/rtc/rtc.h"

namespace lwm2m {

enum RadioState : int {
    kRadioDisabled = 2,  // until the modem has confirmed that it is on again
    kNoRadioPeriod = 4,
};

}  // namespace lwm2m

// These two fail when the clock device is open, or closed, already.
int brant_lwm2m_utils_rtc_init();
int brant_lwm2m_utils_rtc_deinit();
int brant_lwm2m_utils_rtc_get_timeval(M2MB_RTC_TIMEVAL_T* out);  // opens it when need be

// Switches the radio off, and on again when the minutes are over; with 0 at once. What the modem
// refuses, which is -1, is asked again every ten seconds. A restart ends the period. The task lends
// its handles. May wait for the modem: the caller does not hold the common mutex.
int brant_lwm2m_utils_set_disable_radio_period(lwm2m::Task task, std::uint16_t minutes);
// The same without the wait: 0 when the period has begun.
int brant_lwm2m_utils_begin_disable_radio_period(lwm2m::Task task, std::uint16_t minutes);
int brant_lwm2m_utils_get_disable_radio_period(std::uint16_t* minutes);
int brant_lwm2m_utils_check_disable_radio_state();  // a `RadioState`, or -1
