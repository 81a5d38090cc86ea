/*
 * Gives modules timers whose records are allocated on define and freed on undefine, so a pointer
 * is dead after the latter. Arguments are checked here, and the results of the timer service
 * become 0 or a negative code. Both ways to define share one function and differ in origin: an
 * image timer notifies from the image even on a module's behalf, a module's own timer notifies
 * that module. Starts check for room under the mutex, so a caller gets a failure where the plain
 * start would be fatal.
 */
#include "core/services/timer/dxi_timer.h"

#include <memory>
#include <new>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"
#include "core/services/timer/places.h"
#include "core/services/timer/schedule.h"

namespace {

// Stands in for a notification outside the table; `timer_define` does not know it and refuses.
constexpr std::uint32_t kInvalidType = 0xFF;
// Indexed by `dxi_timer_attr::notification`, so the order must follow kDxiTimerSilent,
// kDxiTimerSignal and kDxiTimerCallback.
constexpr std::uint32_t kTypes[] = {kTimerNotifyNone, kTimerNotifySignal, kTimerNotifyFunc1};

std::int32_t define(std::uint32_t origin, std::uint32_t module, timer_type** out,
                    const dxi_timer_attr* attr) {
    if (out == nullptr || attr == nullptr) return kDxiTimerBadArgument;
    void* block = heap::malloc(sizeof(timer_type));
    if (block == nullptr) return kDxiTimerNoMemory;
    // Owns the block until it is handed out, so a refused definition frees it and leaves `*out`
    // untouched.
    std::unique_ptr<timer_type, heap::Free> timer(new (block) timer_type{});
    // Must precede the definition, which keeps a module origin but resets the process id for
    // others.
    timer->origin = origin;

    const std::uint32_t type =
        attr->notification < std::size(kTypes) ? kTypes[attr->notification] : kInvalidType;
    timer_group_type& group = attr->group == 1 ? timer_default_group : timer_non_deferrable_group;
    const int result =
        timer_def_osal(timer.get(), &group, type, timer_target(attr->target), attr->data);
    if (result != kTimerOk) return kDxiTimerFailure;
    // Comes after the definition, which would have set an image timer's process id back to the
    // image.
    timer_for_module(timer.get(), module);
    *out = timer.release();
    return 0;
}

}  // namespace

std::int32_t dxi_timer_define(timer_type** out, const dxi_timer_attr* attr) {
    return define(kTimerOriginImage, dxi_calling_module(), out, attr);
}

std::int32_t dxi_timer_start(timer_type* timer, const dxi_timer_times* times) {
    if (timer == nullptr || times == nullptr || times->unit > units::kHours)
        return kDxiTimerBadArgument;
    // A timer that already has its entry can be started again even when no other is free.
    return timer_try_set_64(timer, times->time, times->reload, times->unit) == kTimerOk
               ? 0
               : kDxiTimerFailure;
}

std::int32_t dxi_timer_stop(timer_type* timer) {
    if (timer == nullptr) return kDxiTimerBadArgument;
    return timer_stop(timer, 0, nullptr) == kTimerOk ? 0 : kDxiTimerFailure;
}

std::int32_t dxi_timer_undefine(timer_type* timer) {
    if (timer == nullptr) return kDxiTimerBadArgument;
    // Asked first, because undefining wipes the record that holds the answer.
    const bool running = timer_is_running(timer);
    // Takes the record out of the schedule and the waiting callbacks, which point to it; freeing
    // the block before that would leave those pointers dangling.
    timer_undef(timer);
    heap::free(timer);
    return running ? 0 : kDxiTimerNotRunning;
}

std::int32_t dxi_timer_get_info(timer_type* timer, std::uint32_t selector, std::uint32_t unit,
                                std::uint64_t* out) {
    if (timer == nullptr || out == nullptr) return kDxiTimerBadArgument;
    Lock lock(timer_mutex);  // it does not expire between the questions
    // Comes before the selector is judged, so a bad selector on a stopped timer gives -4 and not
    // -8.
    if (!timer_is_running(timer)) return kDxiTimerNothingToTell;
    if (selector > kDxiTimerRemaining) return kDxiTimerBadSelector;
    // Answered before the unit is checked, since a count of the system counter does not depend on
    // it.
    if (selector == kDxiTimerExpiry) {
        *out = timer_get_expiry_64(timer, 0);
        return 0;
    }
    if (unit > units::kHours) return kDxiTimerBadArgument;
    *out = selector == kDxiTimerDuration ? timer_get_duration(timer, unit)
                                         : timer_get_remaining_64(timer, unit);
    return 0;
}

std::int32_t dxi_timer_sleep(std::uint64_t time, std::uint32_t unit, bool non_deferrable) {
    if (unit > units::kHours) return kDxiTimerBadArgument;
    // 0 means that the thread is not a module's; the image's sleep then has no failure to report.
    if (const std::uint32_t module = dxi_calling_module()) {
        return timer_sleep_for_module(module, time, unit, non_deferrable) ? 0 : kDxiTimerFailure;
    }
    timer_sleep(time, unit, non_deferrable);
    return 0;
}

std::int32_t dxi_timer_start_absolute(timer_type* timer, std::uint64_t expiry) {
    if (timer == nullptr || expiry == 0) return kDxiTimerBadArgument;
    Lock lock(timer_mutex);  // nobody takes the last entry meanwhile
    // The order matters: without room the start is not attempted, as it would be fatal for an
    // image timer.
    const bool is_armed = timer_has_room(*timer) && timer_set_absolute(timer, expiry) == kTimerOk;
    return is_armed ? 0 : kDxiTimerFailure;
}

std::int32_t dxi_timer_define_own(std::uint32_t module, timer_type** out,
                                  const dxi_timer_attr* attr) {
    return define(kTimerOriginModule, module, out, attr);
}
