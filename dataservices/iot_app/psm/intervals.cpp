// When to wake up, so that as many as possible are served at once.
#include <algorithm>
#include <span>

#include "dataservices/iot_app/psm/psm.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "dataservices/iot_app/psm/support/log.h"

namespace {

using Intervals = std::span<psm_wake_interval>;

// Empty for a calendar record that is no date or has passed. Any other format takes `seconds` as
// it is.
std::optional<std::uint32_t> seconds_of(const psm_moment& moment, const psm::Clocks& now) {
    return moment.format == kPsmCalendar ? psm::seconds_until(moment.calendar, now)
                                         : std::optional(moment.seconds);
}

// Looks at the whole set before anything is changed, so a refused set keeps its records. An end
// equal to its start is accepted.
bool are_sound(Intervals intervals, const psm::Clocks& now) {
    for (const psm_wake_interval& one : intervals) {
        const auto start = seconds_of(one.start, now), end = seconds_of(one.end, now);
        if (start && end && *end >= *start) continue;
        psm::log("psm_client_optimal_interval",
                 "Interval number %d passed invalid interval. Start: %d, End: %d",
                 int(&one - intervals.data()), int(one.start.seconds), int(one.end.seconds));
        return false;
    }
    return true;
}

// Needs `are_sound` to have passed with the same `now`. With a later reading a moment could have
// passed in between, and the empty optional would be dereferenced.
void psm_client_convert_julian_sec(Intervals intervals, const psm::Clocks& now) {
    for (psm_wake_interval& one : intervals) {
        for (psm_moment* moment : {&one.start, &one.end}) {
            moment->seconds = *seconds_of(*moment, now);
            moment->format = kPsmSeconds;
        }
    }
}

// Sorts the caller's own array. The merge relies on this order.
void psm_client_sort_intervals(Intervals intervals) {
    std::ranges::sort(intervals, {},
                      [](const psm_wake_interval& one) { return one.start.seconds; });
    for (int number = 0; const psm_wake_interval& one : intervals) {
        PSM_LOG("Interval number %d Start: %d", number++, int(one.start.seconds));
    }
}

}  // namespace

psm_result psm_client_optimal_interval(std::int32_t, psm_wake_interval_set* set,
                                       psm_wake_interval* result) {
    psm::Call call;
    if (set == nullptr || result == nullptr || set->count < 1 || set->intervals == nullptr) {
        PSM_LOG("Invalid group intervals passed");
        return call.ends(kPsmBadInterval);
    }
    const Intervals intervals(set->intervals, set->count);
    const psm::Clocks now;
    if (!are_sound(intervals, now)) return call.ends(kPsmBadInterval);
    psm_client_convert_julian_sec(intervals, now);
    psm_client_sort_intervals(intervals);

    // Starting from the earliest, each overlapping interval narrows the window. The sort makes its
    // start the later one, so no maximum is needed. From 100-200, 150-400 and 500-900 comes
    // 150-200, and 500 ends the loop.
    psm_wake_interval window = intervals.front();
    for (const psm_wake_interval& next : intervals.subspan(1)) {
        // Intervals that merely touch do not overlap: 200-300 leaves 100-200 as it was. All later
        // ones start no earlier, so none of them can overlap either, and their wish for the modem
        // does not count.
        if (next.start.seconds >= window.end.seconds) break;
        window.start.seconds = next.start.seconds;
        window.end.seconds = std::min(window.end.seconds, next.end.seconds);
        if (next.needs_modem == 1) window.needs_modem = 1;
    }
    *result = window;
    PSM_LOG("Optimal interval: PSM: (%u,%u) and wakeup type: %d", window.start.seconds,
            window.end.seconds, window.needs_modem);
    return call.ends(kPsmOk);
}
