#include "m2m/lwm2m/services/radio.h"

#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/modes.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kClosed = -1;
constexpr std::uint32_t kSupervisionMs = 10000;
constexpr std::uint8_t kRadioOn = 0, kRadioOff = 1;  // operating modes

// Under the common mutex
struct {
    int clock = kClosed;
    std::uint16_t minutes = 0;
    std::uint32_t start = 0, end = 0;  // seconds of the time of day; 0: there is no deadline
    Timer* timer = nullptr;
    Task task = nullptr;  // that the timer works for
} g;

template <typename Step>
int locked(const char* caller, Step step) {
    Guard guard(brant_lwm2m_common_mutex());
    if (!guard) {
        AGENT_TRACE(ERROR, "%s failed to get mutex", caller);
        return kFailed;
    }
    const int result = step();
    if (guard.release()) return result;
    AGENT_TRACE(ERROR, "%s failed to release mutex", caller);
    return kFailed;
}

int brant_lwm2m_utils_set_disable_radio_deadline(std::uint16_t minutes) {
    M2MB_RTC_TIMEVAL_T now;
    if (brant_lwm2m_utils_rtc_get_timeval(&now) != 0) return kFailed;
    g.start = now.seconds;
    g.end = g.start + 60u * minutes;
    return 0;
}

int stop_timer() {
    if (g.timer == nullptr) return 0;
    if (brant_lwm2m_utils_tmr_stop(g.timer) != 0) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_tmr_stop error!");
        return kFailed;
    }
    g.timer = nullptr;
    return 0;
}

void brant_lwm2m_utils_disable_radio_timer_cbk(Timer* timer, void* argument) {
    locked(__func__, [=] {
        if (timer != g.timer || argument != &g.task) {
            AGENT_TRACE(ERROR, "brant_lwm2m_utils_disable_radio_timer_cbk error!");
            return kFailed;
        }
        // The radio must come back also when the agent that switched it off has ended.
        const Task task = peek_task_index(g.task) != kTaskRecords ? g.task : nullptr;
        if (brant_lwm2m_utils_check_disable_radio_state(task) != kRadioDisabled) {
            return stop_timer();
        }
        if (brant_lwm2m_utils_tmr_restart(timer) == 0) return 0;
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_tmr_restart error!");
        return kFailed;
    });
}

int brant_lwm2m_utils_disable_radio_timer_start(Task task) {
    g.task = task != nullptr ? task : brant_lwm2m_task_self();
    return brant_lwm2m_utils_tmr_start(&g.timer, kSupervisionMs,
                                       brant_lwm2m_utils_disable_radio_timer_cbk, &g.task);
}

int begin_period(Task task) {
    if (brant_lwm2m_utils_set_disable_radio_deadline(g.minutes) != 0) return kFailed;
    return g.timer != nullptr ? 0 : brant_lwm2m_utils_disable_radio_timer_start(task);
}

int end_period() {
    g.start = g.end = 0;
    return stop_timer();
}

}  // namespace

int brant_lwm2m_utils_rtc_init() {
    return locked(__func__, [] {
        if (g.clock != kClosed) return kFailed;
        g.clock = m2mb_rtc_open("/dev/rtc0", 0);
        return g.clock != kClosed ? 0 : kFailed;
    });
}

int brant_lwm2m_utils_rtc_deinit() {
    return locked(__func__, [] {
        if (g.clock == kClosed) return kFailed;
        return m2mb_rtc_close(std::exchange(g.clock, kClosed)) == m2mb::kDeviceError ? kFailed : 0;
    });
}

int brant_lwm2m_utils_rtc_get_timeval(M2MB_RTC_TIMEVAL_T* out) {
    if (out == nullptr) return kBadArgument;
    return locked(__func__, [=] {
        if (g.clock == kClosed && brant_lwm2m_utils_rtc_init() != 0) return kFailed;
        const int result = m2mb_rtc_ioctl(g.clock, M2MB_RTC_GET_TIMEVAL, out);
        return result == m2mb::kDeviceError ? kFailed : 0;
    });
}

int brant_lwm2m_utils_set_disable_radio_period(Task task, std::uint16_t minutes) {
    return locked(__func__, [=] {
        g.minutes = minutes;
        if ((minutes != 0 ? begin_period(task) : end_period()) != 0) return kFailed;
        return brant_lwm2m_utils_set_operating_mode(task, minutes != 0 ? kRadioOff : kRadioOn, 0);
    });
}

int brant_lwm2m_utils_get_disable_radio_period(std::uint16_t* minutes) {
    if (minutes == nullptr) return kBadArgument;
    return locked(__func__, [=] {
        *minutes = g.minutes;
        return 0;
    });
}

int brant_lwm2m_utils_check_disable_radio_state(Task task) {
    return locked(__func__, [=]() -> int {
        if (g.start == 0 || g.end < g.start) return kNoRadioPeriod;
        M2MB_RTC_TIMEVAL_T now;
        if (brant_lwm2m_utils_rtc_get_timeval(&now) != 0) return kFailed;
        if (now.seconds < g.start) return kRadioClockSetBack;
        if (now.seconds < g.end) return kRadioDisabled;
        const int switched = brant_lwm2m_utils_set_disable_radio_period(task, 0);
        const int closed = brant_lwm2m_utils_rtc_deinit();
        if (switched != 0 || closed != 0) return kFailed;
        return kRadioPeriodOver;
    });
}
