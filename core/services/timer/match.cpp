/*
 * Keeps the compare interrupt on the first expiry of the schedule. Every change goes through
 * program, which writes the hardware and logs what it did. A running pass and open sleep hooks
 * hold ordinary updates back, and their end programs what was missed. The state is shared under
 * the timer mutex: the match functions expect it to be held, while the timer functions take it
 * themselves.
 */
#include "core/services/timer/match.h"

#include <algorithm>

#include "core/debugtools/err.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/history.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"

namespace {

std::uint64_t programmed;
bool in_pass;
std::int32_t defer_count;  // sleep hooks begun and not ended

std::uint64_t first_expiry() {
    const timer_entry* first = schedule_first();
    return first != nullptr ? first->expiry : kTimerNever;
}

void program(std::uint64_t match, std::uint64_t now, MatchCaller caller) {
    // Between its two words the compare register holds a time that nobody asked for.
    dal_call(timer_device, &SystemTimerInterface::enable, 0);
    // Besides match_init, this is where programmed can change: the driver gets its address.
    dal_call(timer_device, &SystemTimerInterface::set_next_interrupt, match, now, &programmed);
    dal_call(timer_device, &SystemTimerInterface::enable, 1);
    const timer_entry* first = schedule_first();
    timer_history.matches.add({{0xD00DFEED, 0xDEADBEEF},
                               match,
                               now,
                               first != nullptr ? first->client : nullptr,
                               static_cast<std::uint32_t>(caller)});
}

// Without regard to what is programmed.
void force(MatchCaller caller) {
    if (defer_count != 0) {
        MSG(kMsgMedium, "the match stays as the sleep subsystem has it");
        return;
    }
    const std::uint64_t now = timer_now();
    // An expiry that has passed is programmed as now: with a first expiry of 900 at time 1000, the
    // match is 1000.
    program(std::max(first_expiry(), now), now, caller);
}

}  // namespace

// A match in the past counts as due, so match_update leaves it alone until the end of a pass or a
// sleep call programs another.
void match_init() { programmed = timer_now() - 2; }

std::uint64_t match_programmed() { return programmed; }

void match_update(MatchCaller caller) {
    if (defer_count != 0 || in_pass) return;
    const std::uint64_t now = timer_now();
    timer_history.updates.add({now, static_cast<std::uint32_t>(caller)});
    if (now >= programmed || first_expiry() == programmed) return;
    program(std::max(first_expiry(), now), now, caller);
}

void match_begin_pass() { in_pass = true; }

void match_end_pass() {
    in_pass = false;
    // Updates during the pass were dropped, so the first expiry is programmed here whatever was
    // programmed before.
    force(MatchCaller::kExpiry);
}

void timer_set_match_after_64(std::uint64_t ticks) {
    Lock lock(timer_mutex);
    const std::uint64_t now = timer_now();
    // Takes the distance as given, without regard to the first expiry or to open sleep hooks.
    program(now + ticks, now, MatchCaller::kSleepMatch);
}

void timer_set_match_after(std::uint32_t sleep_ticks) {
    timer_set_match_after_64(timer_to_ticks32(sleep_ticks, 0));
}

std::uint64_t timer_sleep_defer_begin() {
    Lock lock(timer_mutex);
    ++defer_count;
    const std::uint64_t now = timer_now();
    const std::uint64_t expiry = first_expiry();
    timer_history.sleep_hooks.add({3, now, expiry});
    // The hook counts as begun even when 0 is returned and nothing is programmed, so the caller
    // still owes the matching end.
    if (expiry <= now) return 0;
    program(expiry, now, MatchCaller::kSleepBegin);
    return expiry - now;
}

void timer_sleep_defer_end() {
    Lock lock(timer_mutex);
    if (--defer_count < 0) ERR_FATAL("timer.c", __LINE__, defer_count, 0, 0);
    timer_history.sleep_hooks.add({4, timer_now(), first_expiry()});
    // Hooks may nest: after two begins the first end leaves the count at 1 and programs nothing,
    // the second one does.
    if (defer_count == 0) force(MatchCaller::kSleepEnd);
}
