/*
 * Exercises the timer service from definition to callback. Most tests go through `run`, which
 * starts a test kernel with the clock device and both timer tasks; the body then arms timers,
 * sleeps, and compares what the callbacks left in `calls` with the times and the order it expects.
 * Time is simulated, so a day passes quickly and many results can be compared exactly. The last
 * tests cover refused arguments and uses that are fatal.
 */
#include "core/services/timer/timer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "core/services/msg/testing.h"
#include "core/services/timer/testing.h"
#include "platform/hw/clock.h"
#include "platform/testing/fatal.h"

namespace {

// The tests also pass 1 for tenths of a millisecond, 3 for seconds, 4 for minutes and 5 for hours.
constexpr std::uint32_t kMs = 2;  // the unit
// 19,200 with the 19.2 MHz counter.
constexpr std::uint64_t kCountsPerMs = hw::kCountsPerSecond / 1000;

struct Call {
    std::uint32_t data;
    std::uint64_t time;
};
// Only one test clears this, so the others count on finding it empty when they begin.
std::vector<Call> calls;

// Runs in the task that makes the callback, so the time noted is that of the call, which may be
// later than the expiry.
void note(std::uint32_t data) { calls.push_back({data, hw::clock_now()}); }

std::vector<std::uint32_t> called() {
    std::vector<std::uint32_t> data;
    for (const Call& call : calls) data.push_back(call.data);
    return data;
}
using Data = std::vector<std::uint32_t>;

// The service spawns its tasks, so it is started inside the running kernel and before the body.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        body();
    });
}

void define(timer_type& timer, std::uint32_t data, timer_group_type* group = nullptr) {
    // A failed ASSERT leaves only this helper, and the test that called it goes on.
    ASSERT_EQ(timer_def_osal(&timer, group, kTimerNotifyFunc1, note, data), kTimerOk);
}

TEST(Timer, TenMinuteTimerFires144TimesADay) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 10, 10, 4);
        // 1,440 minutes at one expiry every 10 make 144, the last of them due just as this sleep
        // ends.
        testing_kernel::sleep_ms(24 * 3600 * 1000);
        timer_undef(&timer);
    });
    EXPECT_EQ(calls.size(), 144u);
}

TEST(Timer, HeldOffForThreePeriodsAndAHalfFiresOnceAndKeepsItsPhase) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 100, 100, kMs);
        const std::uint64_t start = hw::clock_now();
        testing_kernel::sleep_ms(50);
        // At priority 5 the hog outranks the timer tasks, which have 11 and 15, and holds them off
        // from 50 to 450 ms. The expiries at 100, 200, 300 and 400 ms become one call at 450, and
        // the next calls come at 500 and 600, still whole periods from the start.
        testing_kernel::spawn("hog", 5, [] { hw::busy_wait(400 * kCountsPerMs); });
        testing_kernel::sleep_ms(200);
        timer_undef(&timer);

        ASSERT_EQ(calls.size(), 3u);
        EXPECT_EQ((calls[0].time - start) / kCountsPerMs, 450u);
        EXPECT_EQ((calls[1].time - start) / kCountsPerMs, 500u);
        EXPECT_EQ((calls[2].time - start) / kCountsPerMs, 600u);
    });
}

