/*
 * Answers questions about single timers and about the schedule as a whole. Questions about one
 * timer work on a copy of its entry taken under the timer mutex, so the unit conversions run after
 * the mutex is released. An answer can therefore be out of date by the time the caller sees it. A
 * timer that is not armed reads as all zeros.
 */
#include "core/debugtools/err.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"

namespace {

// A copy of what the timer was armed with; all zero when it is not.
timer_entry armed_as(const timer_type* timer) {
    // There is no answer for a null timer: the system stops with a fatal error.
    if (timer == nullptr) ERR_FATAL("timer.c", __LINE__, 0, 0, 0);
    Lock lock(timer_mutex);
    const timer_entry* entry = entry_of(*timer);
    // Having an entry is not enough; one that is on no list counts as not armed.
    return entry != nullptr && entry->list != nullptr ? *entry : timer_entry{};
}

std::uint64_t first_non_deferrable_expiry() {
    Lock lock(timer_mutex);
    const timer_entry* first = schedule_first_non_deferrable();
    return first != nullptr ? first->expiry : kTimerNever;
}

}  // namespace

bool timer_is_running(const timer_type* timer) { return armed_as(timer).list != nullptr; }

std::uint64_t timer_get_duration(const timer_type* timer, std::uint32_t unit) {
    const timer_entry entry = armed_as(timer);
    // Asked in the unit of the start, the caller gets back exactly the number given, without the
    // rounding of a trip through ticks.
    if (entry.unit == unit) return entry.given_duration;
    return timer_from_ticks(timer_to_ticks(entry.given_duration, entry.unit), unit);
}

std::uint64_t timer_get_expiry_64(const timer_type* timer, std::uint32_t unit) {
    return timer_from_ticks(armed_as(timer).expiry, unit);
}

std::uint32_t timer_get_expiry(const timer_type* timer, std::uint32_t unit) {
    return timer_from_ticks32(armed_as(timer).expiry, unit);
}

std::uint64_t timer_get_reload_64(const timer_type* timer, std::uint32_t unit) {
    const timer_entry entry = armed_as(timer);
    // For another unit the reload already kept in ticks is converted, not the number that was
    // given.
    return entry.unit == unit ? entry.given_reload : timer_from_ticks(entry.reload, unit);
}

std::uint32_t timer_get_reload(const timer_type* timer, std::uint32_t unit) {
    return timer_from_ticks32(armed_as(timer).reload, unit);
}

std::uint32_t timer_armed_count() { return schedule_armed(); }
std::uint32_t timer_paused_count() { return timer_paused; }
std::uint32_t timer_free_count() { return entries_free(); }

std::uint64_t timer_get_ticks_till_next() {
    const std::uint64_t expiry = first_non_deferrable_expiry();
    // The mark for no timer is passed on as it is; taking the time off would turn it into an
    // ordinary distance.
    if (expiry == kTimerNever) return kTimerNever;
    const std::uint64_t now = timer_now();
    // The expiry may have passed since it was read: 500 at time 700 gives 0 instead of wrapping to
    // a huge number.
    return expiry > now ? expiry - now : 0;
}

std::uint64_t timer_get_first_non_deferrable_64(std::uint32_t unit) {
    const std::uint64_t expiry = first_non_deferrable_expiry();
    // Not converted when there is no timer, so that the caller can still compare the result with
    // kTimerNever.
    return expiry == kTimerNever ? kTimerNever : timer_from_ticks(expiry, unit);
}

std::uint32_t timer_get_first_non_deferrable(std::uint32_t unit) {
    return timer_from_ticks32(first_non_deferrable_expiry(), unit);
}
