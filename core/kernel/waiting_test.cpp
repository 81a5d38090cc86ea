// Signals, mutexes and condition variables.
#include <gtest/gtest.h>

#include <string>

#include "core/kernel/conditions.h"
#include "core/kernel/mutexes.h"
#include "core/kernel/results.h"
#include "core/kernel/signals.h"
#include "core/kernel/testing.h"
#include "core/kernel/time_counts.h"
#include "platform/hw/clock.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::run;
using testing_kernel::sleep_ms;
using testing_kernel::spawn;

constexpr std::uint64_t kTick = kernel::kCountsPerTick;

// Calls `action` in interrupt context, one tick from now.
void interrupt(void (*action)(void*)) {
    // Static because the alarm goes off after this function has returned. There is one alarm for
    // all calls, so a second call before it fires replaces the first action.
    static hw::Alarm alarm;
    alarm.fire = action;
    hw::alarm_set(alarm, hw::clock_now() + kTick);
}

TEST(Signals, OptionsOfAWait) {
    run([] {
        // Without `kSignalAll` one bit of the mask is enough: 0x4 against 0x5 passes, but times
        // out with it. `kSignalClear` removes the bits of the mask and no others, so 0x7 becomes
        // 2. Raw flags 1 and 5 must act like 0 and `kSignalClear` here.
        const struct {
            std::uint32_t set, mask, flags;
            int result;
            std::uint32_t left;
        } cases[] = {
            {0x7, 0x5, 0, 0, 0x7},          {0x7, 0x5, 1, 0, 0x7},
            {0x7, 0x5, kSignalClear, 0, 2}, {0x7, 0x5, 5, 0, 2},
            {0x7, 0x5, kSignalAll, 0, 0x7}, {0x7, 0x5, kSignalAll | kSignalClear, 0, 2},
            {0x4, 0x5, 0, 0, 0x4},          {0x4, 0x5, kSignalAll, kKronTimeout, 0x4},
            {0x8, 0x5, 0, kKronTimeout, 8},
        };
        kron_signal_t signal;
        ASSERT_EQ(kron_signal_init(&signal), 0u);
        for (const auto& c : cases) {
            kron_signal_clear(&signal, ~0u);
            kron_signal_set(&signal, c.set);
            std::uint32_t bits = 0;
            EXPECT_EQ(kron_signal_wait_timed(&signal, c.mask, c.flags, &bits, kTick), c.result);
            // On success the wait reports all bits that were set, also those outside the mask: 0x7
            // for mask 0x5.
            EXPECT_EQ(bits, c.result == 0 ? c.set : 0) << c.set << ' ' << c.flags;
            EXPECT_EQ(kron_signal_get(&signal), c.left) << c.set << ' ' << c.flags;
        }
        EXPECT_EQ(kron_signal_destroy(&signal), 0u);
        EXPECT_EQ(kron_signal_wait_timed(&signal, 1, 0, nullptr, 0), kKronKernelFailure);
        EXPECT_EQ(kron_signal_wait_timed(nullptr, 1, 0, nullptr, 0), kKronBadArgument);
        EXPECT_EQ(kron_signal_destroy(nullptr), 0u);
    });
}