TEST(Timer, AllSixtyFourExpireInOrderOfTimeThenOfArming) {
    run([] {
        std::mt19937 random(1);
        std::vector<timer_type> timers(64);
        std::vector<std::pair<std::uint32_t, std::uint32_t>> expected;
        for (int round = 0; round < 20; ++round) {
            calls.clear();
            expected.clear();
            // A power of two from 1 to 8,192. A small spread gives many timers the same time and
            // so tests the order of arming; a large one tests the order of time.
            const std::uint32_t spread = 1u << random() % 14;
            for (std::uint32_t i = 0; i < timers.size(); ++i) {
                define(timers[i], i);
                timer_set(&timers[i], 1 + random() % spread, 0, kMs);
            }
            // Some go and come again, so that lists are not only built but changed.
            for (std::uint32_t i = 0; i < timers.size(); i += 3) timer_clr(&timers[i], kMs);
            for (std::uint32_t i = 0; i < timers.size(); ++i) {
                const std::uint32_t time = 1 + random() % spread;
                // Starts every timer anew, whether it was cleared above or still runs, so only
                // these times count.
                timer_set(&timers[i], time, 0, kMs);
                expected.push_back({time, i});
            }
            // Pairs sort by time and then by index. The index is also the order of arming, which
            // is what must decide between equal times.
            std::sort(expected.begin(), expected.end());
            // Longer than the longest time, so the round ends with every timer expired and the
            // next may define them again.
            testing_kernel::sleep_ms(spread + 10);
            ASSERT_EQ(calls.size(), timers.size());
            for (std::uint32_t i = 0; i < calls.size(); ++i) {
                ASSERT_EQ(calls[i].data, expected[i].second) << "round " << round;
            }
        }
        EXPECT_EQ(timer_free_count(), 64u);
        EXPECT_EQ(timer_armed_count(), 0u);
    });
}

TEST(Timer, StoppingTellsWhatWasLeft) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 1000, 0, kMs);
        EXPECT_TRUE(timer_is_running(&timer));
        EXPECT_EQ(timer_get_duration(&timer, kMs), 1000u);
        // The same 1,000 ms read back in seconds.
        EXPECT_EQ(timer_get_duration(&timer, 3), 1u);
        testing_kernel::sleep_ms(400);
        EXPECT_NEAR(timer_get_remaining(&timer, kMs), 600, 10);
        EXPECT_EQ(timer_get_remaining(&timer, 5), 1u);  // not one hour, but running
        std::uint64_t left;
        EXPECT_EQ(timer_stop(&timer, kMs, &left), kTimerOk);
        EXPECT_NEAR(static_cast<double>(left), 600, 10);

        EXPECT_FALSE(timer_is_running(&timer));
        // For a timer that does not run, this form can only say 0, while `timer_stop` below gives
        // the reason.
        EXPECT_EQ(timer_clr(&timer, kMs), 0u);
        EXPECT_EQ(timer_stop(&timer, kMs, nullptr), kTimerNotArmed);
        EXPECT_EQ(timer.state, kTimerStateCleared);
        // Goes on to 1,400 ms, past the expiry that was first set at 1,000, to show that the
        // stopped timer stays silent.
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(calls.size(), 0u);
    });
}

TEST(Timer, UnitZeroOfThe32BitCallsIsTheSleepClock) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 1, 0, 0);
        // 19.2 MHz / 32,768 Hz is 585.9, taken as 586 counts. This call is a 64-bit one, so its
        // unit 0 gives counts and not the 1 that was set.
        EXPECT_EQ(timer_get_duration(&timer, 0), 586u);
        timer_set(&timer, 0xFFFFFFFF, 7, 0);
        // The largest 32-bit value times 586 needs more than 32 bits, so getting it back unchanged
        // shows that nothing was cut off on the way.
        EXPECT_EQ(timer_get_remaining(&timer, 0), 0xFFFFFFFFu);
        EXPECT_EQ(timer_get_reload(&timer, 0), 7u);
        // The same reload in counts: 7 sleep-clock ticks are 4,102.
        EXPECT_EQ(timer_get_reload_64(&timer, 0), 7u * 586);
        timer_undef(&timer);
    });
}

