/*
 * Tests the tick timers and the microsecond timers below them inside `testing_kernel::run`.
 * Callbacks count in the shared `calls`, while the test body sleeps past the expected expiries and
 * compares the count. `make` and `hw_timer` build a timer of either kind from an attribute list,
 * and check the result of its creation as well. Nothing here sets `calls` back, so each test
 * relies on finding it at zero.
 */
#include <gtest/gtest.h>

#include "core/services/time/time.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/testing.h"

namespace {

int calls;

// A time of zero must be refused, and the handle returned is then null. The callback gets the
// address of `calls` as its argument.
M2MB_OS_TMR_T* make(M2MB_OS_TMR_CALLBACK callback, std::uint32_t time, std::uint32_t periodic) {
    M2MB_OS_TMR_ATTR_T* attr = nullptr;
    m2mb_os_tmr_setAttrItem(&attr, 5, M2MB_OS_TMR_SEL_CMD_CREATE_ATTR, M2MB_OS_TMR_SEL_CMD_CALLBACK,
                            M2MB_OS_TMR_SEL_CMD_ARGUMENT, M2MB_OS_TMR_SEL_CMD_TIME,
                            M2MB_OS_TMR_SEL_CMD_PERIODIC, nullptr, callback, &calls, time,
                            periodic);
    M2MB_OS_TMR_T* timer = nullptr;
    EXPECT_EQ(m2mb_os_tmr_init(&timer, &attr), time != 0 ? M2MB_OS_SUCCESS : M2MB_OS_ZERO_TIME);
    return timer;
}

void count(M2MB_OS_TMR_T*, void* argument) { ++*static_cast<int*>(argument); }

// The length is 0 because only texts use it; 0xDEAD would show an item that was never written.
std::uint32_t item(M2MB_OS_TMR_T* timer, std::uint32_t selector) {
    std::uint32_t value = 0xDEAD;
    EXPECT_EQ(m2mb_os_tmr_getItem(timer, selector, &value, 0), M2MB_OS_SUCCESS);
    return value;
}

TEST(Timer, ExpiresOnceOrAgainAndAgain) {
    testing_kernel::run([] {
        testing_os::start();
        EXPECT_EQ(make(count, 0, 0), nullptr);
        M2MB_OS_TMR_T* once = make(count, 10, 0);
        EXPECT_EQ(m2mb_os_tmr_start(once), M2MB_OS_SUCCESS);
        testing_kernel::sleep_ms(50);
        // Neither a jump of the tick count nor a clock set a year ahead may move the expiry or the
        // ticks left.
        m2mb_os_setSysTicks(m2mb_os_getSysTicks() + 100'000);
        time_julian_type now;
        time_get_julian(&now);
        ++now.year;
        time_set_julian(&now);
        // 50 ms of the 10 ticks have passed and count as 5, which leaves 5.
        EXPECT_NEAR(item(once, M2MB_OS_TMR_SEL_CMD_TICKS_LEFT), 5, 1);
        // Long enough for several periods, to show that a timer that isn't periodic expires once.
        testing_kernel::sleep_ms(500);
        EXPECT_EQ(calls, 1);
        EXPECT_EQ(item(once, M2MB_OS_TMR_SEL_CMD_STATE), M2MB_OS_TMR_STOPPED);
        EXPECT_EQ(item(once, M2MB_OS_TMR_SEL_CMD_TICKS_LEFT), 0u);

        M2MB_OS_TMR_T* again = make(count, 10, 1);
        m2mb_os_tmr_start(again);
        // A period is 10 ticks or about 102 ms, so five fit into 550 ms and the sixth does not.
        testing_kernel::sleep_ms(550);
        EXPECT_EQ(calls, 1 + 5);
        EXPECT_EQ(item(again, M2MB_OS_TMR_SEL_CMD_STATE), M2MB_OS_TMR_RUNNING);

        const std::pair<std::uint32_t, M2MB_OS_RESULT_E> fixed[] = {
            {M2MB_OS_TMR_SEL_CMD_CALLBACK, M2MB_OS_CALLBACK_FIXED},
            {M2MB_OS_TMR_SEL_CMD_ARGUMENT, M2MB_OS_ARGUMENT_FIXED},
            {M2MB_OS_TMR_SEL_CMD_TIME, M2MB_OS_TIME_FIXED},
            {M2MB_OS_TMR_SEL_CMD_PERIODIC, M2MB_OS_PERIODIC_FIXED},
        };
        // The timer is still running here, and each item has its own refusal.
        for (const auto& [selector, result] : fixed) {
            EXPECT_EQ(m2mb_os_tmr_setItem(again, selector, 1), result);
        }
        EXPECT_EQ(m2mb_os_tmr_stop(again), M2MB_OS_SUCCESS);
        // Once stopped it takes the changes: one tick and no repetition, hence a single further
        // call in the same 550 ms.
        EXPECT_EQ(m2mb_os_tmr_setItem(again, M2MB_OS_TMR_SEL_CMD_PERIODIC, 0), M2MB_OS_SUCCESS);
        EXPECT_EQ(m2mb_os_tmr_setItem(again, M2MB_OS_TMR_SEL_CMD_TIME, 1), M2MB_OS_SUCCESS);
        m2mb_os_tmr_start(again);
        testing_kernel::sleep_ms(550);
        EXPECT_EQ(calls, 1 + 5 + 1);
    });
}

// Global because the callback that deletes it captures nothing and can't be given a second timer.
M2MB_OS_TMR_T* other;

TEST(Timer, MayBeDeletedByACallback) {
    testing_kernel::run([] {
        testing_os::start();
        std::uint32_t before, after;
        m2mb_os_getMemInfo(1, &before);
        const auto delete_both = [](M2MB_OS_TMR_T* timer, void*) {
            ++calls;
            EXPECT_EQ(m2mb_os_tmr_deinit(timer), M2MB_OS_SUCCESS);
            EXPECT_EQ(m2mb_os_tmr_deinit(other), M2MB_OS_SUCCESS);
        };
        M2MB_OS_TMR_T* first = make(delete_both, 1, 1);
        other = make(count, 1, 1);  // due in the same moment: its expiry is on its way already
        m2mb_os_tmr_start(first);
        m2mb_os_tmr_start(other);
        testing_kernel::sleep_ms(100);
        // Only the first timer's callback has run. The other was deleted with its expiry pending,
        // and neither that expiry nor the first timer's next period may still call.
        EXPECT_EQ(calls, 1);
        m2mb_os_getMemInfo(1, &after);
        EXPECT_EQ(after, before);
    });
}

// The period is in microseconds. The list is gone after a failure too, unlike with
// `m2mb_os_tmr_init`, which leaves it to the caller.
M2MB_HWTMR_T* hw_timer(std::uint32_t period, std::uint32_t restart, std::uint32_t start,
                       M2MB_HWTMR_RESULT expected = M2MB_HWTMR_SUCCESS) {
    const M2MB_HWTMR_CALLBACK callback = [](M2MB_HWTMR_T*, void*) { ++calls; };
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
                           M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr, callback, period, restart,
                           start);
    M2MB_HWTMR_T* timer = nullptr;
    EXPECT_EQ(m2mb_hwTmr_init(&timer, &attr), expected);
    EXPECT_EQ(attr, nullptr);
    return timer;
}

TEST(HwTimer, RunsUntilStopped) {
    testing_kernel::run([] {
        testing_os::start();
        hw_timer(0, 0, 0, M2MB_HWTMR_ZERO_PERIOD);
        // 50 microseconds are below the shortest period and are raised to 100.
        M2MB_HWTMR_T* shortest = hw_timer(50, 0, 0);
        std::uint32_t period;
        m2mb_hwTmr_getItem(shortest, M2MB_HWTMR_SEL_CMD_PERIOD, &period);
        EXPECT_EQ(period, 100u);
        // A timer that never ran gives another answer than one that is stopped a second time, as
        // happens further down.
        EXPECT_EQ(m2mb_hwTmr_stop(shortest), M2MB_HWTMR_NOT_STARTED);
        EXPECT_EQ(m2mb_hwTmr_deinit(shortest), M2MB_HWTMR_SUCCESS);
        EXPECT_EQ(m2mb_hwTmr_start(shortest), M2MB_HWTMR_INVALID);
        EXPECT_EQ(m2mb_hwTmr_start(nullptr), M2MB_HWTMR_NULL_ARGUMENT);

        // It starts by itself and expires every 20 ms, five times in 110 ms.
        M2MB_HWTMR_T* timer = hw_timer(20'000, 1, 1);
        testing_kernel::sleep_ms(110);
        EXPECT_EQ(calls, 5);
        EXPECT_EQ(m2mb_hwTmr_setItem(timer, M2MB_HWTMR_SEL_CMD_PERIOD, 5), M2MB_HWTMR_PERIOD_FIXED);
        EXPECT_EQ(m2mb_hwTmr_stop(timer), M2MB_HWTMR_SUCCESS);
        EXPECT_EQ(m2mb_hwTmr_stop(timer), M2MB_HWTMR_STOPPED);
        // Three ticks of 10.185 ms are 30,555 microseconds. The new period must not set the
        // stopped timer going, so the count stays at 5.
        EXPECT_EQ(m2mb_hwTmr_setItem(timer, M2MB_HWTMR_SEL_CMD_TICKS, 3), M2MB_HWTMR_SUCCESS);
        m2mb_hwTmr_getItem(timer, M2MB_HWTMR_SEL_CMD_PERIOD, &period);
        EXPECT_EQ(period, 30'555u);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(calls, 5);
    });
}

TEST(HwTimer, RunsForHours) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_HWTMR_T* timer = hw_timer(100, 0, 0);
        // More microseconds than 32 bits can hold. Cut to 32 bits it would be 2,905,032,704, about
        // 48 minutes, and the first check below would find a call too early.
        constexpr std::uint64_t kTwoHours = 7'200'000'000;
        EXPECT_EQ(m2mb_hwTmr_setPeriod(timer, kTwoHours), M2MB_HWTMR_SUCCESS);
        m2mb_hwTmr_start(timer);
        // One second short of the two hours; the second sleep ends one second past them.
        testing_kernel::sleep_ms(7'199'000);
        EXPECT_EQ(calls, 0);
        testing_kernel::sleep_ms(2'000);
        EXPECT_EQ(calls, 1);
    });
}

TEST(HwTimer, HasNoCallbackUnderWayOnceItIsDeleted) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_HWTMR_T* timer = hw_timer(10'000, 1, 0);
        // Counts only after its sleep, so the count tells whether a callback that has begun is
        // also finished.
        const M2MB_HWTMR_CALLBACK slow = [](M2MB_HWTMR_T*, void*) {
            testing_kernel::sleep_ms(50);
            ++calls;
        };
        m2mb_hwTmr_setItem(timer, M2MB_HWTMR_SEL_CMD_CALLBACK, slow);
        m2mb_hwTmr_start(timer);
        // The callback began at 10 ms and sleeps until 60 ms, so it is under way now.
        testing_kernel::sleep_ms(30);
        M2MB_HWTMR_T* idle = hw_timer(1'000'000, 1, 1);
        EXPECT_EQ(m2mb_hwTmr_deinit(idle), M2MB_HWTMR_SUCCESS);
        EXPECT_EQ(calls, 0) << "only its own is waited for";
        // The deletion has to wait for this timer's own callback, which is why the count is 1 as
        // soon as it returns.
        EXPECT_EQ(m2mb_hwTmr_deinit(timer), M2MB_HWTMR_SUCCESS);
        EXPECT_EQ(calls, 1);
        // Many periods of 10 ms pass without another call.
        testing_kernel::sleep_ms(200);
        EXPECT_EQ(calls, 1);
    });
}

}  // namespace
