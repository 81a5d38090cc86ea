// The platform's timers, its time, its counter and its real-time clock.
#include "core/services/timer/dxi_timer.h"
#include "core/services/timer/requests/dxi_clock.h"
#include "core/services/timer/requests/requests.h"
#include "core/systemdrivers/pm/requests/requests.h"
#include "m2m/sdk/library/module.h"

using module::request;

namespace {

// Set only when the request for the queue has succeeded, so that after a refusal the next
// dxi_timer_define asks again.
bool has_queue;

// Fetches until the answer is not 0, so one run handles all that is waiting: with two expiries the
// third fetch ends the loop. The functions run here one after another, and a slow one delays those
// behind it.
void empty_queue() {
    dxi_timer_call call;
    while (request(kDxiTimerFetch, &call) == 0) call.function(call.data);
}

}  // namespace

std::int32_t dxi_timer_define(timer_type** out, const dxi_timer_attr* attr) {
    // The queue is asked for before the first timer exists. A refusal does not stop the
    // definition, and its error does not reach the caller.
    if (!has_queue) has_queue = request(kDxiTimerCreateQueue, empty_queue) == 0;
    return request(kDxiTimerDefine, out, attr);
}
std::int32_t dxi_timer_start(timer_type* timer, const dxi_timer_times* times) {
    return request(kDxiTimerStart, timer, times);
}
std::int32_t dxi_timer_stop(timer_type* timer) { return request(kDxiTimerStop, timer); }
std::int32_t dxi_timer_undefine(timer_type* timer) { return request(kDxiTimerUndefine, timer); }
std::int32_t dxi_timer_get_info(timer_type* timer, std::uint32_t selector, std::uint32_t unit,
                                std::uint64_t* out) {
    return request(kDxiTimerInformation, timer, selector, unit, out);
}
std::int32_t dxi_timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable) {
    return request(kDxiTimerSleep, time, unit, non_deferrable);
}

int dxi_time_get(std::uint32_t type, dxi_time_value* out) {
    return request(kDxiTimeGet, type, out);
}

int dxi_sysclock_get_ticks(std::uint64_t* ticks) { return request(kDxiCounterRead, ticks); }
// The value is input and output in one: the ticks go in and the time replaces them, so a caller
// that still needs the ticks keeps a copy.
int dxi_sysclock_ticks_to_time(std::uint64_t* value, std::uint32_t unit) {
    return request(kDxiCounterToTime, value, unit);
}
int dxi_sysclock_time_to_ticks(std::uint64_t* value, std::uint32_t unit) {
    return request(kDxiCounterFromTime, value, unit);
}

int dxi_PM_Rtc_Disable_Alarm() { return request(kDxiRtcDisableAlarm); }
int dxi_PM_Set_Rtc_Display_Mode(std::uint32_t mode) { return request(kDxiRtcSetDisplayMode, mode); }
int dxi_PM_Rtc_Read(pm_rtc_julian* record) { return request(kDxiRtcRead, record); }
int dxi_PM_Rtc_Alarm(std::uint32_t op, std::uint32_t alarm, pm_rtc_julian* record) {
    return request(kDxiRtcAlarm, op, alarm, record);
}