TEST(Timer, NotifiesAsDefined) {
    run([] {
        kron_signal_t signal{};
        kron_signal_init(&signal);
        // Bit 0x10 belongs to the timer defined next and 0x20 to nobody. Arming must clear the
        // first and leave the second.
        kron_signal_set(&signal, 0x30);
        timer_type by_signal{};
        timer_def_osal(&by_signal, nullptr, kTimerNotifySignal, &signal, 0x10);
        timer_set(&by_signal, 20, 0, kMs);
        EXPECT_EQ(kron_signal_get(&signal), 0x20u) << "a bit of an earlier expiry is stale";

        // Static, so that the lambda can use it without a capture and still convert to a plain
        // function pointer.
        static std::string threads;
        const timer_func2 elapsed = [](std::uint32_t ms, std::uint32_t data) {
            char name[20];
            kron_thread_get_name(name, sizeof name);
            threads += std::string(name) + " ";
            note(ms + data);
        };
        timer_type in_slave{}, in_timer{};
        timer_define(&in_slave, nullptr, kTimerNotifyFunc2, elapsed, 1000, 1);
        timer_define(&in_timer, nullptr, kTimerNotifyFunc2, elapsed, 2000, 0);
        timer_set(&in_slave, 30, 0, kMs);
        timer_set(&in_timer, 40, 0, kMs);

        // The wait is for 0x10 but returns the whole word: the 0x20 that was left and the 0x10
        // that the expiry set.
        EXPECT_EQ(kron_signal_wait(&signal, 0x10, 0), 0x30u);
        testing_kernel::sleep_ms(100);
        // Each value is the elapsed time plus the timer's data: 30 + 1000 and 40 + 2000.
        EXPECT_EQ(called(), (Data{1030, 2040}));
        EXPECT_EQ(threads, "tmr_slave1 timer ");
    });
}

TEST(Timer, NotificationOfARunningTimerIsReplaced) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 20, 0, kMs);
        timer_params_type params;
        ASSERT_EQ(timer_get_params(&timer, &params), kTimerOk);
        params.notify.data = 2;
        EXPECT_EQ(timer_set_params(&timer, 191, &params), kTimerBadArgument);
        EXPECT_EQ(timer_set_params(&timer, 190, &params), kTimerOk);
        // The replacement above has been accepted by now, so this refusal must leave that one in
        // force.
        params.notify.type = kTimerNotifySignal;
        EXPECT_EQ(timer_set_params(&timer, 190, &params), kTimerBadArgument);
        // The timer still expires 20 ms after its start, now with the new data: replacing the
        // notification does not stop it.
        testing_kernel::sleep_ms(30);
        EXPECT_EQ(called(), Data{2});
    });
}

TEST(Timer, PausedTimerKeepsItsTime) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        timer_set(&timer, 100, 0, kMs);
        testing_kernel::sleep_ms(40);
        EXPECT_EQ(timer_pause(&timer), kTimerOk);
        EXPECT_EQ(timer_paused_count(), 1u);
        // Unlike a running timer, whose new definition is fatal, a paused one just refuses it.
        EXPECT_EQ(timer_def_osal(&timer, nullptr, kTimerNotifyFunc1, note, 2), kTimerPaused);
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(calls.size(), 0u);

        EXPECT_EQ(timer_resume(&timer), kTimerOk);
        EXPECT_EQ(timer_resume(&timer), kTimerNotArmed);
        const std::uint64_t resumed = hw::clock_now();
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(calls.size(), 1u);
        // Paused after 40 of its 100 ms, it has 60 left; the 1,000 ms spent paused do not count.
        EXPECT_NEAR(static_cast<double>(calls[0].time - resumed) / kCountsPerMs, 60, 10);

        timer_set(&timer, 100, 0, kMs);
        timer_pause(&timer);
        // Clearing must also end the pause, or the paused count and the timer's place would stay
        // taken.
        timer_clr(&timer, kMs);
        EXPECT_EQ(timer_paused_count(), 0u);
        EXPECT_EQ(timer_free_count(), 64u);
    });
}

