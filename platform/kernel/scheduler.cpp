/*
 * Picks the thread that runs, switches contexts and waits for events when nobody is ready. A
 * change such as `make_ready`, `unready` or the end of a slice does not switch by itself: it
 * updates `scheduler.ready` or `scheduler.limit`, and the switch follows once `settle` or
 * `switch_if_due` finds `ready.top()` below the limit. The running thread is kept out of the ready
 * lists, so one that gives way while still ready must be added again before `switch_to`. The loop
 * in `run` is the idle context, to which control returns when no thread is ready or `stop` was
 * called.
 */
#include "platform/kernel/scheduler.h"

#include <cstdlib>
#include <utility>

#include "platform/hw/clock.h"
#include "platform/kernel/threads.h"
#include "platform/log/log.h"

namespace kernel {

Scheduler scheduler;

namespace {

Context idle;    // that of `run`'s caller
HostStack dead;  // of a thread that has ended and still runs on it

enum class Phase : std::uint32_t { kBefore = 0xF0F0F0F0, kStarting = 0xF0F0F0F1, kRunning = 0 };
Phase phase = Phase::kBefore;

bool stopping;
int stop_status;
void (*at_switch)();

// A running thread that is no longer ready gets the highest limit, so that the next `settle`
// switches away from it even when nobody else is ready.
void refresh_limit() {
    const ThreadRecord& self = *scheduler.running;
    scheduler.limit = self.state == ThreadState::kReady ? self.limit() : Scheduler::kAnybody;
}

// Expiry only raises the limit. With level and urgency 10 it goes from 10 to 11, so a ready thread
// at 10 now passes `top() < limit`. A thread that its threshold lifts above its urgency keeps its
// limit.
Deadline slice{.expired = [](void*) {
    scheduler.running->slice_over = true;
    refresh_limit();
}};

void start_slice(ThreadRecord& thread) {
    thread.slice_over = false;
    if (thread.slice == 0) return;
    deadline_set(slice, tick_now() + (thread.slice_left != 0 ? thread.slice_left : thread.slice));
}

void pause_slice(ThreadRecord& thread) {
    // A thread that stopped being ready leaves 0 behind, which `start_slice` takes as a whole
    // slice.
    thread.slice_left = thread.state == ThreadState::kReady ? deadline_remaining(slice) : 0;
    deadline_clear(slice);
}

ThreadRecord* next_thread() { return stopping ? nullptr : scheduler.ready.take_first(); }

// Null: the idle kernel.
void switch_to(ThreadRecord* next) {
    ThreadRecord* self = scheduler.running;
    if (self != nullptr) {
        self->masked = hw::processor.masked;
        pause_slice(*self);
    }
    scheduler.running = next;
    scheduler.limit = Scheduler::kNobody;
    scheduler.count_turn(next != nullptr ? next->urgency : ReadyThreads::kNone);
    if (next != nullptr) {
        next->holds = true;
        ++next->run_count;
        start_slice(*next);
        refresh_limit();
        if (at_switch != nullptr) {
            // The hook runs behind a closed mask; the next thread's own mask is put in place after
            // it.
            hw::processor.masked = true;
            at_switch();
        }
    }
    hw::processor.masked = next != nullptr && next->masked;

    Context& from = self != nullptr ? self->context : idle;
    Context& to = next != nullptr ? next->context : idle;
    // The ended thread still stands on this stack, so it is handed over together with the context
    // to go to. `end_running` has already cleared `running`, so nothing is saved for that thread.
    if (dead) context_leave(std::exchange(dead, {}), to);
    if (&from != &to) context_switch(from, to);
}

// Only virtual time can tell that nothing will ever happen again.
[[noreturn]] void report_standstill() {
    log_line("kernel: no thread can ever run again");
    for (Thread* thread = thread_next(nullptr); thread != nullptr; thread = thread_next(thread)) {
        const ThreadRecord& record = *find<ThreadRecord>(thread);
        if (record.object == nullptr) continue;
        log_line("kernel: thread %s waits for %s", record.name, record.object->name);
    }
    std::abort();
}

std::uint64_t slept;

void wait_for_event() {
    deadlines_settle();
    const std::uint64_t before = hw::clock_now();
    if (!hw::wait_for_event()) report_standstill();
    slept += hw::clock_now() - before;
}

}  // namespace

void ReadyThreads::add(ThreadRecord& thread) {
    const std::uint32_t level = thread.level();
    thread.queued_level = level;
    if (thread.holds) {
        levels_[level].push_front(thread);
    } else {
        levels_[level].push_back(thread);
    }
    // Level 37 sets bit 5 of word 1 and bit 1 of the summary, so that `top` finds it with two bit
    // scans.
    words_[level / 32] |= 1u << level % 32;
    summary_ |= 1u << level / 32;
}

void ReadyThreads::remove(ThreadRecord& thread) {
    // The thread's level may have changed since `add`; the stored one tells which list it is in.
    const std::uint32_t level = thread.queued_level;
    levels_[level].remove(thread);
    if (!levels_[level].empty()) return;
    words_[level / 32] &= ~(1u << level % 32);
    if (words_[level / 32] == 0) summary_ &= ~(1u << level / 32);
}

ThreadRecord* ReadyThreads::take_first() {
    const std::uint32_t level = top();
    if (level == kNone) return nullptr;
    ThreadRecord* thread = levels_[level].first();
    remove(*thread);
    return thread;
}

void slice_changed(ThreadRecord& thread) {
    thread.slice_left = 0;
    if (&thread != scheduler.running) return;
    deadline_clear(slice);
    start_slice(thread);
    refresh_limit();
}

void make_ready(ThreadRecord& thread) {
    thread.state = ThreadState::kReady;
    if (&thread == scheduler.running) {
        refresh_limit();
    } else {
        thread.holds = false;
        scheduler.ready.add(thread);
    }
}

void unready(ThreadRecord& thread) {
    if (&thread == scheduler.running) {
        scheduler.limit = Scheduler::kAnybody;
    } else {
        scheduler.ready.remove(thread);
    }
}

void requeue(ThreadRecord& thread) {
    if (thread.state != ThreadState::kReady) return;
    if (&thread == scheduler.running) {
        refresh_limit();
    } else if (thread.queued_level != thread.level()) {
        scheduler.ready.remove(thread);
        scheduler.ready.add(thread);
    }
}

void end_running() {
    dead = scheduler.running->stack;
    deadline_clear(slice);
    scheduler.running = nullptr;
    scheduler.limit = Scheduler::kAnybody;
}

[[gnu::flatten]] void leave() {
    switch_to(next_thread());
    settle();
}

[[gnu::flatten]] void yield() {
    ThreadRecord& self = *scheduler.running;
    if (scheduler.ready.top() > self.urgency) {
        scheduler.count_turn(self.urgency);
        return;
    }
    // Without `holds` it is queued at its urgency and behind its equals, and its threshold no
    // longer keeps others away.
    self.holds = false;
    deadline_clear(slice);  // it starts again with a whole one
    scheduler.ready.add(self);
    leave();
}

[[gnu::flatten]] void switch_if_due() {
    // `switch_to` returns when this thread is scheduled again, perhaps much later, so interrupts
    // and the ready threads are looked at afresh.
    for (;;) {
        if (hw::processor.attention) hw::take_interrupts();
        if (!hw::interrupts_open() || scheduler.ready.top() >= scheduler.limit) return;
        ThreadRecord* self = scheduler.running;
        if (self != nullptr && self->state == ThreadState::kReady) {
            // Limit and level differ just when the slice is over and no threshold lifts the
            // thread: then it goes behind its equals, otherwise in front of them.
            self->holds = self->limit() == self->level();
            scheduler.ready.add(*self);
        }
        switch_to(next_thread());
    }
}

int run(const Hooks& hooks) {
    deadlines_start();
    phase = Phase::kStarting;
    if (hooks.before_scheduling != nullptr) hooks.before_scheduling();
    phase = Phase::kRunning;
    at_switch = hooks.at_switch;
    hw::processor.interrupted = switch_if_due;

    hw::take_interrupts();  // from here on, time that passes is noticed
    while (!stopping) {
        if (hw::processor.attention) hw::take_interrupts();
        if (ThreadRecord* next = next_thread()) {
            switch_to(next);
        } else if (!stopping) {
            wait_for_event();
        }
    }
    hw::processor.interrupted = nullptr;
    phase = Phase::kBefore;
    stopping = false;
    deadlines_stop();
    forget_threads();
    return stop_status;
}

void stop(int status) {
    stopping = true;
    stop_status = status;
    if (hw::processor.depth != 0) {
        // Also the interrupted thread goes no further once the handlers are done.
        if (scheduler.running != nullptr) scheduler.limit = Scheduler::kAnybody;
    } else if (scheduler.running != nullptr) {
        switch_to(nullptr);
    }
}

bool serve_at_idle() {
    const KernelCall call;
    if (scheduler.ready.top() == ReadyThreads::kNone) return hw::fire_at_idle();
    yield();
    return true;
}

void wait_for_interrupt() {
    // Waiting for an event would hold up a ready thread of the same or higher urgency, so that one
    // gets its turn instead.
    if (scheduler.running != nullptr && scheduler.ready.top() <= scheduler.running->urgency) {
        yield();
        return;
    }
    wait_for_event();
    settle();
}

Status power_collapse(std::uint32_t kind, std::uint32_t) {
    if (kind != 1 && kind != 2) return kBadOption;
    [[maybe_unused]] static const bool said =
        (log_line("kernel: a power collapse only waits for an interrupt"), true);
    wait_for_interrupt();
    return kSuccess;
}

std::uint64_t sleep_time() { return slept; }

std::uint32_t system_state() {
    return hw::processor.depth != 0 ? hw::processor.depth : static_cast<std::uint32_t>(phase);
}

}  // namespace kernel
