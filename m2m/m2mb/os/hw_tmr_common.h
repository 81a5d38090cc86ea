// What the firmware and customer modules have in common of their timers. The period of a timer or
// of its attributes is in microseconds, in two words, of which the upper one counts when the record
// says so.
#pragma once

#include "m2m/m2mb/os/hw_tmr.h"

inline constexpr std::uint64_t kHwTmrShortestPeriod = 100;

template <typename Record>
std::uint64_t hw_tmr_load_period(const Record& record) {
    const std::uint64_t high = (record.long_period & 1) != 0 ? record.period_high : 0;
    return high << 32 | record.period;
}

template <typename Record>
void hw_tmr_store_period(Record& record, std::uint64_t period) {
    record.period = static_cast<std::uint32_t>(period);
    record.period_high = static_cast<std::uint32_t>(period >> 32);
    record.long_period = record.period_high != 0;
}

inline void hw_tmr_store_timer_period(M2MB_HWTMR_T& timer, std::uint64_t period) {
    hw_tmr_store_period(timer, period < kHwTmrShortestPeriod ? kHwTmrShortestPeriod : period);
}

inline void hw_tmr_fill(M2MB_HWTMR_T& timer, const M2MB_HWTMR_ATTR_T& attr) {
    timer.tag = kHwTmrTag;
    timer.callback = attr.callback;
    timer.argument = attr.argument;
    timer.auto_restart = attr.auto_restart;
    timer.auto_start = attr.auto_start;
    hw_tmr_store_timer_period(timer, hw_tmr_load_period(attr));
}

inline std::uint64_t hw_tmr_period_of_ticks(std::uint32_t ticks) {
    return static_cast<std::uint64_t>(ticks * m2mb_os_getSysTickDuration_ms() * 1000);
}

inline M2MB_HWTMR_RESULT hw_tmr_check(const M2MB_HWTMR_T* timer) {
    if (timer == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    return timer->tag == kHwTmrTag ? M2MB_HWTMR_SUCCESS : M2MB_HWTMR_INVALID;
}

// For the firmware only: the next expiry of a timer that runs comes after that time.
void hw_tmr_delay(M2MB_HWTMR_T& timer, std::uint32_t us);

// Below them the two differ: each brings these itself.

// A timer that does not run yet, from attributes with a period.
M2MB_HWTMR_RESULT hw_tmr_make(const M2MB_HWTMR_ATTR_T& attr, M2MB_HWTMR_T** out);
// TICKS, PERIOD and AUTO_RESTART; refuses other selectors.
M2MB_HWTMR_RESULT hw_tmr_set(M2MB_HWTMR_T& timer, std::uint32_t selector, std::uint32_t value);
