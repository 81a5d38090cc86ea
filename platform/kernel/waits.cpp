#include <algorithm>

#include "platform/kernel/mutexes.h"

namespace kernel {
namespace {

// The more threads yield to all in turn, the longer each does: others get most of the time.
Ticks modest_ticks() {
    Ticks ticks = 5;
    for (Thread* thread = thread_next(nullptr); thread != nullptr; thread = thread_next(thread)) {
        if (find<ThreadRecord>(thread)->modest.is_set()) ticks += 2;
    }
    return ticks;
}

// How urgent is what has worked for a thread that is woken now: the running one, or whoever worked
// for that one before, whichever is less urgent.
std::uint32_t working_at() {
    const ThreadRecord* self = scheduler.running;
    if (self == nullptr || hw::processor.depth != 0) return 0;
    return self->is_limited ? self->served_at : std::max(self->urgency, self->served_at);
}

Status block(ThreadState state, Ticks wait, Status late) {
    ThreadRecord& self = *scheduler.running;
    self.state = state;
    self.late = late;
    self.exact = wait != kForever && (wait & kExact) != 0;
    if (wait != kForever) deadline_set(self.deadline, tick_now() + delay(wait));
    rest();
    return self.result;
}

}  // namespace

void rest() {
    ThreadRecord& self = *scheduler.running;
    const std::uint32_t urgency = self.urgency;
    const std::uint64_t before = scheduler.turn;
    self.served_at = 0;
    leave();
    if (!self.is_limited || scheduler.last_turn_below(urgency) <= before) return;
    ++self.rest_count;
    const std::uint32_t least = std::max(urgency, self.served_at);
    if (scheduler.last_turn_below(least) > before) ++self.full_rest_count;
}

Status wait_for(Record& object, Ticks wait, Status late, void* request, bool in_front) {
    if (delay(wait) == 0) return late;
    if (scheduler.running == nullptr || hw::processor.depth != 0) return kBadWait;

    ThreadRecord& self = *scheduler.running;
    self.object = &object;
    self.request = request;
    if (in_front) {
        object.waiters.push_front(self);
    } else {
        object.waiters.push_back(self);
    }
    object.waiters_changed();
    return block(ThreadState::kWaiting, wait, late);
}

Status thread_sleep(Ticks ticks) {
    const KernelCall call;
    if (delay(ticks) == 0) return kSuccess;
    if (scheduler.running == nullptr || hw::processor.depth != 0) return kBadCaller;
    return block(ThreadState::kSleeping, ticks, kSuccess);
}

void yield_to_all(bool briefly) {
    const KernelCall call;
    ThreadRecord& self = *scheduler.running;
    if (self.urgency != kLowestPriority) {
        deadline_set(self.modest, tick_now() + (briefly ? 2 : modest_ticks()));
        settle_urgency(self);
    }
    yield();
    deadline_clear(self.modest);
    settle_urgency(self);
}

void drop_wait(ThreadRecord& thread) {
    deadline_clear(thread.deadline);
    thread.exact = false;
    Record* object = thread.object;
    if (object == nullptr) return;
    thread.object = nullptr;
    object->waiters.remove(thread);
    object->waiters_changed();
}

void end_wait(ThreadRecord& thread, Status result) {
    drop_wait(thread);
    thread.result = result;
    thread.served_at = working_at();
    if (thread.suspend_later) {
        thread.suspend_later = false;
        thread.state = ThreadState::kSuspended;
    } else {
        make_ready(thread);
    }
}

void end_all_waits(Record& object, Status result) {
    while (ThreadRecord* thread = object.waiters.first()) end_wait(*thread, result);
}

Status describe(const Record& record, std::uint32_t value, ObjectInfo* info) {
    if (info == nullptr) return kNullArgument;
    const ThreadRecord* first = record.waiters.first();
    *info = {record.name,
             value,
             nullptr,
             record.waiters.size(),
             first != nullptr ? first->control() : nullptr,
             0};
    return kSuccess;
}

}  // namespace kernel
