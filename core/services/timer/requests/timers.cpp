/*
 * Answers the requests of customer modules for timers, sleeps, the time of day and the callback
 * queue. A request goes through serve to a table that ties its id to a function and says how each
 * argument is checked. The functions add the checks that depend on several values and hand the
 * work to the timer library. A module has to create its queue before it defines a timer with a
 * callback.
 */
#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "core/kernel/static_mutex.h"
#include "core/services/timer/module_queue.h"
#include "core/services/timer/requests/dxi_clock.h"
#include "core/services/timer/requests/requests.h"
#include "core/services/timetick/units.h"
#include "platform/hw/clock.h"

namespace {

using namespace dxi::arguments;

// With a faster one a module could keep the task `timer` busy.
constexpr std::uint64_t kShortestReload = hw::kCountsPerSecond / 1000;

// Held while a handle is used: no other thread undefines it meanwhile.
StaticMutex mutex;

std::uint64_t counts(std::uint64_t time, std::uint32_t unit) {
    return units::to_counts(time, unit, hw::kCountsPerSecond);
}

bool is_reachable(std::uint64_t time, std::uint32_t unit) {
    // The unit is checked first, so counts sees known units only. The strict comparison keeps the
    // expiry below kTimerNever, which stands for no expiry.
    return unit <= units::kHours && counts(time, unit) < kTimerNever - hw::clock_now();
}

// The limit equals the size of a module's queue, so each timer of the module finds a slot there.
constexpr dxi::Owned kTimers{[](std::uint32_t timer) {
                                 Lock lock(mutex);
                                 dxi_timer_undefine(reinterpret_cast<timer_type*>(timer));
                             },
                             {.most = kMostTimersOfModule}};
constexpr dxi::Owned kQueues{timer_queue_delete};  // the handle is the module

int define(timer_type** timer, const dxi_timer_attr* attr) {
    const std::uint32_t module = dxi_calling_module();
    if (attr->notification == kDxiTimerSignal) {
        const auto* flags = reinterpret_cast<const void*>(attr->target);
        // No bits are given, so the call changes nothing and only tells whether the flags are the
        // module's.
        if (!dxi_change_module_flags(module, flags, 0, true)) return dxi::kBadParameter;
    } else if (attr->notification == kDxiTimerCallback) {
        // Without a queue the expiries of this timer would be dropped without a word.
        if (!timer_queue_exists(module)) return dxi::kFailed;
        if (!kron_addr_in_module_code(attr->target)) return dxi::kBadParameter;
    }
    return dxi_timer_define_own(module, timer, attr);
}

int start(timer_type* timer, const dxi_timer_times* given) {
    dxi_timer_times times = *given;
    if (!is_reachable(times.time, times.unit) || !is_reachable(times.reload, times.unit)) {
        return dxi::kBadParameter;
    }
    // A reload of 0 means none and stays 0. One of 1 microsecond is about 19 counts, below the
    // 19,200 of a millisecond, and becomes 1000 microseconds. A whole millisecond or more is never
    // below the limit, so converting back cannot round to 0.
    if (times.reload != 0 && counts(times.reload, times.unit) < kShortestReload) {
        times.reload = units::from_counts(kShortestReload, times.unit, hw::kCountsPerSecond);
    }
    return dxi_timer_start(timer, &times);
}

int sleep(std::uint64_t time, std::uint32_t unit, std::uint32_t non_deferrable) {
    if (!is_reachable(time, unit)) return dxi::kBadParameter;
    return dxi_timer_sleep(time, unit, non_deferrable != 0);
}

int get_time(std::uint32_t type, dxi_time_value* time) {
    dxi_time_value now{};
    // The table lets null through to get this answer; other memory that is not the module's is
    // refused there with kFailed.
    if (time == nullptr) return dxi::kBadParameter;
    const int result = dxi_time_get_kernel(type, &now);
    // Copied only on success, so a refused request leaves the module's memory as it was.
    if (result == 0) *time = now;
    return result;
}

int fetch(dxi_timer_call* call) {
    return timer_queue_fetch(dxi_calling_module(), call) ? 0 : dxi::kFailed;
}

int create_queue(std::uint32_t function) {
    const std::uint32_t module = dxi_calling_module();
    const std::uint32_t signal = kron_module_callable(
        {.function = function, .dispatcher = 0, .clean_up = nullptr, .merges = true});
    if (signal == 0) return dxi::kBadParameter;
    // A second call finds the module adopted already and only replaces the signal. If the queue
    // then cannot be made, the module stays adopted, which does no harm: deleting a queue that
    // does not exist does nothing.
    if (!kQueues.is_own(module) && !kQueues.adopt(module)) return dxi::kNoMemory;
    return timer_queue_create(module, reinterpret_cast<void (*)()>(signal)) ? 0 : dxi::kNoMemory;
}

constexpr dxi::Row kRows[] = {
    dxi::row<define>(kDxiTimerDefine, opens(kTimers), in),
    dxi::row<start>(kDxiTimerStart, own(kTimers), in),
    dxi::row<dxi_timer_stop>(kDxiTimerStop, own(kTimers)),
    dxi::row<dxi_timer_undefine>(kDxiTimerUndefine, closes(kTimers).in_any_case()),
    dxi::row<dxi_timer_get_info>(kDxiTimerInformation, own(kTimers), value, value, out),
    dxi::row<sleep>(kDxiTimerSleep, value, value, value),
    dxi::row<get_time>(kDxiTimeGet, value, out.or_null().or_else(dxi::kFailed)),
    dxi::row<fetch>(kDxiTimerFetch, out),
    dxi::row<create_queue>(kDxiTimerCreateQueue, value),
};

std::int32_t refuse(dxi::Refusal why) {
    // Too many handles count as lack of room, so the 65th define is answered like a full heap.
    const bool lacks_room = why == dxi::Refusal::kTooMany || why == dxi::Refusal::kHeapFull;
    return lacks_room ? dxi::kNoMemory : dxi::kBadParameter;
}

constexpr dxi::Block kBlock{.rows = kRows, .answer = refuse};

std::int32_t serve(const dxi::Request& request) {
    // The ids up to this one work on timer handles and need the mutex from the lookup to the end
    // of the call. The later ones do without it; a sleep that held it would block the timer
    // requests of every module until it ended.
    if (request.id > kDxiTimerInformation) return kBlock(request);
    Lock lock(mutex);
    return kBlock(request);
}

}  // namespace

const kron_dxi_handler dxi_timer_request = dxi::handler<serve>;