TEST(Timer, DisabledGroupExpiresWhenItIsEnabled) {
    run([] {
        // A group that has been used stays linked in the ring of groups, so it must not live on
        // the stack.
        static timer_group_type group;
        timer_type timers[4]{};
        // The last timer goes to the default group and shows that other groups run on.
        for (std::uint32_t i = 0; i < 4; ++i) define(timers[i], i, i == 3 ? nullptr : &group);
        timer_set(&timers[0], 300, 0, kMs);
        // Timer 0 is already armed and gets moved to the group's list, while 1 and 2 go straight
        // there when they are set.
        timer_group_disable(&group);
        timer_set(&timers[1], 200, 0, kMs);  // armed later, due earlier
        timer_set(&timers[2], 900, 0, kMs);
        timer_set(&timers[3], 250, 0, kMs);
        testing_kernel::sleep_ms(500);
        EXPECT_EQ(called(), Data{3});
        // A parked timer counts as running, although its time passed at 300 ms.
        EXPECT_TRUE(timer_is_running(&timers[0]));

        timer_group_enable(&group);
        testing_kernel::sleep_ms(10);
        // Both overdue timers come at once and by expiry, 200 before 300, although 0 was parked
        // first.
        EXPECT_EQ(called(), (Data{3, 1, 0}));
        testing_kernel::sleep_ms(500);
        // Timer 2 kept its expiry at 900 ms while it was parked, and the clock now stands at about
        // 1,010.
        EXPECT_EQ(called(), (Data{3, 1, 0, 2}));
    });
}

TEST(Timer, OnlyNonDeferrableTimersKeepTheSystemAwake) {
    run([] {
        kron_signal_t changed{};
        kron_signal_init(&changed);
        EXPECT_EQ(timer_register_change_notify(4, &changed, 1), kTimerBadArgument);
        EXPECT_EQ(timer_register_change_notify(1, &changed, 1), kTimerOk);

        // From here on a timer without a group no longer keeps the system awake; the next two
        // calls answer OK but change nothing.
        timer_group_set_deferrable(&timer_default_group, true);
        timer_group_set_deferrable(&timer_default_group, false);        // stays
        timer_group_set_deferrable(&timer_non_deferrable_group, true);  // likewise
        timer_type early{}, late{};
        define(early, 1);
        define(late, 2, &timer_non_deferrable_group);
        timer_set(&early, 100, 0, kMs);
        // The only timer that runs is deferrable, so there is nothing to wake for, and the
        // listener has heard nothing.
        EXPECT_EQ(timer_get_ticks_till_next(), kTimerNever);
        EXPECT_EQ(kron_signal_get(&changed), 0u);
        timer_set(&late, 300, 0, kMs);
        // The deferrable timer at 100 ms is passed over for the one at 300.
        EXPECT_EQ(timer_get_ticks_till_next(), 300 * kCountsPerMs);
        EXPECT_EQ(timer_get_first_non_deferrable_64(0), timer_get_expiry_64(&late, 0));
        EXPECT_EQ(kron_signal_get(&changed), 1u);
        timer_clr(&late, kMs);
        // With `late` gone only the deferrable timer is left, though it is still armed.
        EXPECT_EQ(timer_get_ticks_till_next(), kTimerNever);
    });
}

TEST(Timer, PowerCollapseHoldsTheMatch) {
    run([] {
        timer_type first{}, second{};
        define(first, 1);
        define(second, 2);
        timer_set(&first, 100, 0, kMs);
        EXPECT_EQ(timer_sleep_defer_begin(), 100 * kCountsPerMs);
        // Due before the first timer, but the match is already held and must not move forward for
        // it.
        timer_set(&second, 50, 0, kMs);
        testing_kernel::sleep_ms(70);
        // At 70 ms the second timer is 20 ms overdue and still waits for the end of the deferral.
        EXPECT_EQ(calls.size(), 0u);
        timer_sleep_defer_end();
        testing_kernel::sleep_ms(10);
        // Ending the deferral lets the overdue timer out at once, at 70 ms; the first still comes
        // at its own 100.
        EXPECT_EQ(called(), Data{2});
        testing_kernel::sleep_ms(50);
        EXPECT_EQ(called(), (Data{2, 1}));
    });
}

