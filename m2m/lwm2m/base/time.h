// The agent's clocks and timers, and the task on which their callbacks run.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/os.h"

namespace lwm2m {

struct Timer;
// May wait, and may restart or stop its timer. All share one task, so others wait meanwhile.
using TimerCallback = void (*)(Timer* timer, void* argument);

// For callbacks that must not wait: has that task run `work`, in the order of these calls. False:
// no memory.
[[nodiscard]] bool defer(void (*work)(void* argument), void* argument);

struct TimeValue {
    std::uint32_t seconds;
    std::uint32_t milliseconds;
};

}  // namespace lwm2m

// ---- For time-outs: starts at the time of day, and then goes on whoever sets the clock

std::uint64_t Lwm2mCore_GetTickCountMs();
void brant_lwm2m_time_now(lwm2m::TimeValue* out);
std::uint32_t brant_lwm2m_time_seconds(std::uint32_t* out);  // `out` may be null

namespace lwm2m {

inline constexpr std::uint64_t kModemPatienceMs = 120'000;
// Repeats a step that needs the modem, whose services may come late, for so long. False: in vain.
template <typename Step>
bool patiently(std::uint64_t limit_ms, Step step) {
    constexpr std::uint32_t kPauseMs = 5000;
    for (const std::uint64_t end_ms = Lwm2mCore_GetTickCountMs() + limit_ms; !step();) {
        if (Lwm2mCore_GetTickCountMs() >= end_ms) return false;
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kPauseMs));
    }
    return true;
}

}  // namespace lwm2m

// ---- The time of day, in milliseconds since 1970. Opens the clock device, which needs the modem

int brant_lwm2m_utils_rtc_now_ms(std::uint64_t* out);
// 0 when the clock has been set back behind the start.
int brant_lwm2m_utils_rtc_elapsed_ms(std::uint64_t start_ms, std::uint64_t* out);

// ---- Timers, which expire once. One that has expired is there until it is stopped.

// `*out` is null. When another task has started one there meanwhile, that one stays.
int brant_lwm2m_utils_tmr_start(lwm2m::Timer** out, std::uint32_t period_ms,
                                lwm2m::TimerCallback callback, void* argument);
// After either, an expiry that was on its way calls nobody.
int brant_lwm2m_utils_tmr_restart(lwm2m::Timer* timer);  // the whole period, from now
int brant_lwm2m_utils_tmr_stop(lwm2m::Timer* timer);     // deletes it
