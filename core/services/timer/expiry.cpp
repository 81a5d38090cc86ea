/*
 * Turns interrupts of the timer device into notifications. The interrupt handler notes the time,
 * disables the device and wakes the thread in `expiry_serve`, which takes due timers from the
 * schedule one by one and signals, calls or posts for each. What a notification needs is copied
 * out under the mutex, since the entry may be reused before it is delivered. `expiry_init` must
 * come before the thread starts serving, and the module notifier must be set before a timer of
 * module origin is armed, stopped or expires.
 */
#include "core/services/timer/expiry.h"

#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/history.h"
#include "core/services/timer/match.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/slave.h"
#include "core/services/timer/system_clock.h"
#include "core/systemdrivers/chip/interrupt_controller.h"

namespace {

constexpr std::uint32_t kInterrupt = 1;  // signal bits
constexpr std::uint32_t kStart = 2;

// Timers due within this span expire in the running pass instead of needing an interrupt of their
// own.
constexpr std::uint64_t kLookAhead = 1'920;          // counts: 100 microseconds
constexpr std::uint64_t kLongNotification = 19'200;  // 1 millisecond
constexpr std::uint64_t kLateInterrupt = 192'000;    // 10 milliseconds

DalDeviceHandle* interrupts;
kron_thread_t thread;
kron_signal_t signal;
// Written by the handler before it sets the signal, read by the thread after it has waited for it.
volatile std::uint64_t interrupt_time;
const timer_module_notifier* module_notifier;

// What an expired timer does, taken from its entry while the mutex is held.
struct Expired {
    // Followed only while the mutex is held. Where the mutex is released for the notification, it
    // is merely passed along, as the client may have reused the record.
    const timer_type* timer;
    timer_notification notify;
    bool notifies;
    bool use_slave;
    std::uint32_t slave;
    std::uint32_t process_id;
    timer_place* place;
    std::uint64_t elapsed_ms;
};

// Whether a timer in that state notifies when it is taken.
bool notifies(const timer_type& timer) {
    switch (timer.state) {
        case kTimerStateSet:
        case kTimerStateResumed:
            return true;
        case kTimerStateUndefined:
        case kTimerStateDefined:
        case kTimerStateExpired:
        case kTimerStateCleared:
        case kTimerStatePaused:
            return false;
        default:
            ERR_FATAL("timer.c", __LINE__, &timer, timer.state, 0);
    }
}

// Keeps the phase of the first expiry: periods that have passed meanwhile are dropped. So are
// those within the look-ahead, of a timer so fast that it would always be due.
std::uint64_t next_expiry(const timer_entry& entry, std::uint64_t now) {
    // For reloads up to the look-ahead. With reload 100, expiry 1'000 and now 1'250, `now` becomes
    // 3'170 and the next expiry 3'170 + 100 - 70 = 3'200, still a multiple of 100 after the first.
    if (entry.reload <= kLookAhead) now += kLookAhead;
    std::uint64_t next = entry.expiry + entry.reload;
    // A longer example: reload 19'200, expiry 100'000, now 150'000. 119'200 has passed, so it
    // becomes 150'000 + 19'200 - 11'600 = 157'600, three periods after the old expiry. The reload
    // must not be 0; `take` returns before that.
    if (next <= now) next = now + entry.reload - (now - entry.expiry) % entry.reload;
    // A sum below the old expiry has wrapped around.
    if (next >= entry.expiry && next < kTimerNever) return next;
    MSG(kMsgHigh, "the next expiry lies beyond all time");
    return kTimerNever;
}

void note(const timer_entry& entry, std::uint64_t now, std::uint32_t number) {
    // Indexed by the notification's type: 1, 4 and 8 give 1, 2 and 4, the others 0. Types past the
    // end, such as 32, give 0 as well.
    constexpr std::uint32_t kKinds[] = {0, 1, 0, 0, 2, 0, 0, 0, 4};
    const std::uint8_t type = entry.notify.type;
    timer_history.expiries.add({number, entry.client, now, entry.start, entry.expiry,
                                type < std::size(kKinds) ? kKinds[type] : 0, entry.slave_idx});
}

// Takes a due timer from the schedule and, with a reload, puts it back for the next period. Its
// caller holds the mutex.
Expired take(timer_entry& entry, std::uint64_t now) {
    timer_type& timer = *entry.client;
    const Expired expired = {
        .timer = &timer,
        .notify = entry.notify,
        .notifies = notifies(timer),
        .use_slave = entry.use_slave != 0,
        .slave = entry.slave_idx,
        .process_id = entry.notified_process,
        .place = entry.place,
        .elapsed_ms = timer_from_ticks(now - entry.start, 2),
    };
    // The copy must be complete by now: the state it judged is overwritten next, and the entry may
    // be given back.
    schedule_remove(entry);
    timer.state = kTimerStateExpired;
    if (entry.reload == 0) {
        // The client's handle is reset with this, so its callback finds the timer not running and
        // can start it again.
        entry_give(entry);
        return expired;
    }
    entry.expiry = next_expiry(entry, now);
    // The elapsed time passed to the next callback therefore counts from this expiry, not from
    // when the timer was armed.
    entry.start = now;
    schedule_add(entry);
    // Without this the state would stay expired, and the next period would pass without a
    // notification.
    timer.state = kTimerStateSet;
    return expired;
}

void call(const Expired& expired) {
    const timer_notification& notify = expired.notify;
    const bool missing =
        notify.type == kTimerNotifyFunc1 ? notify.func1 == nullptr : notify.func2 == nullptr;
    if (missing) ERR_FATAL("timer.c", __LINE__, expired.timer, notify.type, 0);
    // With a slave the callback is queued for another thread; without one it runs right here and
    // holds up the timers behind it.
    if (expired.use_slave) {
        slave_post(expired.slave, {expired.timer, notify, expired.elapsed_ms, expired.place});
    } else {
        timer_call(notify, expired.elapsed_ms);
    }
}

void notify_image(const Expired& expired) {
    const std::uint32_t type = expired.notify.type;
    // A type that passes this but matches neither line below notifies nobody.
    if (type == 2 || type == 16 || type > 63)
        ERR_FATAL("timer.c", __LINE__, expired.timer, type, 0);
    if (type == kTimerNotifySignal) kron_signal_set(expired.notify.sigs_obj, expired.notify.sigs);
    if (type == kTimerNotifyFunc1 || type == kTimerNotifyFunc2) call(expired);
}

void notify(const Expired& expired) {
    // A timer the image runs on a module's behalf counts as the image's here, since its entry
    // names the image as the notified process.
    const bool image = expired.process_id == kTimerImageProcess;
    const std::uint64_t start = timer_now();
    if (image) {
        notify_image(expired);
    } else {
        module_notifier->expired(*expired.timer);
    }
    // For a callback that goes to a slave this measures the posting, not the callback.
    const TimerHistory::Duration duration = {expired.timer, start, timer_now() - start};
    if (image) {
        timer_history.notifications.add(duration);
    } else {
        timer_history.module_notifications.add(duration);
    }
    if (duration.ticks > kLongNotification) {
        MSG(kMsgHigh, "a notification took %u ticks", std::uint32_t(duration.ticks));
    }
}

// What goes to the slave or to a module is posted with the mutex held: a stop finds the timer
// either armed or waiting there. All else may call anything.
void notify_held(const Expired& expired) {
    const std::uint32_t type = expired.notify.type;
    const bool calls = type == kTimerNotifyFunc1 || type == kTimerNotifyFunc2;
    const bool posts = (calls && expired.use_slave) || expired.process_id != kTimerImageProcess;
    if (posts) return notify(expired);
    // `expire_all` must hold the mutex just once for this to free it. Callbacks and signalled
    // threads can then arm and stop timers.
    kron_pimutex_unlock(&timer_mutex);
    notify(expired);
    kron_pimutex_lock(&timer_mutex);
}

// What is still due after as many expiries as there can be timers is left to the next pass.
void expire_all() {
    Lock lock(timer_mutex);
    match_begin_pass();
    for (std::uint32_t number = 0; number < kTimerEntries; ++number) {
        // Read anew in each round, since the notification before may have taken a while.
        const std::uint64_t now = timer_now();
        // Asked afresh each time because the schedule may have changed while the mutex was free. A
        // timer due in 1'000 counts is taken now, about 52 microseconds early.
        timer_entry* entry = schedule_due(now + kLookAhead);
        if (entry == nullptr) break;
        // Recorded before `take`, which changes the start and expiry or gives the entry away.
        note(*entry, now, number);
        const Expired expired = take(*entry, now);
        if (expired.notifies) notify_held(expired);
    }
    match_end_pass();
}

// Leaves the schedule to the thread, since the mutex cannot be waited for in an interrupt.
void on_interrupt(void*) {
    interrupt_time = timer_now();
    dal_call(timer_device, &SystemTimerInterface::enable, 0);
    kron_signal_set(&signal, kInterrupt);
}

void check_latency() {
    const std::uint64_t match = match_programmed();
    const std::uint64_t time = interrupt_time;
    // The differences are unsigned, so the order of the two times is settled before subtracting.
    if (time < match) {
        MSG(kMsgHigh, "the interrupt came %u ticks early", std::uint32_t(match - time));
    } else if (time - match > kLateInterrupt) {
        MSG(kMsgHigh, "the interrupt came %u ticks late", std::uint32_t(time - match));
    }
}

}  // namespace