TEST(Timer, AbsoluteTimeInThePastExpiresAtOnce) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        testing_kernel::sleep_ms(100);
        // The expiry lies 50 ms before now, so the timer is due as soon as it is set.
        timer_set_absolute(&timer, hw::clock_now() - 50 * kCountsPerMs);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(called(), Data{1});
        timer_set_absolute(&timer, hw::clock_now() + 50 * kCountsPerMs);
        EXPECT_EQ(timer_get_remaining(&timer, kMs), 50u);
        timer_undef(&timer);
    });
}

TEST(Timer, TimeBeyondAllTimeNeverExpires) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        // So many hours exceed what 64 bits of counts can hold; the expiry must stop at
        // `kTimerNever` instead of wrapping round to an early time.
        timer_set_64(&timer, ~std::uint64_t{0}, 0, 5);
        testing_kernel::sleep_ms(1000);
        EXPECT_TRUE(timer_is_running(&timer));
        EXPECT_EQ(timer_get_expiry_64(&timer, 0), kTimerNever);
        timer_undef(&timer);
    });
    EXPECT_EQ(calls.size(), 0u);
}

TEST(Timer, EndedTaskLosesItsTimersOnly) {
    run([] {
        // Static, so that the other thread's lambda can use `theirs` without a capture.
        static timer_type theirs, mine;
        define(mine, 1);
        define(theirs, 2);
        timer_set(&mine, 50, 0, kMs);
        const kron_thread_t thread = testing_kernel::spawn("other", 20, [] {
            timer_set(&theirs, 50, 0, kMs);
            testing_kernel::sleep_ms(20);
        });
        // The other thread has armed its timer and sleeps. Its timers go by the thread that armed
        // them, so `mine` must stay and still fire at 50 ms.
        timer_clr_task_timers(thread);
        EXPECT_EQ(theirs.state, kTimerStateCleared);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(called(), Data{1});
    });
}

TEST(Timer, SleepBlocksForThatLong) {
    run([] {
        std::string log;
        testing_msg::capture(&log);
        const std::uint64_t start = hw::clock_now();
        timer_sleep_ms(35);
        // Exact, which shows that a timer counted the time: the kernel's own sleep would have been
        // rounded up to its ticks.
        EXPECT_EQ((hw::clock_now() - start) / kCountsPerMs, 35u);
        timer_sleep(2, 3, false);
        // 35 ms and then 2 seconds.
        EXPECT_EQ((hw::clock_now() - start) / kCountsPerMs, 2035u);
        // The log is a local string, so the capture ends before the string does.
        testing_msg::capture(nullptr);
        EXPECT_NE(
            log.find("TIMER_SLEEP: Entering timer_sleep, taskname = test; timeout=35; unit=2"),
            std::string::npos);
    });
}

TEST(Timer, ModuleTimerGoesToTheNotifier) {
    run([] {
        // Static, since the service goes on using the notifier after this call.
        static constexpr timer_module_notifier kNotifier{
            .armed = [](const timer_type&) {},
            .expired =
                [](const timer_type& one) {
                    // Borrows the fields of `Call`: `data` takes the module and `time` the timer's
                    // data, hence the 7 and the 5 below.
                    calls.push_back({one.process_id, one.notify.data});
                },
            .withdraw = [](const timer_type&) { return false; }};
        timer_notify_modules(kNotifier);
        timer_type timer{};
        // Set before the definition, which reads the origin to tell a module's own timer.
        timer.origin = kTimerOriginModule;
        timer.process_id = 7;
        define(timer, 5);
        timer_set(&timer, 10, 0, kMs);
        testing_kernel::sleep_ms(20);
    });
    ASSERT_EQ(calls.size(), 1u);
    EXPECT_EQ(calls[0].data, 7u);
    EXPECT_EQ(calls[0].time, 5u);
}

