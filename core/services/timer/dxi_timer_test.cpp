/*
 * Runs module timers on the test kernel, with the timer service started first in each test. The
 * callback adds its argument of 5 to a sum, so the sum tells whether and how often a timer
 * expired. The tests cover a timer's life with its error codes, the refusal once the entries have
 * run out, and a start for an absolute count. Sleeps lie a little before or after an expected
 * expiry.
 */
#include "core/services/timer/dxi_timer.h"

#include <gtest/gtest.h>

#include "core/services/timer/testing.h"

namespace {

std::uint32_t called;

void note(std::uint32_t data) { called += data; }

TEST(DxiTimer, LivesFromDefineToUndefine) {
    testing_kernel::run([] {
        testing_timer::start();
        // The attributes hold addresses in 32 bits, so this compiles only where a pointer fits in
        // them.
        const auto callback = reinterpret_cast<std::uint32_t>(&note);
        const dxi_timer_attr attr = {0, 2, callback, 5};
        // 30'000 microseconds are 30 ms, which the sleep of 40 ms below outlasts.
        const dxi_timer_times times = {.time = 30'000, .reload = 0, .unit = 1};
        timer_type* timer = nullptr;
        ASSERT_EQ(dxi_timer_define(&timer, &attr), 0);
        EXPECT_EQ(timer->group, &timer_non_deferrable_group);
        ASSERT_EQ(dxi_timer_start(timer, &times), 0);
        testing_kernel::sleep_ms(40);
        EXPECT_EQ(called, 5u);

        // Without a reload the timer gave up its entry on expiry, so there is nothing left to
        // stop.
        EXPECT_EQ(dxi_timer_stop(timer), kDxiTimerFailure);
        ASSERT_EQ(dxi_timer_start(timer, &times), 0);
        // Undefined while it runs: the result is 0, and the sum must still be 5 after the time has
        // passed.
        EXPECT_EQ(dxi_timer_undefine(timer), 0);
        testing_kernel::sleep_ms(40);
        EXPECT_EQ(called, 5u);
        ASSERT_EQ(dxi_timer_define(&timer, &attr), 0);
        EXPECT_EQ(dxi_timer_undefine(timer), kDxiTimerNotRunning);

        // Notification 3 is one past the last kind.
        const dxi_timer_attr bad_kind = {1, 3, callback, 5};
        EXPECT_EQ(dxi_timer_define(&timer, &bad_kind), kDxiTimerFailure);
        EXPECT_EQ(dxi_timer_define(&timer, nullptr), kDxiTimerBadArgument);
        const dxi_timer_times bad_unit = {.time = 1, .reload = 0, .unit = 6};
        EXPECT_EQ(dxi_timer_start(nullptr, &times), kDxiTimerBadArgument);
        // The unit is refused before the record is looked at, so the pointer left over from the
        // undefined timer is not followed.
        EXPECT_EQ(dxi_timer_start(timer, &bad_unit), kDxiTimerBadArgument);
    });
}

TEST(DxiTimer, IsRefusedWhenAllOthersRun) {
    testing_kernel::run([] {
        testing_timer::start();
        const dxi_timer_attr attr = {0, 2, reinterpret_cast<std::uint32_t>(&note), 5};
        // 30 seconds, long enough that none expires while the loop uses up the entries.
        const dxi_timer_times times = {.time = 30, .reload = 0, .unit = 3};
        timer_type* timer = nullptr;
        while (timer_free_count() > 0) {
            ASSERT_EQ(dxi_timer_define(&timer, &attr), 0);
            ASSERT_EQ(dxi_timer_start(timer, &times), 0);
        }
        EXPECT_EQ(dxi_timer_start(timer, &times), 0);  // it has its place
        // Defining needs no entry, so it succeeds; the two starts after it are what fails.
        ASSERT_EQ(dxi_timer_define(&timer, &attr), 0);
        EXPECT_EQ(dxi_timer_start(timer, &times), kDxiTimerFailure);
        EXPECT_EQ(dxi_timer_start_absolute(timer, 1), kDxiTimerFailure);
    });
}

TEST(DxiTimer, StartsForACountOfTheCounter) {
    testing_kernel::run([] {
        testing_timer::start();
        const dxi_timer_attr attr = {0, 2, reinterpret_cast<std::uint32_t>(&note), 5};
        timer_type* timer = nullptr;
        ASSERT_EQ(dxi_timer_define(&timer, &attr), 0);
        ASSERT_EQ(dxi_timer_sleep(2, 3, true), 0);
        EXPECT_EQ(dxi_timer_start_absolute(timer, 0), kDxiTimerBadArgument);
        // Second 3 of the counter. After the 2 seconds slept above, 900 ms lead to about 2.9 s,
        // still before it, and 200 ms more to about 3.1 s.
        ASSERT_EQ(dxi_timer_start_absolute(timer, 3 * 19'200'000), 0);
        testing_kernel::sleep_ms(900);
        EXPECT_EQ(called, 0u);
        testing_kernel::sleep_ms(200);
        EXPECT_EQ(called, 5u);
    });
}

}  // namespace
