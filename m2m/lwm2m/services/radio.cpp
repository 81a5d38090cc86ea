#include "m2m/lwm2m/services/radio.h"

#include <utility>

#include "core/kernel/start_thread.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/modes.h"
#include "m2m/m2mb/os/static_mutex.h"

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
    std::uint64_t end_ms = 0;   // 0: there is no period
    bool is_radio_off = false;  // the modem has agreed to the period
    Timer* timer = nullptr;     // as long as there is a period
    Task task = nullptr;        // that lends its handles
} g;

// Held while the modem is asked, which may take long. The common mutex may be taken within.
m2mb::StaticMutex g_switching;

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

int stop_timer() {
    if (g.timer == nullptr || brant_lwm2m_utils_tmr_stop(std::exchange(g.timer, nullptr)) == 0) {
        return 0;
    }
    AGENT_TRACE(ERROR, "brant_lwm2m_utils_tmr_stop error!");
    return kFailed;
}

bool is_over() { return Lwm2mCore_GetTickCountMs() >= g.end_ms; }

// Has the modem in the mode that the period asks for. What it refuses is the timer's to repeat.
int follow_period() {
    const ::Lock lock(g_switching);
    Guard guard(brant_lwm2m_common_mutex());
    if (g.end_ms == 0 || (g.is_radio_off && !is_over())) return 0;
    const std::uint64_t end_ms = g.end_ms;
    const std::uint8_t mode = is_over() ? kRadioOn : kRadioOff;
    // The radio must come back also when the agent that switched it off has ended.
    const Task task = peek_task_index(g.task) != kTaskRecords ? g.task : nullptr;
    guard.release();
    if (brant_lwm2m_utils_set_operating_mode(task, mode, 0) != 0) return kFailed;

    const Guard again(brant_lwm2m_common_mutex());
    g.is_radio_off = mode == kRadioOff;
    if (g.is_radio_off || g.end_ms != end_ms) return 0;
    g.end_ms = g.minutes = 0;
    return stop_timer();
}

void supervise(void* timer) {
    if (follow_period() != 0) AGENT_TRACE(ERROR, "The radio's mode is not set yet");
    locked(__func__, [=] {
        if (timer != g.timer || brant_lwm2m_utils_tmr_restart(g.timer) == 0) return 0;
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_tmr_restart error!");
        return kFailed;
    });
}

// In a thread of its own: the other timers do not wait for the modem.
void brant_lwm2m_utils_disable_radio_timer_cbk(Timer* timer, void*) {
    constexpr std::uint16_t kPriority = 220;  // as the timers'
    constexpr std::uint32_t kStackBytes = 16 * 1024;
    kron_thread_t thread;
    if (start_thread(&thread, "LWM2M_Radio", kPriority, kStackBytes, supervise, timer) != 0)
        supervise(timer);
}

int begin_period(Task task, std::uint16_t minutes) {
    if (g.timer == nullptr &&
        brant_lwm2m_utils_tmr_start(&g.timer, kSupervisionMs,
                                    brant_lwm2m_utils_disable_radio_timer_cbk, nullptr) != 0) {
        return kFailed;
    }
    g.task = task != nullptr ? task : brant_lwm2m_task_self();
    g.minutes = minutes;
    g.end_ms = Lwm2mCore_GetTickCountMs() + std::uint64_t{60'000} * minutes;
    g.is_radio_off = false;
    return 0;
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
    const int begun = locked(__func__, [=] { return begin_period(task, minutes); });
    return begun == 0 ? follow_period() : kFailed;
}

int brant_lwm2m_utils_begin_disable_radio_period(Task task, std::uint16_t minutes) {
    Timer* timer = nullptr;
    const int begun = locked(__func__, [&] {
        const int result = begin_period(task, minutes);
        timer = g.timer;
        return result;
    });
    if (begun == 0) brant_lwm2m_utils_disable_radio_timer_cbk(timer, nullptr);
    return begun;
}

int brant_lwm2m_utils_get_disable_radio_period(std::uint16_t* minutes) {
    if (minutes == nullptr) return kBadArgument;
    return locked(__func__, [=] {
        *minutes = g.minutes;
        return 0;
    });
}

int brant_lwm2m_utils_check_disable_radio_state() {
    return locked(__func__,
                  []() -> int { return g.end_ms != 0 ? kRadioDisabled : kNoRadioPeriod; });
}
