// Starting and stopping.
#include <algorithm>

#include "core/debugtools/err.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/expiry.h"
#include "core/services/timer/match.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"

namespace {

// Durations as the client gave them.
struct Given {
    std::uint64_t duration;
    std::uint64_t reload;
    std::uint32_t unit;
};

// Tells a running timer from a paused one, which keeps its entry but is in no list.
bool is_running(const timer_entry& entry) { return entry.list != nullptr; }

// Sets a record without a group to the default group and logs it instead of refusing the call. A
// group is missing until `timer_define` or an earlier pass through here has set one.
void check(const char* call, timer_type* timer) {
    if (timer == nullptr) ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
    if (timer->group != nullptr) return;
    char task[20] = "";
    kron_thread_get_name(task, sizeof task);
    MSG_TEXT(kMsgHigh, "[%s] : timer_def was not called for timer %x, task %s", call,
             reinterpret_cast<std::uintptr_t>(timer), task);
    timer->group = &timer_default_group;
}

// Stops at kTimerNever instead of wrapping. The ticks are compared with the distance that is left:
// with time at kTimerNever - 5, 4 ticks give kTimerNever - 1, and 5 or more give kTimerNever. The
// time itself must not exceed kTimerNever.
std::uint64_t add(std::uint64_t time, std::uint64_t ticks) {
    return ticks < kTimerNever - time ? time + ticks : kTimerNever;
}

// At least 1: a timer that is due is still running.
std::uint64_t time_left(const timer_entry& entry) {
    // Meant for a running entry: in a paused one `expiry` is already the time left. The comparison
    // comes first because the unsigned difference would wrap for an overdue timer.
    const std::uint64_t now = timer_now();
    return entry.expiry > now ? entry.expiry - now : 1;
}

// Likewise in a unit; 0 stays 0.
std::uint64_t in_unit(std::uint64_t ticks, std::uint32_t unit) {
    // A remainder shorter than one unit would otherwise be able to read as 0, which callers take
    // for not running.
    return ticks == 0 ? 0 : std::max<std::uint64_t>(timer_from_ticks(ticks, unit), 1);
}

std::uint32_t in_unit32(std::uint64_t ticks, std::uint32_t unit) {
    return ticks == 0 ? 0 : std::max<std::uint32_t>(timer_from_ticks32(ticks, unit), 1);
}

// Gives up an entry in either state and keeps `timer_paused` in step with what `timer_pause`
// counted. The list must let go of the entry first, since `entry_give` reuses its `next` link for
// the free ones.
void release(timer_entry& entry) {
    if (is_running(entry)) {
        schedule_remove(entry);
    } else {
        --timer_paused;
    }
    entry_give(entry);
}

// Common end of the relative and the absolute start. A timer that already has an entry, running or
// paused, loses it and gets a fresh one, so the new entry carries the record's present group and
// notification.
int arm(timer_type& timer, std::uint64_t now, std::uint64_t expiry, std::uint64_t reload,
        const Given& given) {
    // The same thread may hold the mutex already, as in `timer_try_set_64`, so the lock has to
    // nest.
    Lock lock(timer_mutex);
    const std::uint32_t type = timer.notify.type;
    if (type == 2 || type == 16) ERR_FATAL("timer.c", __LINE__, &timer, type, 0);
    const bool for_module = timer.process_id != kTimerImageProcess;
    // Looked up before the old entry is released: a module refused for want of a place keeps its
    // timer as it was.
    timer_place* place = for_module ? place_for(timer) : nullptr;
    if (for_module && place == nullptr) return kTimerNoneFree;
    if (timer_entry* old = entry_of(timer)) release(*old);
    // Counted after the release, so a timer that is started again can use the entry it just gave
    // back. For the image's own timers there is no refusal here; `entry_take` is fatal when none
    // is left.
    if (for_module && entries_free() == 0) return kTimerNoneFree;
    // Removes what an earlier expiry left waiting before the new run can expire.
    expiry_prepare(timer);

    timer_entry& entry = entry_take(timer, place);
    entry.thread = kron_thread_get_id();
    entry.start = now;
    entry.expiry = expiry;
    entry.reload = reload;
    entry.given_duration = given.duration;
    entry.given_reload = given.reload;
    entry.unit = given.unit;
    timer.state = kTimerStateSet;
    schedule_add(entry);
    match_update(MatchCaller::kArm);
    return kTimerOk;
}

// The counts that were left, 0 when it was not running. An expiry whose callback has not begun has
// not happened for the client. The caller holds the mutex.
std::uint64_t stop(timer_type& timer) {
    // A withdrawn callback counts as 1 tick left, so the client hears that it stopped the timer in
    // time.
    std::uint64_t remaining = expiry_withdraw(timer) ? 1 : 0;
    if (timer_entry* entry = entry_of(timer)) {
        // A periodic timer can have a callback waiting and its next period running; the time left
        // of that period then replaces the 1. A paused timer adds nothing here, though its entry
        // is released too.
        if (is_running(*entry)) remaining = time_left(*entry);
        release(*entry);
    }
    std::fill(std::begin(timer.cache), std::end(timer.cache), 0);
    timer.state = kTimerStateCleared;
    return remaining;
}

std::uint64_t clear(timer_type* timer) {
    check("timer_clr", timer);
    Lock lock(timer_mutex);
    const std::uint64_t remaining = stop(*timer);
    match_update(MatchCaller::kStop);
    return remaining;
}

// Only looks: a callback that still waits is not counted, so this can give 0 where `stop` would
// give 1.
std::uint64_t remaining_ticks(const timer_type* timer) {
    if (timer == nullptr) ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
    Lock lock(timer_mutex);
    const timer_entry* entry = entry_of(*timer);
    return entry != nullptr && is_running(*entry) ? time_left(*entry) : 0;
}

}  // namespace

