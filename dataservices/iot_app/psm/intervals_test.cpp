/*
 * Checks the merging of wake-up intervals through the public call alone. `from_to` builds
 * intervals in relative seconds, and `optimal` turns the outcome into text, so that a window, its
 * need for the modem and an error can all be compared in one way. One test covers what is merged,
 * the other what is refused and that a refusal changes nothing.
 */
#include <gtest/gtest.h>

#include <vector>

#include "core/systemdrivers/pm/rtc.h"
#include "dataservices/iot_app/psm/psm.h"

namespace {

psm_wake_interval from_to(std::uint32_t start, std::uint32_t end, std::uint8_t needs_modem = 0) {
    return {psm_in(start), psm_in(end), needs_modem};
}

std::string optimal(std::vector<psm_wake_interval>& intervals) {
    psm_wake_interval_set set{std::ssize(intervals), intervals.data()};
    psm_wake_interval out{};
    if (const int error = psm_client_optimal_interval(0, &set, &out)) return std::to_string(error);
    return std::to_string(out.start.seconds) + "-" + std::to_string(out.end.seconds) +
           (out.needs_modem ? " modem" : "");
}

TEST(Intervals, TheEarliestThatOverlapAreMerged) {
    pm_init();
    // The first and fourth case have a late interval that wants the modem, which must not show in
    // the window. An empty set gives 7, `kPsmBadInterval`.
    std::pair<std::vector<psm_wake_interval>, const char*> cases[] = {
        {{from_to(500, 900, 1), from_to(150, 400), from_to(100, 200)}, "150-200"},
        {{from_to(100, 400), from_to(150, 200, 1)}, "150-200 modem"},
        {{from_to(100, 200), from_to(200, 300)}, "100-200"},
        {{from_to(~0u, ~0u, 1), from_to(100, 200)}, "100-200"},
        {{}, "7"},
    };
    // By reference, as the check below looks at what the call did to the first vector.
    for (auto& [intervals, window] : cases) EXPECT_EQ(optimal(intervals), window);
    EXPECT_EQ(cases[0].first[0].start.seconds, 100u) << "sorted";
}

TEST(Intervals, ARefusedSetStaysAsItIs) {
    pm_init();  // the clock stands at the beginning of 2024
    const auto on = [](std::uint16_t year, std::uint16_t month) {
        return psm_moment{kPsmCalendar, {year, month, 1, 1, 0, 0, 0}, 0};
    };
    // The last one, 01:00 on 1 January 2023, lies 31,532,400 s back. That is just under a year, so
    // it is judged by the chip's clock and has passed.
    for (const psm_wake_interval& bad : {from_to(2, 1),
                                         {on(2024, 13), psm_in(9), 0},
                                         {psm_in(0), on(2024, 0), 0},
                                         {on(2031, 1), on(2030, 1), 0},
                                         {on(2023, 1), psm_in(9), 0}}) {
        std::vector<psm_wake_interval> intervals{{on(2024, 1), psm_in(4000), 0}, bad};
        EXPECT_EQ(optimal(intervals), "7");
        // Still a calendar record, though this interval is sound: the bad one behind it stopped
        // the conversion of both.
        EXPECT_EQ(intervals[0].start.format, kPsmCalendar);
        intervals.pop_back();
        // Without the bad one the same interval passes. Its start is at 01:00, 3600 s after the
        // clock's midnight.
        EXPECT_EQ(optimal(intervals), "3600-4000");
    }
}

}  // namespace
