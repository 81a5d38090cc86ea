#include <algorithm>

#include "platform/kernel/threads.h"

namespace kernel {
namespace {

struct TimerRecord final : Record {
    static constexpr Kind kKind = Kind::kTimer;

    ~TimerRecord() override { deadline_clear(deadline); }

    void (*expired)(std::uint32_t input) = nullptr;
    std::uint32_t input = 0;
    Ticks initial = 0;
    Ticks reload = 0;
    Ticks remaining = 0;  // of a timer that was stopped on its way
    Deadline deadline;
};

void start(TimerRecord& timer) {
    const Ticks ticks = timer.remaining != 0 ? timer.remaining : timer.initial;
    deadline_set(timer.deadline, tick_now() + std::max<Ticks>(ticks, 1));
}

// The function may change or delete its own timer.
void expire(void* owner) {
    auto& timer = *static_cast<TimerRecord*>(owner);
    timer.remaining = 0;
    if (timer.reload != 0) deadline_set(timer.deadline, timer.deadline.tick + timer.reload);
    hw::processor.masked = false;  // whatever the timer before it has left
    timer.expired(timer.input);
}

}  // namespace

Status timer_create(Timer* timer, const char* name, void (*expired)(std::uint32_t input),
                    std::uint32_t input, Ticks initial, Ticks reload, bool active,
                    std::size_t block_size) {
    const KernelCall call;
    if (expired == nullptr) return kNullArgument;
    auto owned = std::make_unique<TimerRecord>();
    TimerRecord& record = *owned;
    record.expired = expired;
    record.input = input;
    record.initial = initial;
    record.reload = reload;
    record.deadline.expired = expire;
    record.deadline.owner = &record;
    const Status status = enter(timer, std::move(owned), name, block_size);
    if (status == kSuccess && active) start(record);
    return status;
}

Status timer_delete(Timer* timer) {
    const KernelCall call;
    return remove_object<TimerRecord>(timer);
}

Status timer_activate(Timer* timer) {
    const KernelCall call;
    auto* record = find<TimerRecord>(timer);
    if (record == nullptr) return not_found(timer);
    if (record->deadline.is_set()) return kBadActivation;
    start(*record);
    return kSuccess;
}

Status timer_deactivate(Timer* timer) {
    const KernelCall call;
    auto* record = find<TimerRecord>(timer);
    if (record == nullptr) return not_found(timer);
    if (!record->deadline.is_set()) return kSuccess;
    record->remaining = std::max<Ticks>(deadline_remaining(record->deadline), 1);
    deadline_clear(record->deadline);
    return kSuccess;
}

Status timer_change(Timer* timer, Ticks initial, Ticks reload) {
    const KernelCall call;
    auto* record = find<TimerRecord>(timer);
    if (record == nullptr) return not_found(timer);
    if (record->deadline.is_set()) return kBadActivation;
    record->initial = initial;
    record->remaining = 0;
    record->reload = reload;
    return kSuccess;
}

Status timer_info(const Timer* timer, TimerInfo* info) {
    const KernelCall call;
    const auto* record = find<TimerRecord>(timer);
    if (record == nullptr) return not_found(timer);
    if (info == nullptr) return kNullArgument;
    const bool active = record->deadline.is_set();
    *info = {record->name, active,
             active ? deadline_remaining(record->deadline) : record->remaining, record->reload};
    return kSuccess;
}

}  // namespace kernel
