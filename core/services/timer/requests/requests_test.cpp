/*
 * Tests the timer and counter requests as a module would make them, by number and with arguments
 * in the module's memory. Each test runs its body in a kernel with the timers and both handlers
 * started, and a User is a module that has named a function to empty its queue. The ids are plain
 * numbers, from 65786 for define to 65794 for the queue and from 66662 for the counter, so
 * reordering the enums makes these tests fail.
 */
#include "core/services/timer/requests/requests.h"

#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "core/services/time/time.h"
#include "core/services/timer/dxi_timer.h"
#include "core/services/timer/requests/dxi_clock.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"
#include "platform/hw/clock.h"

namespace {

using testing_kernel::sleep_ms;
using testing_module::Guest;

constexpr std::uint32_t kUs = 1, kMs = 2, kHours = 5;

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_timer::start();
        testing_module::start(
            {{dxi::kTimerIds, dxi_timer_request}, {dxi::kSystemCounterIds, dxi_counter_request}});
        body();
    });
}

// A module whose queue is emptied into `fetched`, unless it is `deaf`.
struct User : Guest {
    User() {
        on_call = [this] {
            // Runs when the queue's signal arrives and fetches until it is refused, as the
            // protocol asks. A deaf user fetches nothing, so its timers stay in the queue.
            auto* call = put(dxi_timer_call{});
            while (!deaf && request(65793, call) == 0) fetched.push_back(call->data);
        };
        // Has to come before any define with a callback, which is refused while the module has no
        // queue.
        EXPECT_EQ(ask(65794, memory->routine), 0);
    }

    // The handle, or the refusal.
    std::int32_t define(std::uint32_t notification, std::uint32_t target, std::uint32_t data) {
        auto* handle = put<std::int32_t>(0);
        const int result = ask(65786, handle, put(dxi_timer_attr{0, notification, target, data}));
        // Handle and refusal share one result, which works because the refusals are negative.
        return result == 0 ? *handle : result;
    }
    std::int32_t define(std::uint32_t data) { return define(2, memory->other_routine, data); }
    int start(std::int32_t timer, std::uint64_t time, std::uint64_t reload, std::uint32_t unit) {
        return ask(65787, timer, put(dxi_timer_times{time, reload, unit}));
    }

    bool deaf = false;
    std::vector<std::uint32_t> fetched;
};

TEST(TimerRequests, ATimerIsInTheQueueOnceAndOnlyUntilItIsStoppedStartedOrUndefined) {
    run([] {
        User user;
        const std::int32_t timers[] = {user.define(0), user.define(1), user.define(2),
                                       user.define(3), user.define(4)};
        // From here on expiries pile up, which shows what the queue holds after several of them.
        user.deaf = true;
        for (const std::int32_t timer : timers) ASSERT_EQ(user.start(timer, 100, 100, kMs), 0);
        // Covers the expiries at 100, 200 and 300 ms. Each timer expires three times but waits in
        // the queue once.
        sleep_ms(350);
        EXPECT_EQ(user.calls.size(), 3u) << "one signal for those that expire together";
        EXPECT_EQ(user.ask(65788, timers[1]), 0);
        // Two hours or one makes no difference here; what counts is that the timer does not expire
        // again within the test.
        EXPECT_EQ(user.start(timers[2], 1, 0, kHours), 0);
        EXPECT_EQ(user.ask(65789, timers[3]), 0);
        user.deaf = false;
        user.run(user.on_call);
        // Timers 1, 2 and 3 have left the queue by a stop, a new start and an undefine; the other
        // two appear once each, in order.
        EXPECT_EQ(user.fetched, (std::vector{0u, 4u}));
        // The time goes from 350 to 550 ms, so timers 0 and 4 expire at 400 and 500 ms and add two
        // more pairs.
        sleep_ms(200);
        EXPECT_EQ(user.fetched, (std::vector{0u, 4u, 0u, 4u, 0u, 4u}));
        EXPECT_EQ(user.ask(65788, timers[1]), -1);
        // The timer was stopped already, which undefine reports with -13. The handle is gone
        // nevertheless, so the next try gets -2.
        EXPECT_EQ(user.ask(65789, timers[1]), -13);
        EXPECT_EQ(user.ask(65789, timers[1]), -2);
    });
}

