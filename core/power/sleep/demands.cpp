/*
 * Publishes the limits that others put on a sleep as three resources and turns them into the
 * figures the idle thread plans with. A latency in microseconds is only passed on, as a request in
 * ticks; the driver of the tick resource then stores the result and lets the idle plugin be chosen
 * again. Wake-up requests are compared by the time left until each, and requests that have come
 * are cleared on the way. Timers and time-outs of the kernel are no requests: they are asked
 * afresh for each hard duration. The resources have to be defined before a soft duration is read,
 * since that goes through the handle of the wake-up resource.
 */
#include "core/power/sleep/demands.h"

#include <algorithm>

#include "core/kernel/threads.h"
#include "core/kernel/timers.h"
#include "core/power/coreutils/time_stamp.h"
#include "core/power/npa/query.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/sleep.h"
#include "core/power/sleep/solver.h"
#include "core/services/timer/timer.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"

using namespace sleeping;

namespace {

// The result has one word of 32 bits, so larger values are cut to 0xFFFFFFFF: 0x100000005 would
// otherwise be reported as 5.
std::uint32_t answer(npa_query_result* result, std::uint64_t value) {
    const auto word = static_cast<std::uint32_t>(std::min<std::uint64_t>(value, kNoRestriction));
    *result = {kNpaQueryState, 0, {word}};
    return kNpaQueryOk;
}

// ---- "/core/cpu/latency", in ticks of the sleep clock

std::uint32_t tolerated = kNoRestriction;  // the resource's state, already while it changes

std::uint32_t set_latency(npa_resource*, npa_client*, std::uint32_t state) {
    // Zero means that no limit is requested. It has to be turned round here, as the budget would
    // otherwise come out as zero and rule out every mode.
    tolerated = state != 0 ? state : kNoRestriction;
    // This reads the budget, which is worked out from `tolerated`, so the new value must be stored
    // before.
    choose_idle_plugin();
    return tolerated;
}

std::uint32_t query_latency(npa_resource* resource, std::uint32_t id, npa_query_result* result) {
    const std::uint32_t state = resource->active_state;
    switch (id) {
        case kNpaActiveState:
        case kSleepLatency:
            return answer(result, state);
        case kSleepLatencyPlugin:
            // While the plugin only waits for an interrupt, it stands for one tick, and the answer
            // is then at most 1 whatever was requested.
            return answer(result, std::min(state, idle_plugin_latency()));
        default:
            return kNpaQueryUnsupported;
    }
}

npa_resource_definition latency = {.name = "/core/cpu/latency",
                                   .units = "sclks",
                                   .max = kNpaNoLimit,
                                   .plugin = &npa_min_plugin,
                                   .query = query_latency};
npa_node_definition latency_node = {.name = "/node/core/cpu/latency",
                                    .driver = set_latency,
                                    .resource_count = 1,
                                    .resources = &latency};

// ---- The same in microseconds

npa_node_dependency below = {"/core/cpu/latency", NPA_CLIENT_REQUIRED};

std::uint32_t forward_latency(npa_resource*, npa_client*, std::uint32_t usec) {
    // Rounds up, taking a tick as 31 microseconds: 100 becomes 130 / 31 = 4 ticks. Even 1 gives a
    // whole tick, since 0 would lift the limit instead. The sum has 64 bits so that requests close
    // to the 32-bit limit do not wrap.
    const auto ticks = static_cast<std::uint32_t>((std::uint64_t{usec} + 30) / 31);
    npa_issue_scalar_request(below.handle, usec != 0 ? ticks : kNoRestriction);
    return usec;
}

npa_resource_definition latency_usec = {.name = "/core/cpu/latency/usec",
                                        .units = "usec",
                                        .max = kNpaNoLimit,
                                        .plugin = &npa_min_plugin};
npa_node_definition latency_usec_node = {.name = "/node/core/cpu/latency/usec",
                                         .driver = forward_latency,
                                         .dependency_count = 1,
                                         .dependencies = &below,
                                         .resource_count = 1,
                                         .resources = &latency_usec};

// ---- "/core/cpu/wakeup": the lower word of the 19.2 MHz count at which to wake up

constexpr std::uint32_t kNoWakeup = 0xFFFFFFFF;

// Counts until then; the word has gone round when the result is negative.
std::int32_t time_until(std::uint32_t wakeup) {
    // The signed difference works across the wrap of the word: at 0xFFFFFFF0, a wake-up at 0x10 is
    // 0x20 counts ahead. It holds for less than half a round, about 111 seconds; anything further
    // ahead looks past.
    return static_cast<std::int32_t>(wakeup - static_cast<std::uint32_t>(core_time_stamp()));
}

// The nearest one that has not come yet; `client`, if any, counts with its new request. Votes that
// have come are forgotten: half a round of the word later they would look like the future.
std::uint32_t nearest_wakeup(npa_resource* resource, npa_client* client) {
    std::uint32_t nearest = kNoWakeup;
    for (npa_client* each = resource->clients; each != nullptr; each = each->following) {
        // While a request is being handled, its value is still in `next()` and not in `current()`.
        // The reference lets the line that forgets a vote change the request itself.
        std::uint32_t& wakeup = each == client ? each->next().value : each->current().value;
        if (wakeup == 0 || wakeup == kNoWakeup) continue;
        // Votes are ordered by the time left and not by the word: shortly before the wrap,
        // 0xFFFFFFF8 comes before 0x10 although it is the larger number.
        if (time_until(wakeup) < 0) {
            wakeup = 0;
        } else if (nearest == kNoWakeup || time_until(wakeup) < time_until(nearest)) {
            nearest = wakeup;
        }
    }
    return nearest;
}

constexpr npa_plugin kNearest = {.update = nearest_wakeup,
                                 .types = NPA_CLIENT_REQUIRED | NPA_CLIENT_RESERVED2};

// Both durations are worked out at the time of the query, not taken from the state. Asking for the
// time to the wake-up also clears the votes that have come.
std::uint32_t query_wakeup(npa_resource*, std::uint32_t id, npa_query_result* result) {
    if (id == kSleepTimeToWakeup) return answer(result, soft_duration());
    if (id == kSleepHardDuration) return answer(result, hard_duration());
    return kNpaQueryUnsupported;
}

npa_resource_definition wakeup = {.name = "/core/cpu/wakeup",
                                  .units = "counts",
                                  .max = kNpaNoLimit,
                                  .plugin = &kNearest,
                                  .query = query_wakeup};
npa_node_definition wakeup_node = {.name = "/node/core/cpu/wakeup",
                                   .driver = npa_take_state,
                                   .resource_count = 1,
                                   .resources = &wakeup};

}  // namespace

