#include "core/services/timer/dxi_timer.h"

#include <memory>
#include <new>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"

namespace {

constexpr std::uint32_t kInvalidType = 0xFF;
constexpr std::uint32_t kTypes[] = {kTimerNotifyNone, kTimerNotifySignal, kTimerNotifyFunc1};
constexpr std::uint32_t kLastUnit = 5;

}  // namespace

std::int32_t dxi_timer_define(timer_type** out, const dxi_timer_attr* attr) {
    if (out == nullptr || attr == nullptr) return kDxiTimerBadArgument;
    void* block = heap::malloc(sizeof(timer_type));
    if (block == nullptr) return kDxiTimerNoMemory;
    std::unique_ptr<timer_type, heap::Free> timer(new (block) timer_type{});

    const std::uint32_t type =
        attr->notification < std::size(kTypes) ? kTypes[attr->notification] : kInvalidType;
    timer_group_type& group = attr->group == 1 ? timer_default_group : timer_non_deferrable_group;
    const int result =
        timer_def_osal(timer.get(), &group, type, timer_target(attr->target), attr->data);
    if (result != kTimerOk) return kDxiTimerFailure;
    timer_for_module(timer.get(), dxi_calling_module());
    *out = timer.release();
    return 0;
}

std::int32_t dxi_timer_start(timer_type* timer, const dxi_timer_times* times) {
    if (timer == nullptr || times == nullptr || times->unit > kLastUnit)
        return kDxiTimerBadArgument;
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
    const bool running = timer_is_running(timer);
    timer_undef(timer);
    heap::free(timer);
    return running ? 0 : kDxiTimerNotRunning;
}
