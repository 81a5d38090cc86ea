/*
 * Sorts timers by group: a disabled group parks its timers on its own list, the internal group has
 * a list to itself, and the other groups share the active list. Only the heads are looked at for
 * what is due, so the active and the internal list must stay in order of expiry. The first active
 * entry that must wake the system is cached; a change of the active list or of a group's
 * deferrable flag renews it, and the listeners are signalled if it is another one. The group calls
 * take the mutex themselves, while the `schedule_` functions rely on the caller's.
 */
#include "core/services/timer/schedule.h"

#include "core/debugtools/err.h"
#include "core/services/timer/history.h"
#include "core/services/timer/lists.h"
#include "core/services/timer/match.h"
#include "core/services/timer/system_clock.h"

kron_mutex_t timer_mutex;
std::uint32_t timer_paused;
timer_group_type timer_default_group;
timer_group_type timer_non_deferrable_group;
timer_group_type timer_internal_group;

namespace {

constexpr std::uint32_t kMaxListeners = 4;

struct Listener {
    kron_signal_t* signal;
    std::uint32_t mask;
};

timer_group_type active;  // all that run, but the internal group's
// Timers parked in a disabled group are not counted.
std::uint32_t armed;
const timer_entry* first_non_deferrable;

Listener listeners[kMaxListeners];
std::uint32_t listener_count;

void set_first_non_deferrable(const timer_entry* entry) {
    if (entry == first_non_deferrable) return;
    first_non_deferrable = entry;
    for (std::uint32_t i = 0; i < listener_count; ++i) {
        kron_signal_set(listeners[i].signal, listeners[i].mask);
    }
}

// From `entry` on.
const timer_entry* next_non_deferrable(const timer_entry* entry) {
    while (entry != nullptr && entry->group->deferrable != 0) entry = entry->next;
    return entry;
}

// Groups that have been used form a ring that begins and ends at the active list, for a debugger.
void link(timer_group_type& group) {
    if (group.next != nullptr) return;
    // The last group points back at the active list, so a linked group never has a null `next`,
    // which the test above relies on. After A and then B the ring is active, B, A, active.
    group.next = active.next != nullptr ? active.next : &active;
    active.next = &group;
}

void check(const timer_group_type* group) {
    if (group == nullptr) ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
}

}  // namespace

void schedule_add(timer_entry& entry) {
    timer_history.insertions.add({entry.start, entry.expiry, entry.client});
    timer_group_type& group = *entry.group;
    if (group.disabled != 0) {
        list_append(group, entry);
        return;
    }
    ++armed;
    if (&group == &timer_internal_group) {
        list_insert(group, entry);
        return;
    }
    link(group);
    list_insert(active, entry);
    if (group.deferrable != 0) return;
    // On a tie the timer that was there stays first, and no listener is signalled.
    if (first_non_deferrable == nullptr || entry.expiry < first_non_deferrable->expiry) {
        set_first_non_deferrable(&entry);
    }
}

void schedule_remove(timer_entry& entry) {
    if (entry.list == &active || entry.list == &timer_internal_group) --armed;
    // Read while the entry is still linked. What stands before the cached entry is deferrable, so
    // the search for a new first can begin at its successor.
    const timer_entry* next = entry.next;
    list_remove(entry);
    if (&entry == first_non_deferrable) set_first_non_deferrable(next_non_deferrable(next));
}

timer_entry* schedule_due(std::uint64_t time) {
    timer_entry* internal = timer_internal_group.head;
    // An internal timer that is due goes before an active one, even if that one expired earlier.
    if (internal != nullptr && internal->expiry <= time) return internal;
    timer_entry* first = active.head;
    return first != nullptr && first->expiry <= time ? first : nullptr;
}

const timer_entry* schedule_first() {
    const timer_entry* internal = timer_internal_group.head;
    const timer_entry* first = active.head;
    if (internal == nullptr || first == nullptr) return internal != nullptr ? internal : first;
    return internal->expiry < first->expiry ? internal : first;
}

const timer_entry* schedule_first_non_deferrable() { return first_non_deferrable; }

std::uint32_t schedule_armed() { return armed; }

int timer_group_disable(timer_group_type* group) {
    check(group);
    Lock lock(timer_mutex);
    if (group == &timer_internal_group || group->disabled != 0) return kTimerOk;
    group->disabled = 1;
    for (timer_entry* entry = active.head; entry != nullptr;) {
        // Fetched first, since the move to the group's list changes the entry's links.
        timer_entry* next = entry->next;
        if (entry->group == group) {
            schedule_remove(*entry);
            list_append(*group, *entry);
        }
        entry = next;
    }
    match_update(MatchCaller::kGroupDisable);
    return kTimerOk;
}

int timer_group_enable(timer_group_type* group) {
    check(group);
    Lock lock(timer_mutex);
    if (group->disabled == 0) return kTimerOk;
    // Cleared before the loop: otherwise `schedule_add` would append each entry to this same list
    // again and the loop would not end.
    group->disabled = 0;
    while (timer_entry* entry = group->head) {
        list_remove(*entry);
        schedule_add(*entry);
    }
    match_update(MatchCaller::kGroupEnable);
    return kTimerOk;
}

int timer_group_set_deferrable(timer_group_type* group, bool deferrable) {
    check(group);
    // A refused change still answers OK: the default group can become deferrable but not cease to
    // be, and the other one cannot become so.
    const timer_group_type& fixed = deferrable ? timer_non_deferrable_group : timer_default_group;
    if (group == &fixed) return kTimerOk;
    Lock lock(timer_mutex);
    group->deferrable = deferrable;
    // An earlier entry may count now, or the cached one no longer, so the search starts at the
    // head.
    set_first_non_deferrable(next_non_deferrable(active.head));
    return kTimerOk;
}

int timer_register_change_notify(std::uint32_t type, kron_signal_t* signal, std::uint32_t mask) {
    if (type != 1 && type != 2 && type != 16 && type != 32) return kTimerBadArgument;
    Lock lock(timer_mutex);
    if (listener_count == kMaxListeners) return 1;
    // The address is kept and nothing takes it out again, so the signal must live on. `type` is
    // checked but not stored.
    listeners[listener_count++] = {signal, mask};
    return kTimerOk;
}
