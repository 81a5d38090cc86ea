// Timers in microseconds, below those of os.h. Callbacks run in the system's timer task and must
// not wait; they may delete their timer. Another task that deletes it waits until its callback has
// returned, so it holds nothing that the callback waits for. A customer module's run in a task of
// its own; while one of them waits there, its timer expires every millisecond at most.
//
// A timer is made like the objects of os.h, from an attribute object that `m2mb_hwTmr_init` frees
// in any case.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/os/os.h"

enum M2MB_HWTMR_RESULT : std::uint32_t {
    M2MB_HWTMR_SUCCESS = 0,
    M2MB_HWTMR_NULL_ARGUMENT = 2,  // also a selector that is out of its place
    M2MB_HWTMR_NO_MEMORY = 3,
    // Settings of a running timer
    M2MB_HWTMR_RESTART_FIXED = 9,
    M2MB_HWTMR_CALLBACK_FIXED = 10,
    M2MB_HWTMR_ARGUMENT_FIXED = 11,
    M2MB_HWTMR_PERIOD_FIXED = 12,
    M2MB_HWTMR_INVALID = 14,  // a deleted or foreign timer, or an unknown selector
    M2MB_HWTMR_FAILED = 15,   // the timer service refused: no timer is free, or it did not run
    M2MB_HWTMR_BAD_OBJECT = 16,
    // 17 to 26: its other errors
    M2MB_HWTMR_ZERO_PERIOD = 23,
    M2MB_HWTMR_NOT_STARTED = 27,
    M2MB_HWTMR_STOPPED = 28,
    M2MB_HWTMR_UNKNOWN = 255,
};

enum M2MB_HWTMR_SEL : std::uint32_t {
    M2MB_HWTMR_SEL_CMD_CREATE_ATTR = 0,
    M2MB_HWTMR_SEL_CMD_DEL_ATTR = 1,
    M2MB_HWTMR_SEL_CMD_CALLBACK = 4,
    M2MB_HWTMR_SEL_CMD_ARGUMENT = 5,
    M2MB_HWTMR_SEL_CMD_TICKS = 6,   // the period in ticks of 10.185 ms
    M2MB_HWTMR_SEL_CMD_PERIOD = 8,  // in microseconds, at least 100
    M2MB_HWTMR_SEL_CMD_AUTO_RESTART = 9,
    M2MB_HWTMR_SEL_CMD_AUTO_START = 10,
    // Timers only
    M2MB_HWTMR_SEL_CMD_STATE = 11,
};

enum M2MB_HWTMR_STATE : std::uint8_t {
    M2MB_HWTMR_CREATED = 0,
    M2MB_HWTMR_RUNNING = 1,
    M2MB_HWTMR_EXPIRED = 2,  // or stopped
    M2MB_HWTMR_DELETED = 3,
};

struct M2MB_HWTMR_T;
using M2MB_HWTMR_CALLBACK = void (*)(M2MB_HWTMR_T* timer, void* argument);

inline constexpr std::uint32_t kHwTmrAttrTag = 0x544D4857;
inline constexpr std::uint32_t kHwTmrTag = 0x4857544D;

// Both records are the same in the firmware and in customer modules.
struct M2MB_HWTMR_ATTR_T {
    std::uint32_t tag;
    M2MB_HWTMR_CALLBACK callback;
    void* argument;
    std::uint32_t period;
    std::uint8_t reserved;
    std::uint8_t auto_restart;
    std::uint8_t auto_start;
    std::uint8_t long_period;  // bit 0: `period_high` counts
    std::uint32_t period_high;
};
static_assert(sizeof(M2MB_HWTMR_ATTR_T) == 24);

struct M2MB_HWTMR_T {
    std::uint32_t tag;
    M2MB_HWTMR_CALLBACK callback;
    std::uint32_t period;
    void* argument;
    void* service;  // the timer below
    M2MB_HWTMR_STATE state;
    std::uint8_t auto_restart;
    std::uint8_t auto_start;
    std::uint8_t long_period;
    std::uint32_t period_high;
};
static_assert(sizeof(M2MB_HWTMR_T) == 28 && offsetof(M2MB_HWTMR_T, period_high) == 24);

M2MB_HWTMR_RESULT m2mb_hwTmr_setAttrItem(M2MB_HWTMR_ATTR_T** attr, std::uint32_t count, ...);
M2MB_HWTMR_RESULT m2mb_hwTmr_init(M2MB_HWTMR_T** out, M2MB_HWTMR_ATTR_T** attr);
M2MB_HWTMR_RESULT m2mb_hwTmr_deinit(M2MB_HWTMR_T* timer);
M2MB_HWTMR_RESULT m2mb_hwTmr_start(M2MB_HWTMR_T* timer);  // a running one starts anew
M2MB_HWTMR_RESULT m2mb_hwTmr_stop(M2MB_HWTMR_T* timer);
M2MB_HWTMR_RESULT m2mb_hwTmr_getItem(M2MB_HWTMR_T* timer, std::uint32_t selector,
                                     std::uint32_t* out);
// CALLBACK, ARGUMENT, TICKS, PERIOD and AUTO_RESTART while it does not run.
M2MB_HWTMR_RESULT m2mb_hwTmr_setItem(M2MB_HWTMR_T* timer, std::uint32_t selector,
                                     M2MB_OS_VALUE value);
M2MB_HWTMR_RESULT m2mb_hwTmr_time(std::uint64_t* ms);  // time of day

// Periods of 2^32 microseconds and more.
M2MB_HWTMR_RESULT m2mb_hwTmr_setAttrPeriod(M2MB_HWTMR_ATTR_T* attr, std::uint64_t period);
M2MB_HWTMR_RESULT m2mb_hwTmr_setPeriod(M2MB_HWTMR_T* timer, std::uint64_t period);