void timer_notify_modules(const timer_module_notifier& notifier) { module_notifier = &notifier; }

// True when a notification was still waiting and is now gone, which `stop` reports as time left.
// The origin decides which of the two queues is asked.
bool expiry_withdraw(const timer_type& timer) {
    return timer.origin == kTimerOriginModule ? module_notifier->withdraw(timer)
                                              : slave_withdraw(timer);
}

void expiry_prepare(const timer_type& timer) {
    // A callback left from the earlier run would otherwise arrive as if the new one had expired.
    expiry_withdraw(timer);
    if (timer.origin == kTimerOriginModule) {
        module_notifier->armed(timer);
    } else if (timer.notify.type == kTimerNotifySignal) {
        // Bits left set by an earlier expiry would wake a waiting client at once.
        kron_signal_clear(timer.notify.sigs_obj, timer.notify.sigs);
    }
}

void expiry_init() {
    if (DalSys_DeviceAttach(kInterruptControllerId, &interrupts) != kDalOk) {
        ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
    }
    // The handler and `expiry_serve` both use this signal, so it must be ready before either runs.
    kron_signal_init(&signal);
}

bool expiry_is_this_thread() { return kron_thread_get_id() == thread; }

void expiry_serve(std::uint32_t) {
    thread = kron_thread_get_id();
    std::uint32_t vector = 0;
    dal_call(timer_device, &SystemTimerInterface::get_interrupt, &vector);
    const int result = dal_call(interrupts, &InterruptControllerInterface::register_handler, vector,
                                on_interrupt, nullptr, kTriggerRising);
    if (result != kDalOk) ERR_FATAL("timer.c", __LINE__, vector, result, 0);
    // Causes a first pass without an interrupt, for timers that were armed before this thread
    // served them.
    kron_signal_set(&signal, kStart);
    rcinit_task_ready();
    for (;;) {
        const std::uint32_t bits = kron_signal_wait(&signal, kInterrupt | kStart, kSignalClear);
        // Checked before the pass, which may program another match. The start signal alone has no
        // interrupt time to judge.
        if ((bits & kInterrupt) != 0) check_latency();
        expire_all();
    }
}