// How many of the timers that module gets to run.
std::uint32_t start_for(std::uint32_t module, std::vector<timer_type>& timers) {
    return std::ranges::count_if(timers, [=](timer_type& timer) {
        define(timer, module);
        // Has to stand between the definition and the first start, so that the start draws from
        // the module's share.
        timer_for_module(&timer, module);
        return timer_set(&timer, 1, 0, 3) == kTimerOk;
    });
}

TEST(Timer, ModulesLeaveTimersToEachOtherAndToTheFirmware) {
    run([] {
        std::vector<std::vector<timer_type>> timers(9, std::vector<timer_type>(32));
        Data got;
        for (std::uint32_t module = 1; module <= 7; ++module) {
            got.push_back(start_for(module, timers[module]));
        }
        // A module gets one more only while it holds fewer than are left of the 32. The first
        // holds 15 with 17 left, gets a 16th, and then 16 is not below 16. The second stops
        // likewise at 8 of the 16 left, and so on; the sixth takes the last one and the seventh
        // gets none.
        EXPECT_EQ(got, (Data{16, 8, 4, 2, 1, 1, 0}));
        // The firmware does not draw from the modules' share, so the other 32 of the 64 are all
        // there for it.
        EXPECT_EQ(start_for(0, timers[0]), 32u);
        EXPECT_EQ(timer_set(&timers[1][0], 1, 0, 3), kTimerOk) << "it runs, so it has its place";

        testing_kernel::sleep_ms(1100);
        // The 32 of the modules and the 32 of the firmware; the timer that was set twice still
        // calls once.
        EXPECT_EQ(calls.size(), 64u);
        // The expiries gave all places back, so the module that got none before now does as well
        // as the first one did.
        EXPECT_EQ(start_for(7, timers[7]), 16u);
        // Lets the last timers expire before their records go out of scope.
        testing_kernel::sleep_ms(1100);
    });
}

TEST(Timer, ReservedTimerKeepsItsPlaceUntilItIsUndefined) {
    run([] {
        std::vector<timer_type> timers(17);
        for (timer_type& timer : timers) {
            define(timer, 1);
            // The first 16 reservations use up what one module may hold, so the 17th is refused.
            const int expected = &timer == &timers.back() ? kTimerNoneFree : kTimerOk;
            EXPECT_EQ(timer_reserve_for_module(&timer, 1), expected);
        }
        EXPECT_EQ(timer_set(&timers[0], 10, 0, kMs), kTimerOk);
        testing_kernel::sleep_ms(20);
        // The first timer has expired by now but keeps its reserved place, so there is still none
        // for this one, whose start draws from the module's share as well.
        EXPECT_EQ(timer_set(&timers.back(), 10, 0, kMs), kTimerNoneFree);
        timer_undef(&timers[0]);
        // `timer_undef` gave the place back, so the same reservation now succeeds.
        EXPECT_EQ(timer_reserve_for_module(&timers.back(), 1), kTimerOk);
    });
}

TEST(Timer, ReloadWithinTheLookAheadLetsThePassEnd) {
    run([] {
        timer_type timer{};
        define(timer, 1);
        // Unit 1 is a tenth of a millisecond, so the 10 ms below hold about 100 periods. Each
        // expiry sets the next one very close ahead, and serving them must still let the test
        // thread go on.
        timer_set(&timer, 1, 1, 1);
        testing_kernel::sleep_ms(10);
        timer_undef(&timer);
    });
    EXPECT_NEAR(static_cast<double>(calls.size()), 100, 2);
}

