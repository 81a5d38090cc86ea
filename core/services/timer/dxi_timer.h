// Timers as customer modules have them: their records lie in the firmware's heap. These are the
// forms for callers inside the image.
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"

inline constexpr std::int32_t kDxiTimerFailure = -1;
inline constexpr std::int32_t kDxiTimerBadArgument = -2;
inline constexpr std::int32_t kDxiTimerNoMemory = -3;
inline constexpr std::int32_t kDxiTimerNotRunning = -13;

// Modules fill these records too.
struct dxi_timer_attr {
    std::uint32_t group;         // 1: the default group, else the one that is never deferrable
    std::uint32_t notification;  // 0 none, 1 signal, 2 callback
    std::uint32_t target;        // the address of the signal or callback
    std::uint32_t data;          // the signal's mask or the callback's argument
};
static_assert(sizeof(dxi_timer_attr) == 16);

struct dxi_timer_times {
    alignas(8) std::uint64_t time;
    alignas(8) std::uint64_t reload;
    std::uint32_t unit;  // as in timer.h
};
static_assert(sizeof(dxi_timer_times) == 24);

// What is defined in a module's thread runs on that module's behalf.
std::int32_t dxi_timer_define(timer_type** out, const dxi_timer_attr* attr);
// -1 also when no timer is free, or none is left to that module.
std::int32_t dxi_timer_start(timer_type* timer, const dxi_timer_times* times);
std::int32_t dxi_timer_stop(timer_type* timer);
std::int32_t dxi_timer_undefine(
    timer_type* timer);  // -13 when it was not running; gone in any case
