/*
 * Delivers the expiries of module timers, either as bits in the module's event flags or through a
 * queue of pending callbacks. The timer code reports arming, expiry and withdrawal through the
 * notifier at the end; the module's side creates its queue and fetches from it. The queues form
 * one chain, searched by module, and the timer mutex guards them all. They hold pointers to
 * timers, not copies, so a timer has to be withdrawn before its record goes.
 */
#include "core/services/timer/module_queue.h"

#include <algorithm>
#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"
#include "core/services/timer/schedule.h"

namespace {

// A timer is in it at most once, and leaves it before its record goes.
struct Queue {
    Queue* next;
    std::uint32_t module;
    void (*signal)();
    std::uint32_t count;
    const timer_type* due[kMostTimersOfModule];

    bool holds(const timer_type& timer) const { return std::count(due, due + count, &timer) != 0; }
    bool remove(const timer_type* timer) {
        // The rest keep their order: taking b from a, b, c leaves a, c and a count of 2, and 3
        // against 2 reports that it was there.
        const std::uint32_t left = std::remove(due, due + count, timer) - due;
        return std::exchange(count, left) != left;
    }
};
Queue* g_queues;  // under the timer mutex

// The link that leads to it, or the null link at the end.
Queue*& queue_of(std::uint32_t module) {
    // Walks the links rather than the queues, so the caller can append at the null link or unlink
    // a queue without knowing the one before it.
    Queue** link = &g_queues;
    while (*link != nullptr && (*link)->module != module) link = &(*link)->next;
    return *link;
}

void change_flags(const timer_type& timer, bool sets) {
    if (timer.notify.type != kTimerNotifySignal) return;
    dxi_change_module_flags(timer.process_id, timer.notify.sigs_obj, timer.notify.sigs, sets);
}

// Bits left from an earlier expiry are cleared, so that a set bit means an expiry since this
// start.
void armed(const timer_type& timer) { change_flags(timer, false); }

void expired(const timer_type& timer) {
    change_flags(timer, true);
    Queue* queue = queue_of(timer.process_id);
    if (timer.notify.type != kTimerNotifyFunc1 || queue == nullptr) return;
    // A timer that expires again before it is fetched keeps its one slot, so the module sees one
    // callback for both expiries. The signal below is called all the same.
    if (!queue->holds(timer) && queue->count < kMostTimersOfModule) {
        queue->due[queue->count++] = &timer;
    }
    queue->signal();
}

bool withdraw(const timer_type& timer) {
    Queue* queue = queue_of(timer.process_id);
    return queue != nullptr && queue->remove(&timer);
}

}  // namespace

bool timer_queue_create(std::uint32_t module, void (*signal)()) {
    Lock lock(timer_mutex);
    Queue*& queue = queue_of(module);
    // The reference is the chain's last link, so the assignment also appends the queue. Zeroed
    // memory gives it a null next and a count of 0. A queue that exists keeps its waiting timers
    // and only changes its signal.
    if (queue == nullptr) queue = static_cast<Queue*>(heap::calloc(1, sizeof(Queue)));
    if (queue == nullptr) return false;
    queue->module = module;
    queue->signal = signal;
    return true;
}

void timer_queue_delete(std::uint32_t module) {
    Lock lock(timer_mutex);
    Queue*& queue = queue_of(module);
    // The link moves on to the next queue before the old one is freed, so the chain stays whole.
    if (queue != nullptr) heap::free(std::exchange(queue, queue->next));
}

bool timer_queue_exists(std::uint32_t module) {
    Lock lock(timer_mutex);
    return queue_of(module) != nullptr;
}

bool timer_queue_fetch(std::uint32_t module, dxi_timer_call* call) {
    Lock lock(timer_mutex);
    Queue* queue = queue_of(module);
    if (queue == nullptr || queue->count == 0) return false;
    // Function and data are read from the timer's record at this moment, not at the expiry.
    const timer_type* oldest = queue->due[0];
    *call = {oldest->notify.func1, oldest->notify.data};
    return queue->remove(oldest);
}

const timer_module_notifier kTimerModuleNotifier{armed, expired, withdraw};
