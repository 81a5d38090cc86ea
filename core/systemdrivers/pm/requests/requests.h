// The real-time clock's requests of customer modules; rtc.h tells about records, modes and alarms.
#pragma once

#include "core/kernel/dxi/dxi.h"
#include "core/systemdrivers/pm/rtc.h"

// Their arguments are those of the calls below.
enum : std::uint32_t {
    kDxiRtcDisableAlarm = dxi::kPmicClockIds.first + 1,
    kDxiRtcSetDisplayMode,
    kDxiRtcRead,
    kDxiRtcAlarm,
};

// In the library of customer modules. 0; -2 for a bad pointer; -8 without the chip; else -1. An
// alarm is counted from what `dxi_PM_Rtc_Read` tells: the time of day may be decades ahead of it.
int dxi_PM_Rtc_Disable_Alarm();
// For this module's records, until its end. Before, they have the firmware's mode.
int dxi_PM_Set_Rtc_Display_Mode(std::uint32_t mode);
int dxi_PM_Rtc_Read(pm_rtc_julian* record);
int dxi_PM_Rtc_Alarm(std::uint32_t op, std::uint32_t alarm, pm_rtc_julian* record);

extern const kron_dxi_handler dxi_rtc_request;
