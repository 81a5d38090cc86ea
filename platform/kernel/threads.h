// Between the sources of the kernel: waits and what they do to threads.
#pragma once

#include "platform/kernel/scheduler.h"

namespace kernel {

// Of a wait given by a caller, without the mark.
inline Ticks delay(Ticks wait) { return wait == kForever ? kForever : wait & ~kExact; }

// The running thread waits for `object`, behind its other waiters. `request` is for whoever ends
// the wait. `late` is the result when the time is over, and at once when there is none.
Status wait_for(Record& object, Ticks wait, Status late, void* request = nullptr,
                bool in_front = false);

void end_wait(ThreadRecord& thread, Status result);
void end_all_waits(Record& object, Status result);
void drop_wait(ThreadRecord& thread);  // without making it ready

// After the end of `run`: nothing of its threads is left but what only their stacks refer to.
void forget_threads();

template <class R, class Block>
Status remove_object(Block* block) {
    auto* record = find<R>(block);
    if (record == nullptr) return not_found(block);
    end_all_waits(*record, kDeleted);
    records::remove(*record);
    return kSuccess;
}

template <class R, class Block>
Status prioritise_waiters(Block* block) {
    auto* record = find<R>(block);
    if (record == nullptr) return not_found(block);
    record->waiters.prioritise();
    return kSuccess;
}

// Fills in what is the same for every object.
Status describe(const Record& record, std::uint32_t value, ObjectInfo* info);

}  // namespace kernel