TEST(TimerRequests, FlagsAreClearedAtTheStartAndSetWhileTheyExist) {
    run([] {
        User user;
        auto* flags = reinterpret_cast<kernel::EventFlags*>(user.memory->flags);
        const auto bits = [=] {
            std::uint32_t now = 0;
            kernel::flags_get(flags, ~0u, kernel::GetOption{}, &now, kernel::kNoWait);
            return now;
        };
        kernel::flags_set(flags, 0x11, kernel::SetOption{});
        const std::int32_t timer = user.define(1, user.memory->flags, 0x30);
        ASSERT_EQ(user.start(timer, 50, 50, kMs), 0);
        // The start clears the timer's own bits only: 0x11 without 0x30 leaves 0x01.
        EXPECT_EQ(bits(), 0x01u);
        sleep_ms(60);
        // The expiry at 50 ms adds 0x30 to the 0x01 that was left.
        EXPECT_EQ(bits(), 0x31u);

        // Whatever lies there afterwards is left alone, even flags of the firmware.
        modules::call(user.id(), user.memory->delete_flags, {}, nullptr);
        kernel::flags_create(flags, "other", sizeof *flags);
        // Spans the expiry at 100 ms, which must not touch the new flags at the old address.
        sleep_ms(60);
        EXPECT_EQ(bits(), 0u);
        // The address is the same, but the flags there are no longer the module's.
        EXPECT_EQ(user.define(1, user.memory->flags, 1), -2);
    });
}

