/*
 * Runs timer callbacks on a task of its own. Armed timers form a list sorted by due time; the task
 * sleeps on an event until the first is due or a timer is set, takes a due timer off the list and
 * calls back without the lock. BusLock guards the list and the changes of state.
 * hsu_os_core_timers_start must come before a timer is set, since setting one signals the event.
 */
#include <algorithm>

#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"

namespace {

// kArmedAgain means set while the callback runs: the timer is in no list until finish inserts it.
// kToBeDeleted means deleted while the callback runs.
enum State : std::uint8_t { kIdle, kRunning, kArmed, kArmedAgain, kToBeDeleted };

constexpr std::uint32_t kMinimumDelayMs = 2;

struct {
    bool runs = false;
    std::uint32_t task = 0;
    std::uint32_t event = 0;
    usb_core_timer* first = nullptr;  // the earliest
} g;

void unlink(usb_core_timer& timer) {
    usb_core_timer** link = &g.first;
    while (*link != nullptr && *link != &timer) link = &(*link)->next;
    if (*link != nullptr) *link = timer.next;
}

// Timers with equal times keep the order in which they were inserted.
void insert(usb_core_timer& timer) {
    usb_core_timer** link = &g.first;
    while (*link != nullptr && (*link)->due <= timer.due) link = &(*link)->next;
    timer.next = *link;
    *link = &timer;
}

std::int64_t in_ms(const usb_time& time) {
    return std::int64_t{time.seconds} * 1000 + time.microseconds / 1000;
}

void wait_for_first() {
    std::int64_t ms = 0;  // without limit
    if (const hsu::BusLock lock; g.first != nullptr) {
        ms = in_ms(g.first->due) - in_ms(hsu_os_time_of_day());
        if (g.first->has_minimum_delay) ms = std::max<std::int64_t>(ms, kMinimumDelayMs);
        // Zero must not reach the wait below, where it would mean no limit.
        if (ms <= 0) return;
    }
    hsu_os_event_wait(g.event, static_cast<std::uint32_t>(ms));
}

usb_core_timer* take_due() {
    const hsu::BusLock lock;
    usb_core_timer* timer = g.first;
    if (timer == nullptr || timer->due > hsu_os_time_of_day()) return nullptr;
    g.first = timer->next;
    timer->state = kRunning;
    return timer;
}

void finish(usb_core_timer& timer) {
    const hsu::BusLock lock;
    timer.state = timer.state == kArmedAgain ? kArmed : kIdle;
    if (timer.state == kArmed) insert(timer);
}

void serve(void*) {
    g.task = hsu_os_current_task();
    while (g.runs) {
        wait_for_first();
        if (usb_core_timer* timer = take_due()) {
            timer->callback(timer->argument);
            finish(*timer);
        }
    }
    // Freed by the task that waits on it, once it waits no more.
    hsu_os_event_free(g.event);
}

}  // namespace

int hsu_os_core_timers_start() {
    if (const int result = hsu_os_event_alloc(&g.event); result != kUsbOk) return result;
    g.runs = true;
    void* task;
    return hsu_os_task_create(serve, nullptr, &task);
}

void hsu_os_core_timers_stop() {
    // Cleared before the signal, so that the woken task sees it and leaves its loop.
    g.runs = false;
    hsu_os_event_signal(g.event);
}

void hsu_os_core_timer_set(usb_core_timer* timer, std::uint32_t ms) {
    const hsu::BusLock lock;
    if (timer->state == kToBeDeleted) return;
    timer->due = hsu_os_time_of_day(ms);
    if (timer->state == kRunning || timer->state == kArmedAgain) {
        timer->state = kArmedAgain;
        return;
    }
    unlink(*timer);
    insert(*timer);
    timer->state = kArmed;
    hsu_os_event_signal(g.event);
}

// If the callback is running, this returns after it has ended. The timer task itself does not
// wait, as it would be waiting for its own callback.
void hsu_os_core_timer_delete(usb_core_timer* timer) {
    {
        const hsu::BusLock lock;
        unlink(*timer);
        timer->state = timer->state == kIdle || timer->state == kArmed ? kIdle : kToBeDeleted;
    }
    while (timer->state == kToBeDeleted && hsu_os_current_task() != g.task) hsu_os_delay_ms(1);
}
