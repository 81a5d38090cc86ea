// The modem's operating mode and power saving, as calls that wait for their answer, for half a
// minute at most. A task that has not opened a service opens it for the one request. All answer 0,
// -1 for a failure or -2 for a bad argument.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/shared.h"

int brant_lwm2m_utils_sys_init();
int brant_lwm2m_utils_sys_deinit();
int brant_lwm2m_utils_psm_init();
int brant_lwm2m_utils_psm_deinit();

// An agent's task uses its own handles, any other those of `task`.
int brant_lwm2m_utils_get_operating_mode(lwm2m::Task task, lwm2m::OperatingMode* out);
// Sends no change when that mode is in force.
int brant_lwm2m_utils_set_operating_mode(lwm2m::Task task, std::uint8_t mode,
                                         std::uint8_t persistent);

// Whether the clock's alarm switched the module on. The system service must be open.
int brant_lwm2m_utils_get_pon_reason_rtc(bool* out);

// Timers are in seconds.
int brant_lwm2m_utils_psm_get_psm_enabled(std::uint8_t* out);
int brant_lwm2m_utils_psm_set_psm_enabled(std::uint8_t enabled);  // 0 or 1
int brant_lwm2m_utils_psm_get_active_timer(std::uint32_t* out);
int brant_lwm2m_utils_psm_set_active_timer(std::uint32_t seconds);
int brant_lwm2m_utils_psm_get_periodic_timer(std::uint32_t* out);
int brant_lwm2m_utils_psm_set_periodic_timer(std::uint32_t seconds);
