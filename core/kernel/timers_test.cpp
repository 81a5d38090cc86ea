/*
 * Checks timers by when their functions run: callbacks append the current tick to `g_expiries`,
 * and the tests compare that list with exact tick numbers. Those numbers count from tick 0 at the
 * start of a body and assume an empty list. Signals, refusals and deletion from inside the
 * function are checked through bits and results instead.
 */
#include "core/kernel/timers.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/kernel/results.h"
#include "core/kernel/testing.h"
#include "platform/hw/clock.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::run;
using testing_kernel::sleep_ms;

constexpr std::uint64_t kTick = kernel::kCountsPerTick;

std::vector<kernel::Ticks> g_expiries;

// The attributes start zeroed, so the type is 0 and the timer runs from creation. The function
// records the tick at which it is called, which can be later than the expiry if its task has to
// wait.
kron_timer_attr_t calling(std::uint64_t duration, std::uint64_t reload) {
    kron_timer_attr_t attr{};
    kron_timer_attr_set_duration(&attr, duration);
    kron_timer_attr_set_expiry(&attr, reload);
    kron_timer_attr_set_callback(
        &attr, [](std::uint32_t) { g_expiries.push_back(kernel::tick_get()); }, 0);
    return attr;
}

TEST(Timers, AttributesKeepWholeTicks) {
    const struct {
        // 250'000 counts are 1.3 ticks and come back as one, 192'000. The last case is
        // 5'760'000'000 counts, too many for 32 bits.
        std::uint64_t set, got;
    } cases[] = {{95'999, 0},
                 {192'000, 192'000},
                 {250'000, 192'000},
                 {300 * std::uint64_t{hw::kCountsPerSecond}, 300 * std::uint64_t{19'200'000}}};
    for (const auto& c : cases) {
        kron_timer_attr_t attr{};
        // Starts at 1 so that the expected 0 of the first case proves the getter wrote it.
        std::uint64_t counts = 1;
        EXPECT_EQ(kron_timer_attr_set_duration(&attr, c.set), 0);
        EXPECT_EQ(kron_timer_attr_get_duration(&attr, &counts), 0);
        EXPECT_EQ(counts, c.got);
    }
    EXPECT_EQ(kron_timer_attr_get_expiry(nullptr, nullptr), kKronBadArgument);
}

TEST(Timers, ReloadStopStartAndRestart) {
    run([] {
        const kron_timer_attr_t attr = calling(3 * kTick, 2 * kTick);
        kron_timer_t timer = nullptr;
        ASSERT_EQ(kron_timer_create(&timer, &attr), 0);
        sleep_ms(80);
        // First after 3 ticks, then every 2. The sleep ends at tick 8, just before the next expiry
        // at 9.
        EXPECT_EQ(g_expiries, (std::vector<kernel::Ticks>{3, 5, 7}));

        EXPECT_EQ(kron_timer_stop(timer), 0);
        sleep_ms(80);
        EXPECT_EQ(g_expiries.size(), 3u);

        g_expiries.clear();
        // It is tick 16 now, so 4 more make 20. The old reload of 2 ticks must not come back,
        // though the sleep leaves room for several.
        EXPECT_EQ(kron_timer_restart(timer, 4 * kTick), 0);
        kron_timer_attr_t now{};
        std::uint64_t remaining = 0;
        EXPECT_EQ(kron_timer_get_attr(timer, &now), 0);
        EXPECT_EQ(kron_timer_attr_get_remaining(&now, &remaining), 0);
        EXPECT_EQ(remaining, 4 * kTick);
        sleep_ms(200);
        EXPECT_EQ(g_expiries, (std::vector<kernel::Ticks>{20}));
        EXPECT_EQ(kron_timer_delete(timer), 0);
    });
}

// The caller is more urgent than the tasks that run the functions.
TEST(Timers, AnExpiryOnItsWayEndsWithAStopOrARestart) {
    run(
        [] {
            const kron_timer_attr_t attr = calling(kTick, 0);
            kron_timer_t stopped = nullptr, restarted = nullptr, left = nullptr;
            for (kron_timer_t* timer : {&stopped, &restarted, &left}) {
                ASSERT_EQ(kron_timer_create(timer, &attr), 0);
            }
            // Spins past the expiry at tick 1 without giving up the processor, so all three
            // functions are due but none has begun.
            hw::busy_wait(kTick);
            EXPECT_EQ(kron_timer_stop(stopped), 0);
            EXPECT_EQ(kron_timer_restart(restarted, 5 * kTick), 0);
            sleep_ms(100);
            // The stopped timer is missing, the untouched one runs at tick 1 as soon as the caller
            // sleeps, and the restarted one at 1 + 5 = 6.
            EXPECT_EQ(g_expiries, (std::vector<kernel::Ticks>{1, 6}));
        },
        1);
}

TEST(Timers, SetsBitsOfASignalOnceStarted) {
    run([] {
        kron_signal_t signal;
        kron_signal_init(&signal);
        kron_timer_attr_t attr{};
        kron_timer_attr_set_duration(&attr, 2 * kTick);
        kron_timer_attr_set_signal(&attr, &signal, 0x30);
        // Created but not started: the first 50 ms outlast the 2-tick duration and still set no
        // bits.
        kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
        kron_timer_t timer;
        ASSERT_EQ(kron_timer_create(&timer, &attr), 0);
        sleep_ms(50);
        EXPECT_EQ(kron_signal_get(&signal), 0u);
        EXPECT_EQ(kron_timer_start(timer), 0);
        sleep_ms(50);
        EXPECT_EQ(kron_signal_get(&signal), 0x30u);
    });
}

TEST(Timers, Refusals) {
    // Neither function nor signal is chosen, so creation goes through and the expiry itself is
    // fatal.
    EXPECT_FATAL(run([] {
                     kron_timer_attr_t attr{};
                     kron_timer_t timer;
                     kron_timer_create(&timer, &attr);
                     sleep_ms(20);
                 }),
                 "kron_timer");
    run([] {
        kron_timer_attr_t attr = calling(kTick, kTick);
        kron_timer_t timer;
        attr.type = kTimerNoReload;
        // `calling` gave a reload of one tick, which the no-reload type rules out.
        EXPECT_EQ(kron_timer_create(&timer, &attr), kKronBadArgument);
        EXPECT_EQ(kron_timer_create(&timer, nullptr), kKronBadArgument);
        EXPECT_EQ(kron_timer_start(nullptr), kKronBadArgument);
        attr.type = 0;
        ASSERT_EQ(kron_timer_create(&timer, &attr), 0);
        EXPECT_EQ(kron_timer_delete(timer), 0);
        // The handle now points to released memory; it is refused because its address is no longer
        // in the list of live timers.
        EXPECT_EQ(kron_timer_delete(timer), kKronBadArgument);
    });
}

TEST(Timers, MayBeDeletedByItsFunction) {
    run([] {
        // Static because the function cannot capture and needs the handle to delete its own timer.
        static kron_timer_t timer;
        static int calls = 0;
        kron_timer_attr_t attr = calling(kTick, kTick);
        kron_timer_attr_set_callback(
            &attr,
            [](std::uint32_t argument) {
                calls += argument;
                EXPECT_EQ(kron_timer_delete(timer), 0);
            },
            1);
        kron_timer_create(&timer, &attr);
        sleep_ms(100);
        // Left alone it would reload every tick, about ten times during the sleep, so one call
        // shows that the deletion took effect.
        EXPECT_EQ(calls, 1);
    });
}

}  // namespace
