/*
 * Keeps a doubly linked list without allocating: adding and removing take constant time, while
 * counting and the search by urgency walk all of it. Adding overwrites a thread's links, so it
 * must have left its former list.
 */
#include "platform/kernel/thread_list.h"

#include "platform/kernel/scheduler.h"

namespace kernel {

std::uint32_t ThreadList::size() const {
    std::uint32_t count = 0;
    for (const ThreadRecord* thread = first_; thread != nullptr; thread = thread->next) ++count;
    return count;
}

void ThreadList::push_back(ThreadRecord& thread) {
    thread.next = nullptr;
    thread.previous = last_;
    (last_ != nullptr ? last_->next : first_) = &thread;
    last_ = &thread;
}

void ThreadList::push_front(ThreadRecord& thread) {
    thread.previous = nullptr;
    thread.next = first_;
    (first_ != nullptr ? first_->previous : last_) = &thread;
    first_ = &thread;
}

// The thread must be in this very list. With both links null it counts as the sole member, and
// first_ and last_ become null.
void ThreadList::remove(ThreadRecord& thread) {
    (thread.previous != nullptr ? thread.previous->next : first_) = thread.next;
    (thread.next != nullptr ? thread.next->previous : last_) = thread.previous;
    thread.next = thread.previous = nullptr;
}

ThreadRecord* ThreadList::most_urgent() const {
    ThreadRecord* best = first_;
    for (ThreadRecord* thread = first_; thread != nullptr; thread = thread->next) {
        // Strictly less, so the earlier of two equals wins: urgencies 5, 3, 3 give the second
        // thread.
        if (thread->urgency < best->urgency) best = thread;
    }
    return best;
}

void ThreadList::prioritise() {
    ThreadRecord* best = most_urgent();
    // Also catches the empty list, where both are null.
    if (best == first_) return;
    remove(*best);
    push_front(*best);
}

}  // namespace kernel
