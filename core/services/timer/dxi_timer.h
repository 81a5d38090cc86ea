// Timers as customer modules have them: their records lie in the firmware's heap. The calls serve
// code in the image and, but for the last two, modules through their library (requests/requests.h).
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"

inline constexpr std::int32_t kDxiTimerFailure = -1;
inline constexpr std::int32_t kDxiTimerBadArgument = -2;
inline constexpr std::int32_t kDxiTimerNoMemory = -3;
inline constexpr std::int32_t kDxiTimerNothingToTell = -4;
inline constexpr std::int32_t kDxiTimerBadSelector = -8;
inline constexpr std::int32_t kDxiTimerNotRunning = -13;

enum : std::uint32_t { kDxiTimerSilent, kDxiTimerSignal, kDxiTimerCallback };
enum : std::uint32_t { kDxiTimerExpiry, kDxiTimerDuration, kDxiTimerRemaining };

// Modules fill these records too.
struct dxi_timer_attr {
    std::uint32_t group;         // 1: the default group, else the one that is never deferrable
    std::uint32_t notification;  // `kDxiTimerSilent` and its sisters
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

struct dxi_timer_call {
    timer_func1 function;
    std::uint32_t data;
};
static_assert(sizeof(dxi_timer_call) == 8);

// What is defined in a module's thread runs on that module's behalf.
std::int32_t dxi_timer_define(timer_type** out, const dxi_timer_attr* attr);
// -1 also when no timer is free, or none is left to that module.
std::int32_t dxi_timer_start(timer_type* timer, const dxi_timer_times* times);
std::int32_t dxi_timer_stop(timer_type* timer);
// -13 when it was not running; it is gone in any case.
std::int32_t dxi_timer_undefine(timer_type* timer);
// The expiry is a count of the system counter, the others are in the unit. -4 when it does not run.
std::int32_t dxi_timer_get_info(timer_type* timer, std::uint32_t selector, std::uint32_t unit,
                                std::uint64_t* out);
// -1 when the module whose thread it is ends meanwhile.
std::int32_t dxi_timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable);

// Expires once, at that count of the system counter, which is not 0.
std::int32_t dxi_timer_start_absolute(timer_type* timer, std::uint64_t expiry);
// The target lies in that module, and its expiries go there (module_queue.h).
std::int32_t dxi_timer_define_own(std::uint32_t module, timer_type** out,
                                  const dxi_timer_attr* attr);
