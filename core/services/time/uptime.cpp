/*
 * Measures the time since start as a stamp. `uptime_start` attaches the system timer and keeps its
 * count as `origin`; each later reading converts the ticks counted since then.
 */
#include "core/services/time/uptime.h"

#include "core/debugtools/err.h"
#include "core/services/time/time.h"
#include "core/services/timetick/system_timer.h"

namespace {

DalDeviceHandle* timer;
std::uint64_t origin;

std::uint64_t count() {
    std::uint64_t value = 0;
    dal_call(timer, &SystemTimerInterface::get_count, &value);
    return value;
}

}  // namespace

void uptime_start() {
    if (DalSys_DeviceAttachByName("SystemTimer", &timer) != kDalOk) {
        ERR_FATAL("time.c", __LINE__, 0, 0, 0);
    }
    origin = count();
}

std::uint64_t time_uptime() {
    // The timer is null until `uptime_start` has run, so the uptime is 0 before.
    return timer != nullptr ? time_ts_add_ticks(0, count() - origin) : 0;
}

void time_get_uptime_ms(std::uint64_t* ms) { *ms = time_ts_to_ms(time_uptime()); }

std::uint32_t time_get_uptime_secs() {
    return static_cast<std::uint32_t>(time_ts_to_secs(time_uptime()));
}