TEST(Signals, TimeoutsRoundAndDoNotWrap) {
    run([] {
        // The results fit a tick of 192,000 counts, rounded to the nearest: 95,999 is just under
        // half a tick, 96,000 is half and goes up, and 0xFFFFFFFE is about 22,369.6 ticks. The
        // last row is 300 seconds, 5,760,000,000 counts, which do not fit in 32 bits.
        const struct {
            std::uint64_t counts;
            std::uint32_t ticks;
        } cases[] = {{95'999, 0},
                     {96'000, 1},
                     {0xFFFFFFFE, 22'370},
                     {300 * std::uint64_t{hw::kCountsPerSecond}, 30'000}};
        kron_signal_t signal;
        kron_signal_init(&signal);
        for (const auto& c : cases) {
            for (bool exact : {false, true}) {
                const kernel::Ticks before = kernel::tick_get();
                EXPECT_EQ(kron_signal_wait_timed_ext(&signal, 1, 0, nullptr, c.counts, exact),
                          kKronTimeout);
                EXPECT_EQ(kernel::tick_get() - before, c.ticks) << c.counts;
            }
        }
    });
    EXPECT_EQ(kron_timeout_to_ticks(kKronForever, true), kernel::kForever);
    // Counts too large for the tick range are capped instead of wrapping: at 0x7FFFFFFE, or at
    // 0xFFFFFFFE when the second argument is true.
    EXPECT_EQ(kron_timeout_to_ticks(~std::uint64_t{0}, false), 0x7FFFFFFEu);
    EXPECT_EQ(kron_timeout_to_ticks(~std::uint64_t{0}, true), 0xFFFFFFFEu);
}

TEST(Signals, ForeverOutlastsEveryTimeoutAndAnInterruptEndsIt) {
    run([] {
        // Static because the interrupt's action is a plain function pointer, so its lambda cannot
        // capture a local.
        static kron_signal_t signal;
        kron_signal_init(&signal);
        std::uint32_t bits = 0;
        spawn("waiter", 50,
              [&] { kron_signal_wait_timed(&signal, 4, kSignalClear, &bits, kKronForever); });
        sleep_ms(400'000);
        EXPECT_EQ(bits, 0u);
        interrupt([](void*) { kron_signal_set(&signal, 6); });
        sleep_ms(20);
        EXPECT_EQ(bits, 6u);
        EXPECT_EQ(kron_signal_get(&signal), 2u);
    });
}

TEST(Signals, WaitingWhereNobodyMayWaitIsFatal) {
    EXPECT_FATAL(run([] {
                     kron_signal_t signal;
                     kron_signal_init(&signal);
                     kernel::InterruptLock masked;
                     kron_signal_wait(&signal, 1, 0);
                 }),
                 "kron_signal:91");
    EXPECT_FATAL(run([] {
                     static kron_signal_t signal;
                     kron_signal_init(&signal);
                     // In an interrupt even a timeout of 0, which would not block, is fatal.
                     interrupt([](void*) { kron_signal_wait_timed(&signal, 1, 0, nullptr, 0); });
                     sleep_ms(20);
                 }),
                 "kron_signal:128");
}

TEST(Mutexes, HeldByAnother) {
    run([] {
        kron_mutex_t mutex;
        ASSERT_EQ(kron_pimutex_init(&mutex), 0u);
        spawn("owner", 50, [&] {
            Lock lock(mutex);
            // The owner may lock again; the mutex becomes free when both locks have gone out of
            // scope.
            Lock again(mutex);
            sleep_ms(100);
        });
        EXPECT_EQ(kron_pimutex_try_lock(&mutex), kKronKernelFailure);
        EXPECT_EQ(kron_pimutex_lock_timed(&mutex, 3 * kTick), kKronTimeout);
        EXPECT_EQ(kron_pimutex_lock_timed_exact(&mutex, 30 * kTick), 0);
        // The owner sleeps 100 ms, which is 10 ticks. The failed lock used 3 of them, and the next
        // one succeeded when the owner let go, well before its own 30 ticks were over.
        EXPECT_EQ(kernel::tick_get(), 10u);
        EXPECT_EQ(kron_pimutex_unlock(&mutex), 0u);
        kron_pimutex_destroy(&mutex);
        EXPECT_EQ(kron_pimutex_lock_timed(&mutex, kTick), kKronKernelFailure);
        EXPECT_EQ(kron_pimutex_try_lock(nullptr), kKronBadArgument);
    });
}

TEST(Mutexes, OwnerInheritsTheUrgencyOfItsWaiter) {
    run(
        [] {
            kron_mutex_t mutex;
            kron_pimutex_init(&mutex);
            std::string order;
            spawn("low", 100, [&] {
                Lock lock(mutex);
                // `high` runs at once, blocks on the mutex and lends its priority 10 to `low`, so
                // `middle` at 50 cannot interrupt. Without that, `middle` would run before `low`
                // goes on and the order would be "mlh".
                spawn("high", 10, [&] {
                    Lock wanted(mutex);
                    order += 'h';
                });
                spawn("middle", 50, [&] { order += 'm'; });
                order += 'l';
            });
            sleep_ms(10);
            EXPECT_EQ(order, "lhm");
        },
        5);
}

TEST(Mutexes, MaskedInterrupts) {
    EXPECT_FATAL(run([] {
                     kron_mutex_t mutex;
                     kron_pimutex_init(&mutex);
                     spawn("owner", 50, [&] {
                         Lock lock(mutex);
                         sleep_ms(100);
                     });
                     kernel::InterruptLock masked;
                     // The owner holds the mutex, so locking it means waiting with interrupts
                     // masked. In the last block below, the mutex is free and then the caller's
                     // own, so neither lock has to wait.
                     kron_pimutex_lock(&mutex);
                 }),
                 "kron_pimutex:92");
    EXPECT_FATAL(run([] { kron_pimutex_lock(nullptr); }), "kron_pimutex:81");
    run([] {
        kron_mutex_t mutex;
        kron_pimutex_init(&mutex);
        kernel::InterruptLock masked;
        EXPECT_EQ(kron_pimutex_lock(&mutex), 0u);
        EXPECT_EQ(kron_pimutex_lock_timed(&mutex, 0), 0);
    });
}

TEST(Conditions, WakeInOrderOfPriorityWithTheMutexHeld) {
    run([] {
        kron_mutex_t mutex;
        kron_cond_t condition{};
        kron_pimutex_init(&mutex);
        ASSERT_EQ(kron_cond_init(&condition), 0);
        EXPECT_EQ(kron_cond_init(&condition), kKronBadArgument);

        std::string order;
        // The starting order differs from the order of priority, so the result tells waking by
        // urgency from waking by arrival. A smaller number is more urgent.
        for (std::uint16_t priority : {60, 40, 50}) {
            spawn("waiter", priority, [&, priority] {
                Lock lock(mutex);
                EXPECT_EQ(kron_cond_wait(&condition, &mutex), 0);
                order += std::to_string(priority) + ' ';
            });
        }
        EXPECT_EQ(kron_cond_signal(&condition), 0);
        EXPECT_EQ(order, "40 ");
        EXPECT_EQ(kron_cond_broadcast(&condition), 0);
        EXPECT_EQ(order, "40 50 60 ");

        // After a broadcast, a second one with nobody waiting is an error, though
        // `kron_cond_signal` succeeds on a fresh condition without waiters.
        EXPECT_EQ(kron_cond_broadcast(&condition), kKronBadArgument);
        EXPECT_EQ(kron_cond_destroy(&condition), 0);
        EXPECT_EQ(kron_cond_signal(&condition), kKronBadArgument);
    });
}

TEST(Conditions, SignalIsNotKeptAndATimeoutLeavesTheMutexFree) {
    run([] {
        kron_mutex_t mutex;
        kron_cond_t condition{};
        kron_pimutex_init(&mutex);
        kron_cond_init(&condition);
        EXPECT_EQ(kron_cond_signal(&condition), 0);

        kron_pimutex_lock(&mutex);
        // The earlier signal is lost, so this wait lasts its full 2 ticks. Its timeout is reported
        // as `kKronKernelFailure`, not as `kKronTimeout`.
        EXPECT_EQ(kron_cond_wait_timed(&condition, &mutex, 2 * kTick), kKronKernelFailure);
        EXPECT_EQ(kernel::tick_get(), 2u);
        int other = -1;
        // After the timeout the mutex is not taken back: another thread can lock it, so the body
        // must not unlock it. The start value -1 shows that the thread did run.
        spawn("other", 50, [&] { other = kron_pimutex_try_lock(&mutex); });
        EXPECT_EQ(other, 0);
    });
}

TEST(Conditions, APriorityGivenDuringTheWaitHolds) {
    run([] {
        kron_mutex_t mutex;
        kron_cond_t condition{};
        kron_pimutex_init(&mutex);
        kron_cond_init(&condition);
        std::string order;
        const kron_thread_t waiter = spawn("waiter", 50, [&] {
            Lock lock(mutex);
            kron_cond_wait(&condition, &mutex);
            // At 200 the waiter is less urgent than `between`, so `b` comes first. If the wait
            // restored the old 50, the order would be "wb".
            spawn("between", 150, [&] { order += 'b'; });
            order += 'w';
        });
        kron_thread_set_priority(waiter, 200);
        kron_cond_signal(&condition);
        sleep_ms(10);
        EXPECT_EQ(order, "bw");
    });
}

// The waiter holds the mutex until it waits, so a signal given under the mutex always finds it.
TEST(Conditions, NoSignalFallsBetweenUnlockAndWait) {
    run([] {
        kron_mutex_t mutex;
        kron_cond_t condition{};
        kron_pimutex_init(&mutex);
        kron_cond_init(&condition);
        bool ready = false;
        kron_pimutex_lock(&mutex);
        spawn("signaller", 50, [&] {
            Lock lock(mutex);
            ready = true;
            kron_cond_signal(&condition);
        });
        while (!ready) ASSERT_EQ(kron_cond_wait_timed(&condition, &mutex, 100 * kTick), 0);
        kron_pimutex_unlock(&mutex);
        // No tick has passed, so the signal ended the wait and not the timeout of 100 ticks.
        EXPECT_EQ(kernel::tick_get(), 0u);
    });
}

}  // namespace
