/*
 * Gives mutexes to threads, lets an owner take the same one repeatedly, and lends it the urgency
 * of those who wait. Each thread heads a list of the mutexes it owns, which own() and disown()
 * keep up and settle_urgency() reads. A change among the waiters reaches the owner through
 * waiters_changed(), and from there the owner of whatever mutex that thread waits for in turn.
 */
#include "platform/kernel/mutexes.h"

#include <algorithm>

namespace kernel {
namespace {

// Code that runs before the first thread may take mutexes too.
ThreadRecord starting;

// Null while the depth is not zero, as nothing can be owned there: mutex_put() then refuses, and
// mutex_get() goes to wait_for() even if the mutex is free.
ThreadRecord* caller() {
    if (hw::processor.depth != 0) return nullptr;
    return scheduler.running != nullptr ? scheduler.running : &starting;
}

// The mutex must have no owner, or next_owned would be overwritten and the old owner's list
// broken.
void own(MutexRecord& mutex, ThreadRecord& thread) {
    mutex.owner = &thread;
    mutex.gets = 1;
    mutex.next_owned = thread.owned;
    thread.owned = &mutex;
}

// The mutex must be in its owner's list, since the search has no other end.
void disown(MutexRecord& mutex) {
    ThreadRecord& owner = *mutex.owner;
    MutexRecord** place = &owner.owned;
    while (*place != &mutex) place = &(*place)->next_owned;
    *place = mutex.next_owned;
    mutex.owner = nullptr;
    // At its own priority the thread has nothing lent to it that could be lost with this mutex.
    if (owner.urgency != owner.priority) settle_urgency(owner);
}

}  // namespace

// A deleted mutex must not stay in its owner's list, nor go on lending urgency.
MutexRecord::~MutexRecord() {
    if (owner != nullptr) disown(*this);
}

void MutexRecord::waiters_changed() {
    if (inherit && owner != nullptr) settle_urgency(*owner);
}

void pass_on(MutexRecord& mutex) {
    disown(mutex);
    // With inheritance the most urgent goes first, so no one left waiting has more urgency to lend
    // to the new owner.
    ThreadRecord* next = mutex.inherit ? mutex.waiters.most_urgent() : mutex.waiters.first();
    if (next == nullptr) return;
    own(mutex, *next);
    end_wait(*next, kSuccess);
}

// Starts from the thread's own priority and takes the lowest number among its waiters: an owner at
// 110 with a waiter at 90 gets 90. A modest thread gets the lowest priority whatever its mutexes.
void settle_urgency(ThreadRecord& thread) {
    const bool is_modest = thread.modest.is_set();
    std::uint32_t urgency = is_modest ? kLowestPriority : thread.priority;
    for (const MutexRecord* mutex = thread.owned; mutex != nullptr; mutex = mutex->next_owned) {
        const bool counts = mutex->inherit && !is_modest;
        const ThreadRecord* waiter = counts ? mutex->waiters.most_urgent() : nullptr;
        if (waiter != nullptr) urgency = std::min(urgency, waiter->urgency);
    }
    // Without a change, the chain of owners ends here.
    if (urgency == thread.urgency) return;
    thread.urgency = urgency;
    requeue(thread);
    if (thread.object != nullptr) thread.object->waiters_changed();
}

Status mutex_create(Mutex* mutex, const char* name, bool inherit, std::size_t block_size) {
    const KernelCall call;
    auto record = std::make_unique<MutexRecord>();
    record->inherit = inherit;
    return enter(mutex, std::move(record), name, block_size);
}

Status mutex_delete(Mutex* mutex) {
    const KernelCall call;
    return remove_object<MutexRecord>(mutex);
}

Status mutex_get(Mutex* mutex, Ticks wait) {
    const KernelCall call;
    auto* record = find<MutexRecord>(mutex);
    if (record == nullptr) return not_found(mutex);
    ThreadRecord* self = caller();
    if (self != nullptr && record->owner == nullptr) {
        own(*record, *self);
        return kSuccess;
    }
    if (self != nullptr && record->owner == self) {
        ++record->gets;
        return kSuccess;
    }
    // Whoever puts the mutex last makes the waiter its owner in pass_on(), so nothing is left to
    // take after a successful wait.
    return wait_for(*record, wait, kNotAvailable);
}

Status mutex_put(Mutex* mutex) {
    const KernelCall call;
    auto* record = find<MutexRecord>(mutex);
    if (record == nullptr) return not_found(mutex);
    ThreadRecord* self = caller();
    if (self == nullptr) return kBadCaller;
    if (record->owner != self) return kNotOwned;
    if (--record->gets == 0) pass_on(*record);
    return kSuccess;
}

Status mutex_prioritise(Mutex* mutex) {
    const KernelCall call;
    return prioritise_waiters<MutexRecord>(mutex);
}

Status mutex_info(const Mutex* mutex, ObjectInfo* info) {
    const KernelCall call;
    const auto* record = find<MutexRecord>(mutex);
    if (record == nullptr) return not_found(mutex);
    const bool owned = record->owner != nullptr;
    const Status status = describe(*record, owned ? record->gets : 0, info);
    if (status == kSuccess && owned) info->owner = record->owner->control();
    return status;
}

}  // namespace kernel
