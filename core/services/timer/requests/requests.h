// The requests of customer modules for timers (dxi_timer.h), the time and the counter
// (dxi_clock.h).
//
// A handle serves only the module that defined it, which may have 64; all go at its end. The target
// of a timer is the module's event flags or a function of its own. A reload below 1 ms is taken as
// 1 ms, and a time that the counter cannot reach is refused with -2.
//
// A module that wants callbacks first names a function that empties its queue. That one is called
// in the callback thread when a timer has expired; it fetches until -1 and calls what it gets. A
// timer is in the queue at most once, and a stop, a new start or its end takes it out.
#pragma once

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiTimerDefine = dxi::kTimerIds.first,  // out handle, `dxi_timer_attr`
    kDxiTimerStart,                          // handle, `dxi_timer_times`
    kDxiTimerStop,                           // handle
    kDxiTimerUndefine,                       // handle
    kDxiTimerInformation,                    // handle, selector, unit, out 64 bits
    kDxiTimerSleep,                          // low word, high word, unit, non-deferrable
    kDxiTimeGet,                             // type, out `dxi_time_value`
    kDxiTimerFetch,                          // out `dxi_timer_call`
    kDxiTimerCreateQueue,                    // function
};

enum : std::uint32_t {
    kDxiCounterRead = dxi::kSystemCounterIds.first,  // out 64 bits
    kDxiCounterToTime,                               // address of 64 bits, unit
    kDxiCounterFromTime,                             // likewise
};

extern const kron_dxi_handler dxi_timer_request;
extern const kron_dxi_handler dxi_counter_request;