TEST(TimerRequests, TellAboutARunningTimer) {
    run([] {
        User user;
        const std::int32_t timer = user.define(0, 0, 0);
        auto* out = user.put<std::uint64_t>(0);
        const auto tell = [&](std::uint32_t selector, std::uint32_t unit) -> std::int64_t {
            const int result = user.ask(65790, timer, selector, unit, out);
            return result == 0 ? *out : result;
        };
        // Before the start there is no remaining time to tell.
        EXPECT_EQ(tell(2, kMs), -4);
        const std::uint64_t begin = hw::clock_now();
        ASSERT_EQ(user.start(timer, 2, 0, kHours), 0);
        // Sleeps one hour. The 64-bit time goes as a low and a high word, here 1 and 0.
        user.ask(65791, 1, 0, kHours, 1);
        // Selector 0 answers with the expiry in counts although milliseconds are asked for. The
        // tolerance of 19,200 counts is 1 ms.
        EXPECT_NEAR(tell(0, kMs), begin + 7200ull * 19'200'000, 19'200);
        EXPECT_EQ(tell(1, kUs), 7'200'000'000);
        // One of the two hours has been slept away, which leaves 3600 seconds.
        EXPECT_NEAR(tell(2, kMs), 3'600'000, 1);
        // Hours, unit 5, are the last unit, so 6 is refused.
        EXPECT_EQ(tell(2, 6), -2);
        EXPECT_EQ(tell(3, kMs), -8);
    });
}

TEST(TimerRequests, WhatIsWrongIsRefused) {
    run([] {
        Guest without_queue;
        const dxi_timer_attr attr{0, 2, without_queue.memory->routine, 0};
        // All is in order except that this module has no queue yet.
        EXPECT_EQ(without_queue.ask(65786, without_queue.put(0), without_queue.put(attr)), -1);
        // A function of the firmware is not in the module's code.
        EXPECT_EQ(without_queue.ask(65794, sleep_ms), -2);
        EXPECT_EQ(without_queue.ask(65794, 0), -2);

        User user, other;
        // Function and flags must belong to the calling module; those of another one are refused
        // like a null address.
        EXPECT_EQ(user.define(2, other.memory->routine, 0), -2);
        EXPECT_EQ(user.define(2, 0, 0), -2);
        EXPECT_EQ(user.define(1, other.memory->flags, 1), -2);
        EXPECT_EQ(user.define(3, user.memory->routine, 0), -1);
        // The attributes lie on the test's own stack, outside the module's memory.
        EXPECT_EQ(user.ask(65786, user.put(0), &attr), -2);
        const std::int32_t timer = user.define(0);
        EXPECT_EQ(user.start(timer, 1, 0, 6), -2);
        // 2^40 hours are about 7.6e22 counts, far more than 64 bits hold.
        EXPECT_EQ(user.start(timer, 1ull << 40, 0, kHours), -2);
        // The reload is checked like the time, even though the time itself is fine.
        EXPECT_EQ(user.start(timer, 1, ~0ull, 0), -2);
        EXPECT_EQ(user.ask(65791, ~0ull, kUs, 0), -2);
        EXPECT_EQ(user.ask(65791, 1ull, 6, 0), -2);
        for (const std::uint32_t id : {65787, 65788, 65789, 65790}) {
            // The handle is valid, but only for its owner. Start, stop, undefine and information
            // all refuse it to the other module.
            EXPECT_EQ(other.ask(id, timer, other.put(dxi_timer_times{}), 0, other.put(0ull)), -2);
        }
        // One past the last request.
        EXPECT_EQ(user.ask(65795), -1);
    });
}

TEST(TimerRequests, AGreedyModuleLeavesTimersAndTimeToOthers) {
    run([] {
        const std::uint32_t free = timer_free_count();
        User greedy, modest;
        int started = 0;
        // All 64 defines succeed, since a timer takes a place only at its start. The 1 microsecond
        // reload is raised to 1 ms.
        for (int i = 0; i < 64; ++i) started += greedy.start(greedy.define(i), 1, 1, kUs) == 0;
        EXPECT_EQ(started, 16);
        // The 65th handle is over the limit for one module.
        EXPECT_EQ(greedy.define(0), -3);
        const std::uint64_t before = hw::clock_now();
        EXPECT_EQ(greedy.ask(65791, 100ull, kMs, 1), 0) << "a sleep needs none";
        // Whole milliseconds slept, between 100 and 120.
        EXPECT_NEAR((hw::clock_now() - before) / 19'200, 110, 10);

        ASSERT_EQ(modest.start(modest.define(7), 20, 20, kMs), 0);
        greedy.fetched.clear();
        sleep_ms(110);
        // The expiries at 20, 40, 60, 80 and 100 ms all arrive despite the busy neighbour.
        EXPECT_EQ(modest.fetched.size(), 5u);
        // 16 timers at one expiry per millisecond for 110 ms, give or take 10 ms.
        EXPECT_NEAR(greedy.fetched.size(), 16 * 110, 16 * 10);
        greedy.stop();
        modest.stop();
        // The end of both modules has returned each timer they held.
        EXPECT_EQ(timer_free_count(), free);
    });
}

TEST(TimerRequests, AStopDoesNotWaitForASleeper) {
    run([] {
        const std::uint32_t free = timer_free_count();
        Guest guest;
        for (int round = 0; round < 40; ++round) {
            // Neither 0 nor -1, so the check below proves that the sleep did return.
            int result = 1;
            guest.begin([&] { result = guest.request(65791, 1ull, kHours, 0); });
            sleep_ms(50);
            // The sleeper holds one timer, which shows that it is really asleep before the stop.
            ASSERT_EQ(timer_free_count(), free - 1);
            const std::uint64_t before = hw::clock_now();
            guest.stop();
            // The stop breaks off the sleep; waiting for it would take an hour.
            ASSERT_LE(hw::clock_now() - before, 2 * kernel::kCountsPerTick);
            ASSERT_EQ(result, -1);
            ASSERT_EQ(timer_free_count(), free);
            guest.start();
        }
    });
}

TEST(TimerRequests, TheTimeFillsSixteenBytesOrNone) {
    run([] {
        pm_init();
        time_init();
        Guest guest;
        dxi_time_value ones;
        std::memset(&ones, 0xFF, sizeof ones);
        auto* time = guest.put(ones);
        EXPECT_EQ(guest.ask(65792, 20, time), -2);
        EXPECT_EQ(guest.ask(65792, 18, 0), -2);
        EXPECT_EQ(guest.ask(65792, 18, &ones), -1);
        // The AND is all ones only if neither buffer was written by the refused requests.
        EXPECT_EQ(time->ms & ones.ms, ~0ull);
        EXPECT_EQ(guest.ask(65792, 18, time), 0);
        // Compares 64 bits with a 32-bit count of seconds, so the upper half must have been
        // cleared as well.
        EXPECT_EQ(time->ms, time_get_secs());
        EXPECT_EQ(time->bytes[15], 0);
    });
}

TEST(CounterRequests, ReadAndConvert) {
    struct Case {
        std::uint32_t id, unit;
        std::uint64_t given;
        int answer;
        std::uint64_t result;
    };
    // 19.2e12 counts at 19,200 per millisecond make 1e9 ms, and 1000 s make 19.2e9 counts. The
    // refused cases keep the number they were given.
    static constexpr Case kCases[] = {
        {66663, 2, 19'200'000'000'000, 0, 1'000'000'000},
        {66664, 3, 1000, 0, 19'200'000'000},
        {66664, 4, 5, -2, 5},
        {66664, 3, 1ull << 60, -2, 1ull << 60},
    };
    run([] {
        Guest guest;
        // 300 seconds are 5.76e9 counts, more than 32 bits hold, so a reading cut to one word
        // would fail.
        sleep_ms(300'000);
        auto* number = guest.put(0ull);
        EXPECT_EQ(guest.ask(66662, number), 0);
        EXPECT_EQ(*number, hw::clock_now());
        EXPECT_EQ(guest.ask(66662, 0), -2);
        for (const Case& one : kCases) {
            *number = one.given;
            EXPECT_EQ(guest.ask(one.id, number, one.unit), one.answer) << one.given;
            EXPECT_EQ(*number, one.result);
        }
    });
}

}  // namespace
