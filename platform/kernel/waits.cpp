#include <algorithm>

#include "platform/kernel/mutexes.h"

namespace kernel {
namespace {

// Of each urgency: how often the last ready thread has given less urgent ones their turn.
std::array<std::uint32_t, ReadyThreads::kNone> rests;

// The more threads do so in turn, the longer each does: others get most of the time.
Ticks modest_ticks() {
    Ticks ticks = 5;
    for (Thread* thread = thread_next(nullptr); thread != nullptr; thread = thread_next(thread)) {
        if (find<ThreadRecord>(thread)->modest.is_set()) ticks += 2;
    }
    return ticks;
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
    const std::uint32_t urgency = std::max(self.urgency, self.served_at);
    std::uint32_t& all_rest = rests[urgency];
    const std::uint32_t before = all_rest;
    if (scheduler.ready.top() > urgency) ++all_rest;
    leave();
    if (all_rest != before) ++self.rest_count;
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

void yield_to_all() {
    const KernelCall call;
    ThreadRecord& self = *scheduler.running;
    if (self.urgency != self.priority) {
        ++rests[self.urgency];  // for those who wait for its mutexes
        deadline_set(self.modest, tick_now() + modest_ticks());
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
