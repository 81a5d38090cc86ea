/*
 * Implements events that wake one waiting thread per signal and remember a single signal when none
 * waits. A thread takes one of the event's four waiter slots, sleeps on the kernel signal of that
 * slot, and reads from its state whether a signal or the timer woke it. Both go through wake under
 * BusLock, so the first of them decides. An event must be allocated before it is used.
 */
#include "core/wiredconnectivity/hsusb/os/events.h"

#include <algorithm>

#include "core/kernel/signals.h"
#include "core/kernel/threads.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"

namespace {

constexpr std::uint32_t kWoken = 1;

enum class State : std::uint8_t { kFree, kWaits, kTimedOut, kSignalled };

struct Waiter {
    State state;
    struct Event* event;  // null until its signal is made
    kron_signal_t signal;
    hsu_timer timer;
};

struct Event {
    bool is_used;
    std::int32_t count;  // 1: signalled; negative: so many wait
    std::uint32_t next_waiter;
    std::array<Waiter, 4> waiters;
};
std::array<Event, 2> events;
std::uint32_t time_outs = 0;

Event& used_event(std::uint32_t index) {
    HSU_ASSERT(index < events.size() && events[index].is_used);
    return events[index];
}

void trace(std::uint32_t index, hsu::TracePoint point) {
    if (index == 0) hsu::record_thread_event(point, events[0].count);
}

// The caller holds BusLock. The count goes up because one thread fewer waits, and the reason is
// stored before the signal because the thread reads it on waking.
void wake(Waiter& waiter, State why) {
    ++waiter.event->count;
    waiter.state = why;
    kron_signal_set(&waiter.signal, kWoken);
}

void on_time_out(void* argument) {
    const hsu::BusLock lock;
    auto& waiter = *static_cast<Waiter*>(argument);
    // If a signal came first, the slot no longer waits and the time-out is ignored.
    if (waiter.state == State::kWaits) wake(waiter, State::kTimedOut);
}

// Null: the event was signalled, and is no longer.
Waiter* begin_wait(Event& event) {
    const hsu::BusLock lock;
    // 1 becomes 0 and the caller goes on at once; 0 becomes -1 and the caller waits. A fifth
    // waiting thread is fatal.
    if (event.count-- >= 1) return nullptr;
    Waiter* waiter = std::ranges::find(event.waiters, State::kFree, &Waiter::state);
    HSU_ASSERT(waiter != event.waiters.end());
    waiter->state = State::kWaits;
    return waiter;
}

}  // namespace

bool hsu::events_are_free() { return std::ranges::none_of(events, &Event::is_used); }

int hsu_os_event_alloc(std::uint32_t* index) {
    Event* event = std::ranges::find(events, false, &Event::is_used);
    if (event == events.end()) return kUsbNoMemory;
    event->is_used = true;
    for (Waiter& waiter : event->waiters) {
        // waiter.event keeps its value through hsu_os_event_free, so the kernel signal is made
        // once and used again.
        if (waiter.event == nullptr) kron_signal_init(&waiter.signal);
        waiter.event = event;
    }
    *index = event - events.begin();
    return kUsbOk;
}

void hsu_os_event_free(std::uint32_t index) {
    Event& event = used_event(index);
    for (Waiter& waiter : event.waiters) {
        if (waiter.timer.slot != 0) hsu_timer_cancel(&waiter.timer);
        waiter.timer = {};
    }
    event.count = event.next_waiter = 0;
    event.is_used = false;
}

int hsu_os_event_wait(std::uint32_t index, std::uint32_t timeout_ms) {
    HSU_ASSERT(!kron_in_interrupt());
    Event& event = used_event(index);
    trace(index, hsu::kEventWait);
    Waiter* waiter = begin_wait(event);
    if (waiter == nullptr) return kUsbOk;
    if (timeout_ms != 0) {
        if (waiter->timer.slot == 0) {
            waiter->timer = hsu_timer_init(hsu::kEventTimer, kHsuTimerLocked, on_time_out, waiter);
        }
        hsu_timer_set(&waiter->timer, timeout_ms);
    }
    {
        // Whoever is to signal the event may need the giant lock first.
        const hsu::WithoutGiantLock unlocked;
        kron_signal_wait(&waiter->signal, kWoken, kSignalClear);
    }
    // Cancelled before the slot becomes free, so that an old time-out does not hit the next wait
    // in it.
    if (timeout_ms != 0) hsu_timer_cancel(&waiter->timer);
    const bool is_signalled = waiter->state == State::kSignalled;
    waiter->state = State::kFree;
    if (!is_signalled) ++time_outs;
    return is_signalled ? kUsbOk : kHsuTimedOut;
}

void hsu_os_event_signal(std::uint32_t index) {
    Event& event = used_event(index);
    trace(index, hsu::kEventSignal);
    const hsu::BusLock lock;
    HSU_ASSERT(event.count <= 1);
    // Nobody waits: the signal is kept for the next wait, and a second one adds nothing.
    if (event.count >= 0) {
        event.count = 1;
        return;
    }
    // The search starts behind the slot woken last, so the waiters take turns. With two waiting,
    // one wakes and the count goes from -2 to -1.
    for (std::size_t tried = 0; tried < event.waiters.size(); ++tried) {
        Waiter& waiter = event.waiters[event.next_waiter];
        event.next_waiter = (event.next_waiter + 1) % event.waiters.size();
        if (waiter.state == State::kWaits) return wake(waiter, State::kSignalled);
    }
    HSU_ASSERT(false);
}