std::uint32_t sleeping::latency_budget() {
    constexpr std::uint32_t kMostTicks = 7'329'296;  // what 32 bits of counts hold
    // 7,329,295 ticks times 586 still fit in 32 bits; one tick more would wrap to a tiny budget,
    // so from there on the latency counts as unlimited. A latency of 100 ticks gives 58,600
    // counts.
    return tolerated >= kMostTicks ? kNoRestriction : tolerated * kCountsPerSleepTick;
}

std::uint64_t sleeping::hard_duration() {
    // So often at least, the watchdog looks for tasks that hang.
    constexpr std::uint64_t kLongest = 10 * std::uint64_t{hw::kCountsPerSecond};
    std::uint64_t timers = timer_get_ticks_till_next();
    // The timer service has its own value for "none"; it is translated so that the minimum below
    // compares like with like.
    if (timers == kTimerNever) timers = kNever;
    // In ticks, the running one included.
    std::uint64_t kernels = std::min(kron_thread_next_timeout(), kron_timer_next_timeout());
    if (kernels != kNever) {
        // Whole ticks less the part of the running one that is over: with a time-out of 3 ticks
        // and a quarter of a tick gone, 2.75 ticks remain. "Never" is kept out of this, as it is
        // no number of ticks to multiply.
        kernels = kernels * kernel::kCountsPerTick - core_time_stamp() % kernel::kCountsPerTick;
    }
    ulog_print(logs.info,
               "Hard wakeup durations (ATS Timer Duration: 0x%llx) (TX Timer Duration: 0x%llx)",
               timers, kernels);
    return std::min({timers, kernels, kLongest});
}

// The clock is read again after the search, so a wake-up that was just ahead may be behind by now.
// Without the floor of zero, the negative difference would become a huge unsigned duration.
std::uint64_t sleeping::soft_duration() {
    const std::uint32_t nearest = nearest_wakeup(wakeup.handle, nullptr);
    // The wakeup may fall due right here.
    return nearest != kNoWakeup ? std::max<std::int32_t>(time_until(nearest), 0) : kNever;
}

// No client makes a request when a wake-up comes, so the state has to be worked out anew from the
// remaining votes. It is 0xFFFFFFFF when none is left.
void sleeping::complete_wakeup() {
    const std::uint32_t next = nearest_wakeup(wakeup.handle, nullptr);
    if (next != wakeup.handle->active_state) npa_assign_resource_state(wakeup.handle, next);
}

void sleeping::start_demands() {
    const std::uint32_t none = kNoWakeup;
    // Starts at "no wake-up" rather than at a time. The tick latency is defined ahead of the one
    // in microseconds, which depends on it.
    npa_define_node(&wakeup_node, &none, nullptr, nullptr);
    npa_define_node(&latency_node, nullptr, nullptr, nullptr);
    npa_define_node(&latency_usec_node, nullptr, nullptr, nullptr);
}
