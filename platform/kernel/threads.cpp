/*
 * Creates threads and takes them through suspension, termination, reset and deletion. A new record
 * gets a host stack and a context that starts in thread_main, and make_ready passes it to the
 * scheduler. Returning from the entry function and being terminated both lead through end, which
 * withdraws the thread from lists, deadlines and mutexes. An ended thread keeps its record until
 * it is deleted, or is prepared afresh by a reset. Calls that change a thread hold a KernelCall
 * while they work.
 */
#include "platform/kernel/threads.h"

#include <utility>

#include "platform/kernel/mutexes.h"

namespace kernel {
namespace {

// All entered threads in order of creation, whatever their state. The links are separate from
// those of ThreadList, so a thread can be here and in a ready or wait list at once.
ThreadRecord* first_created;
ThreadRecord* last_created;
std::uint32_t created;

void append(ThreadRecord& thread) {
    thread.created_before = last_created;
    (last_created != nullptr ? last_created->created_after : first_created) = &thread;
    last_created = &thread;
    ++created;
}

bool has_ended(const ThreadRecord& thread) {
    return thread.state == ThreadState::kReturned || thread.state == ThreadState::kTerminated;
}

// The old state decides which list the thread must leave, so it is overwritten only afterwards.
// Mutexes are passed on until none is left, which relies on pass_on taking each one off the owned
// list.
void end(ThreadRecord& thread, ThreadState state) {
    if (thread.state == ThreadState::kReady) {
        unready(thread);
    } else {
        // Suspended threads come this way too, although they wait for nothing.
        drop_wait(thread);
    }
    thread.state = state;
    // prepare does not clear this, so a suspension still pending would otherwise outlive a reset.
    thread.suspend_later = false;
    deadline_clear(thread.modest);
    while (thread.owned != nullptr) pass_on(*thread.owned);

    if (&thread == scheduler.running) {
        end_running();
    } else {
        // Only for a thread that is not running. The running one may still be executing on its
        // stack, so end_running is called for it instead.
        stack_give(thread.stack);
    }
    thread.stack = {};

    // Taken out before the call, so one registration gives one notification, and the callback may
    // register anew without being overwritten. After a reset the notification has to be requested
    // again.
    if (auto notify = std::exchange(thread.notify, nullptr)) {
        const hw::InterruptContext context;
        notify(thread.control());
    }
}

// The first function on a new thread's stack. It has no caller to return to, so leave must not
// come back.
void thread_main() {
    settle();
    const ThreadSetup& setup = scheduler.running->setup;
    setup.entry(setup.input);
    end(*scheduler.running, ThreadState::kReturned);
    leave();
}

// As it is before its first run.
bool prepare(ThreadRecord& thread) {
    thread.stack = stack_take(thread.setup.stack_size);
    if (!thread.stack) return false;
    context_make(thread.context, thread.stack, thread_main);
    // Creation may make the thread ready right after this, but after a reset it stays suspended
    // until thread_resume.
    thread.state = ThreadState::kSuspended;
    // Starts from the thread's own priority; any urgency left from its earlier life is dropped.
    thread.urgency = thread.priority;
    thread.masked = false;
    thread.slice_left = 0;
    return true;
}

}  // namespace

// Goes over the threads twice: all waits are dropped before the first mutex is passed on, so that
// no thread is still waiting for one by then.
void forget_threads() {
    for (ThreadRecord* thread = first_created; thread != nullptr; thread = thread->created_after) {
        drop_wait(*thread);
        thread->state = ThreadState::kTerminated;
    }
    scheduler.ready = {};  // the end of a wait may have made others ready, or moved them
    while (first_created != nullptr) {
        while (first_created->owned != nullptr) pass_on(*first_created->owned);
        // The destructor moves first_created on to the next thread, and that is what brings this
        // loop to its end.
        records::remove(*first_created);
    }
}

// A record that enter refused was never appended. It has no predecessor, just like the first in
// the list, so only the comparison with first_created tells the two apart.
ThreadRecord::~ThreadRecord() {
    if (created_before == nullptr && first_created != this) return;  // never entered
    (created_before != nullptr ? created_before->created_after : first_created) = created_after;
    (created_after != nullptr ? created_after->created_before : last_created) = created_before;
    --created;
}

bool ThreadRecord::in_use() const { return !has_ended(*this); }

Status thread_create(Thread* thread, const ThreadSetup& setup, std::size_t block_size) {
    const KernelCall call;
    if (thread == nullptr || setup.entry == nullptr || setup.stack == nullptr) return kNullArgument;
    if (setup.priority > kLowestPriority) return kBadPriority;
    // Smaller numbers are more urgent, so a threshold may only match or sharpen the priority: with
    // priority 10, a threshold of 5 is accepted and 11 is refused.
    if (setup.threshold > setup.priority) return kBadThreshold;

    auto owned = std::make_unique<ThreadRecord>();
    ThreadRecord& record = *owned;
    record.setup = setup;
    record.priority = setup.priority;
    record.threshold = setup.threshold;
    record.slice = setup.time_slice;
    // The record lives on the heap, so this pointer stays good when its ownership moves into
    // enter.
    record.deadline.owner = &record;
    record.deadline.expired = [](void* waiting) {
        auto& late = *static_cast<ThreadRecord*>(waiting);
        end_wait(late, late.late);
    };
    record.modest.owner = &record;
    record.modest.expired = [](void* modest) {
        settle_urgency(*static_cast<ThreadRecord*>(modest));
    };
    if (!prepare(record)) return kNoMemory;
    // Copied because the record is given away in the next call, and a refusal must still give the
    // stack back.
    const HostStack stack = record.stack;
    const Status status = enter(thread, std::move(owned), setup.name, block_size);
    if (status != kSuccess) {
        stack_give(stack);
        return status;
    }
    append(record);
    if (setup.auto_start) make_ready(record);
    return kSuccess;
}

Status thread_resume(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    // The thread is still sleeping or waiting. Withdrawing the pending suspension is enough, and
    // its wait goes on.
    if (std::exchange(record->suspend_later, false)) return kSuccess;
    if (record->state != ThreadState::kSuspended) return kNotSuspended;
    make_ready(*record);
    return kSuccess;
}

Status thread_suspend(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (has_ended(*record)) return kNotSuspended;
    if (record->state == ThreadState::kSleeping || record->state == ThreadState::kWaiting) {
        // The wait is not cut short. The request is only noted, and thread_resume can still
        // withdraw it.
        record->suspend_later = true;
    } else if (record->state == ThreadState::kReady) {
        unready(*record);
        record->state = ThreadState::kSuspended;
        // Only a thread that suspends itself rests here. Inside an interrupt, running is merely
        // the thread that was interrupted, and the call has to return to the handler.
        if (record == scheduler.running && hw::processor.depth == 0) rest();
    }
    return kSuccess;
}

Status thread_terminate(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (has_ended(*record)) return kSuccess;
    // Worked out before end, which may change scheduler.running.
    const bool own = record == scheduler.running && hw::processor.depth == 0;
    end(*record, ThreadState::kTerminated);
    if (own) leave();
    return kSuccess;
}

Status thread_delete(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (!has_ended(*record)) return kNotDone;
    records::remove(*record);
    return kSuccess;
}

// Ending gave up the old stack, so a new one is needed. If there is none, the thread stays ended,
// and the reset can be tried again.
Status thread_reset(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (!has_ended(*record)) return kNotDone;
    return prepare(*record) ? kSuccess : kNoMemory;
}

void thread_relinquish() {
    const KernelCall call;
    if (scheduler.running != nullptr && hw::interrupts_open()) yield();
}

Status thread_wait_abort(Thread* thread) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (record->state != ThreadState::kSleeping && record->state != ThreadState::kWaiting) {
        return kNotWaiting;
    }
    end_wait(*record, kWaitAborted);
    return kSuccess;
}