TEST(Timer, BehindASleepingCallbackOneExpiryWaitsAndAStopWithdrawsIt) {
    run([] {
        // Sleeps in the callback task from 5 to about 205 ms, so the expiries of the other three
        // timers have to wait behind it.
        const timer_func1 sleeper = [](std::uint32_t) { timer_sleep_ms(200); };
        timer_type slow{}, periodic{}, stopped{}, restarted{};
        timer_def_osal(&slow, nullptr, kTimerNotifyFunc1, sleeper, 0);
        define(periodic, 1);
        define(stopped, 2);
        define(restarted, 3);
        timer_set(&slow, 5, 0, kMs);
        // Expires some 140 times by 150 ms, yet only one call may be waiting.
        timer_set(&periodic, 10, 1, kMs);
        for (timer_type* timer : {&stopped, &restarted}) timer_set(timer, 20, 0, kMs);
        testing_kernel::sleep_ms(150);
        // Ends further expiries but leaves the waiting one, which is the single call found at the
        // end.
        timer_pause(&periodic);
        // The time of 20 ms is long past, but the expiry still waits for its callback, so the stop
        // withdraws it and answers OK, not 14.
        EXPECT_EQ(timer_stop(&stopped, kMs, nullptr), kTimerOk);
        // The new start, for 100 seconds, must drop the old expiry that waits.
        timer_set(&restarted, 100, 0, 3);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(called(), Data{1});
    });
}

TEST(Timer, CallbackInTheTimerTaskMaySleep) {
    run([] {
        const timer_func1 sleeper = [](std::uint32_t data) {
            // In the timer task this sleep cannot use a timer, so the kernel counts it in whole
            // ticks.
            timer_sleep_ms(35);
            note(data);
        };
        timer_type timer{};
        timer_define(&timer, nullptr, kTimerNotifyFunc1, sleeper, 1, 0);
        const std::uint64_t start = hw::clock_now();
        timer_set(&timer, 9, 0, kMs);
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(called(), Data{1});
        // 9 ms until the expiry and 35 of sleep make 44, a lower bound because the sleep is
        // rounded up.
        EXPECT_GE(calls[0].time - start, 44 * kCountsPerMs);
    });
}

TEST(Timer, BadDefinitionsAreRefused) {
    // No kernel runs here, so bad arguments have to be refused before the service is needed.
    timer_type timer{};
    EXPECT_EQ(timer_def_osal(nullptr, nullptr, kTimerNotifyFunc1, note, 0), kTimerBadArgument);
    EXPECT_EQ(timer_def_osal(&timer, nullptr, 3, note, 0), kTimerBadArgument);
    EXPECT_EQ(timer_def_osal(&timer, nullptr, kTimerNotifyFunc1, nullptr, 1), kTimerBadArgument);
    EXPECT_EQ(timer_define(&timer, nullptr, kTimerNotifyFunc1, note, 0, 2), kTimerBadArgument);
    EXPECT_EQ(timer_undef(nullptr), kTimerBadArgument);
}

TEST(Timer, ImpossibleUseIsFatal) {
    struct Case {
        const char* name;
        void (*use)();
    };
    // One more than can run at once. Static, so that the cases below need no capture and fit a
    // plain function pointer.
    static timer_type timers[65];
    const Case cases[] = {
        {"a 65th timer",
         [] {
             for (timer_type& timer : timers) {
                 define(timer, 0);
                 // A full second keeps the first 64 running while the 65th is set.
                 timer_set(&timer, 1, 0, 3);
             }
         }},
        {"an armed timer defined again",
         [] {
             define(timers[0], 0);
             timer_set(&timers[0], 1, 0, 3);
             define(timers[0], 0);
         }},
        {"type 2 armed",
         [] {
             timer_def_osal(&timers[0], nullptr, 2, nullptr, 0);
             // The result of the definition is ignored here; what must be fatal is the start.
             timer_set(&timers[0], 1, 0, 3);
         }},
        {"no callback",
         [] {
             timer_def_osal(&timers[0], nullptr, kTimerNotifyFunc1, nullptr, 0);
             timer_set(&timers[0], 1, 0, 3);
             // Sleeps past the expiry at 1,000 ms, when the missing function would be called.
             testing_kernel::sleep_ms(1100);
         }},
        {"sleep ended twice", [] { timer_sleep_defer_end(); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // The text is the file name that the service gives to `ERR_FATAL`, so a fatal error from
        // elsewhere does not match.
        EXPECT_FATAL(run(c.use), "timer.c");
    }
}

}  // namespace