int timer_set_64(timer_type* timer, std::uint64_t time, std::uint64_t reload, std::uint32_t unit) {
    check("timer_set", timer);
    // Read before the mutex is awaited, so the duration counts from the call. A time of 5 in unit
    // 2, milliseconds, expires 96'000 ticks after this value.
    const std::uint64_t now = timer_now();
    return arm(*timer, now, add(now, timer_to_ticks(time, unit)), timer_to_ticks(reload, unit),
               {time, reload, unit});
}

int timer_try_set_64(timer_type* timer, std::uint64_t time, std::uint64_t reload,
                     std::uint32_t unit) {
    check("timer_set", timer);
    Lock lock(timer_mutex);  // nobody takes the last entry before `timer_set_64` does
    // Turns the want of an entry into a result; further down it would be fatal for a timer of the
    // image.
    if (!timer_has_room(*timer)) return kTimerNoneFree;
    return timer_set_64(timer, time, reload, unit);
}

int timer_set(timer_type* timer, std::uint32_t time, std::uint32_t reload, std::uint32_t unit) {
    if (unit != 0) return timer_set_64(timer, time, reload, unit);
    // Unit 0 has a 32-bit conversion of its own. The entry then records the converted counts as
    // the given duration and reload, not the client's numbers.
    return timer_set_64(timer, timer_to_ticks32(time, 0), timer_to_ticks32(reload, 0), 0);
}

int timer_set_absolute(timer_type* timer, std::uint64_t expiry) {
    check("timer_set_absolute", timer);
    const std::uint64_t now = timer_now();
    // A count that has passed is not refused: the duration is recorded as 0 and the timer is due
    // at once. The reload of 0 makes it expire once.
    return arm(*timer, now, expiry, 0, {expiry > now ? expiry - now : 0, 0, 0});
}

int timer_stop(timer_type* timer, std::uint32_t unit, std::uint64_t* remaining) {
    const std::uint64_t ticks = clear(timer);
    if (remaining != nullptr) *remaining = in_unit(ticks, unit);
    // Ticks are at least 1 for a timer that ran, so 0 is unambiguous. A paused timer is cleared as
    // well but usually reports kTimerNotArmed.
    return ticks != 0 ? kTimerOk : kTimerNotArmed;
}

std::uint64_t timer_clr_64(timer_type* timer, std::uint32_t unit) {
    return in_unit(clear(timer), unit);
}

std::uint32_t timer_clr(timer_type* timer, std::uint32_t unit) {
    return in_unit32(clear(timer), unit);
}

// Keeps the entry, so a paused timer still counts among the 64. A callback that was posted earlier
// is not withdrawn.
int timer_pause(timer_type* timer) {
    check("timer_pause", timer);
    Lock lock(timer_mutex);
    timer_entry* entry = entry_of(*timer);
    if (entry == nullptr || !is_running(*entry)) return kTimerNotArmed;
    const std::uint64_t remaining = time_left(*entry);
    schedule_remove(*entry);
    // From here `expiry` is a span instead of a point in time. Written while the entry was still
    // in a list, it would look long overdue.
    entry->expiry = remaining;
    ++timer_paused;
    timer->state = kTimerStatePaused;
    match_update(MatchCaller::kStop);
    return kTimerOk;
}

int timer_resume(timer_type* timer) {
    check("timer_resume", timer);
    Lock lock(timer_mutex);
    timer_entry* entry = entry_of(*timer);
    if (entry == nullptr || is_running(*entry)) return kTimerNotArmed;
    // Back to a point in time: with 500 ticks left and the counter at 10'000, it expires at
    // 10'500. This must come before the entry returns to the schedule.
    entry->expiry = add(timer_now(), entry->expiry);
    --timer_paused;
    timer->state = kTimerStateResumed;
    schedule_add(*entry);
    match_update(MatchCaller::kArm);
    return kTimerOk;
}

void timer_clr_task_timers(kron_thread_t thread) {
    Lock lock(timer_mutex);
    for (std::uint32_t i = 0; i < kTimerEntries; ++i) {
        const timer_entry* entry = entry_at(i);
        // Goes by the thread that armed the timer last, whoever defined it. `stop` gives the entry
        // back, but the walk is by index over a fixed array and so is not disturbed.
        if (entry != nullptr && entry->thread == thread) stop(*entry->client);
    }
    // Once for the whole walk, after the last entry is gone.
    match_update(MatchCaller::kStop);
}

std::uint64_t timer_get_remaining_64(const timer_type* timer, std::uint32_t unit) {
    return in_unit(remaining_ticks(timer), unit);
}

std::uint32_t timer_get_remaining(const timer_type* timer, std::uint32_t unit) {
    return in_unit32(remaining_ticks(timer), unit);
}