Status thread_priority_change(Thread* thread, std::uint32_t priority, std::uint32_t* old) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (priority > kLowestPriority) return kBadPriority;
    if (old != nullptr) *old = record->priority;
    // The threshold follows, so it can never lie above the new priority. A threshold of its own
    // must be set again afterwards: priority 10 with threshold 5, changed to 8, becomes 8 and 8.
    record->priority = record->threshold = priority;
    settle_urgency(*record);
    requeue(*record);
    return kSuccess;
}

Status thread_threshold_change(Thread* thread, std::uint32_t threshold, std::uint32_t* old) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (threshold > record->priority) return kBadThreshold;
    if (old != nullptr) *old = record->threshold;
    record->threshold = threshold;
    requeue(*record);
    return kSuccess;
}

Status thread_slice_change(Thread* thread, Ticks slice, Ticks* old) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (old != nullptr) *old = record->slice;
    record->slice = slice;
    slice_changed(*record);
    return kSuccess;
}

Status thread_info(const Thread* thread, ThreadInfo* info) {
    const auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    if (info == nullptr) return kNullArgument;
    *info = {
        .name = record->name,
        .state = record->state,
        .run_count = record->run_count,
        .priority = record->priority,
        .threshold = record->threshold,
        .time_slice = record->slice,
        .stack = record->setup.stack,
        .stack_size = record->setup.stack_size,
        .remaining = deadline_remaining(record->deadline),
        .exact = record->exact,
    };
    return kSuccess;
}

// Replaces any earlier callback; null takes it away.
Status thread_exit_notify(Thread* thread, void (*notify)(Thread* thread)) {
    const KernelCall call;
    auto* record = find<ThreadRecord>(thread);
    if (record == nullptr) return not_found(thread);
    record->notify = notify;
    return kSuccess;
}

// Null inside an interrupt as well, even though a thread was running when it came.
Thread* current() {
    const bool in_thread = scheduler.running != nullptr && hw::processor.depth == 0;
    return in_thread ? scheduler.running->control() : nullptr;
}

std::uint32_t thread_count() { return created; }

// Null asks for the first thread. The result is null after the last one and also when the given
// thread is no longer known, so a walk ends early if its current thread is deleted.
Thread* thread_next(const Thread* after) {
    const ThreadRecord* next = first_created;
    if (after != nullptr) {
        const auto* record = find<ThreadRecord>(after);
        next = record != nullptr ? record->created_after : nullptr;
    }
    return next != nullptr ? next->control() : nullptr;
}

}  // namespace kernel
