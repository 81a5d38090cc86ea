/*
 * Runs small groups of threads on the kernel and checks the order in which they act, the counts
 * kept for them and the time that passes. Each test but the one for aborts gives run_with() a
 * body, which becomes thread 0 at priority 100 and starts the other threads through start(). A
 * lower number is more urgent, so a thread started at 90 runs up to its first wait before the body
 * goes on, while one at 120 gets its turn when the body waits. When the body returns, the run
 * stops with 7, whatever the other threads are doing.
 */
#include "platform/kernel/kernel.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/kernel/scheduler.h"

namespace {

using namespace kernel;

// The entry function captures nothing and gets only a number, so the closures are kept here under
// the number of their thread. A later start() with the same number replaces the closure.
std::function<void()> bodies[32];
Thread threads[32];
char stack[1024];

// The body has to be in its place before thread_create(), since a more urgent thread runs before
// that call returns. With the threshold equal to the priority, any more urgent thread can preempt
// this one. A failed assertion leaves only this function, not the test.
void start(unsigned n, std::uint32_t priority, std::function<void()> body) {
    bodies[n] = std::move(body);
    ThreadSetup setup;
    setup.name = "test";
    setup.entry = [](std::uint32_t input) { bodies[input](); };
    setup.input = n;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = priority;
    ASSERT_EQ(thread_create(&threads[n], setup, sizeof(Thread)), kSuccess);
}

// The body goes through a static because the two lambdas below capture nothing. The result is what
// stop() was given: 7 if the body returned, another number if some thread stopped the run earlier.
int run_with(std::function<void()> body) {
    static std::function<void()> first;
    first = std::move(body);
    return run({.before_scheduling = [] {
        start(0, 100, [] {
            first();
            stop(7);
        });
    }});
}

TEST(Kernel, SleepsInVirtualTime) {
    std::string trace;
    // Thread 1 writes a at tick 0, b at 5 and c at 10. The body writes 0 once thread 1 sleeps, 1
    // at tick 7 and 2 after its long sleep, which gives a0b1c2.
    EXPECT_EQ(run_with([&] {
                  start(1, 90, [&] {
                      trace += 'a';
                      thread_sleep(5);
                      trace += 'b';
                      thread_sleep(5);
                      trace += 'c';
                  });
                  trace += '0';
                  thread_sleep(7);
                  trace += '1';
                  EXPECT_EQ(hw::clock_now(), 7 * kCountsPerTick);
                  thread_sleep(8'640'000);
                  trace += '2';
              }),
              7);
    EXPECT_EQ(trace, "a0b1c2");
}

TEST(Kernel, CountsTheTimeThatItWaits) {
    run_with([] {
        hw::busy_wait(1000);
        thread_sleep(3);
        // The sleep ends on the third tick from the start, not three whole ticks after the call.
        // The 1000 counts spent before it therefore come off the time slept.
        EXPECT_EQ(hw::clock_now(), 3 * kCountsPerTick);
        EXPECT_EQ(sleep_time(), 3 * kCountsPerTick - 1000);
    });
}

// Threads that wake together give way, too; two that only wake each other do not.
TEST(Kernel, CountsTheRestsOfThreadsThatAreEquallyUrgent) {
    constexpr std::uint32_t kWaits = 5;
    static Semaphore turns[2];
    std::uint32_t rests[4];
    run_with([&] {
        for (unsigned i = 0; i < 2; ++i) {
            semaphore_create(&turns[i], "turn", 0, sizeof turns[i]);
            start(1 + i, 90, [&, i] {
                scheduler.running->is_limited = true;
                for (unsigned wait = 0; wait < kWaits; ++wait) thread_sleep(1);
                rests[i] = scheduler.running->rest_count;
            });
            start(3 + i, 80, [&, i] {
                scheduler.running->is_limited = true;
                // Each of these threads runs as soon as it is started, and thread 3 before
                // turns[1] exists. This sleep puts off the first put until the loop has created
                // both semaphores. It is also the one rest that is expected of them.
                thread_sleep(1);
                for (unsigned wait = 0; wait < kWaits; ++wait) {
                    semaphore_put(&turns[1 - i]);
                    semaphore_get(&turns[i], kForever);
                }
                rests[2 + i] = scheduler.running->rest_count;
            });
        }
        // The sleepers need kWaits ticks. One more lets them store their counts before the body
        // returns and ends the run.
        thread_sleep(kWaits + 1);
    });
    EXPECT_EQ(std::vector(rests, rests + 4), (std::vector<std::uint32_t>{kWaits, kWaits, 1, 1}));
}

// A full rest takes one of the less urgent thread that works for it, whoever brings the answer,
// unless that one is limited itself.
TEST(Kernel, CountsTheFullRestsOfAThreadThatIsServed) {
    static Semaphore asked, answered, brought;
    static bool is_limited;
    std::vector<std::uint32_t> rests, full_rests;
    // Created once for both runs. In each run every semaphore is put and got twice, so the second
    // run begins with counts of zero again.
    for (Semaphore* semaphore : {&asked, &answered, &brought}) {
        semaphore_create(semaphore, "turn", 0, sizeof *semaphore);
    }
    for (const bool limited : {false, true}) {
        is_limited = limited;
        run_with([&] {
            // The server answers the first request after a tick of work and the second after a
            // tick of sleep. Unlimited, it adds a full rest to thread 3 only for the second,
            // giving 0 and 1; limited, for both, giving 1 and 2.
            start(1, 80, [] {
                scheduler.running->is_limited = is_limited;
                semaphore_get(&asked, kForever);
                hw::busy_wait(kCountsPerTick);
                semaphore_put(&answered);
                semaphore_get(&asked, kForever);
                thread_sleep(1);
                semaphore_put(&answered);
            });
            // More urgent than the thread that asks, this one only passes the answer on. The
            // thread that wakes thread 3 is thus not the one that did the work.
            start(2, 40, [] {
                for (;;) {
                    semaphore_get(&answered, kForever);
                    semaphore_put(&brought);
                }
            });
            start(3, 50, [&] {
                scheduler.running->is_limited = true;
                for (int request = 0; request < 2; ++request) {
                    semaphore_put(&asked);
                    semaphore_get(&brought, kForever);
                    rests.push_back(scheduler.running->rest_count);
                    full_rests.push_back(scheduler.running->full_rest_count);
                }
            });
            thread_sleep(5);
        });
    }
    EXPECT_EQ(rests, (std::vector<std::uint32_t>{1, 2, 1, 2}));
    EXPECT_EQ(full_rests, (std::vector<std::uint32_t>{0, 1, 1, 2}));
}

// Neither it nor those that are more urgent than it keep the other from running.
TEST(Kernel, SharesTheTimeOfAnOwnerThatYieldsToAll) {
    static Mutex mutex;
    std::uint32_t rests = 0;  // of its waiter
    int others = 0;
    run_with([&] {
        mutex_create(&mutex, "wanted", true, sizeof mutex);
        // At 120 it takes the mutex only once the body sleeps. Thread 2 asks for it at tick 1,
        // while the owner is in its first turns.
        start(1, 120, [&] {
            mutex_get(&mutex, kForever);
            for (int turn = 0; turn < 10; ++turn) {
                hw::busy_wait(kCountsPerTick);
                yield_to_all();
            }
            mutex_put(&mutex);
        });
        start(2, 90, [&] {
            scheduler.running->is_limited = true;
            thread_sleep(1);
            mutex_get(&mutex, kForever);
            rests = scheduler.running->rest_count;
        });
        thread_sleep(2);
        // The count goes on until thread 2 has the mutex and sets rests, or up to 100 if it never
        // does. The owner needs ten turns of a tick, so more than 20 here means that the body got
        // over twice the owner's time, and fewer than 100 that the owner still finished.
        for (; rests == 0 && others < 100; ++others) hw::busy_wait(kCountsPerTick);
    });
    EXPECT_GT(others, 20);
    EXPECT_LT(others, 100);
    EXPECT_EQ(rests, 2u);
}

TEST(Kernel, SharesTheTimeOfManyOwnersThatYieldToAll) {
    static constexpr unsigned kOwners = 12;
    constexpr unsigned kTicks = 200, kSteps = 10;
    static Mutex mutexes[kOwners];
    run_with([&] {
        for (unsigned i = 0; i < kOwners; ++i) {
            mutex_create(&mutexes[i], "wanted", true, sizeof mutexes[i]);
            start(1 + i, 120, [i] {
                mutex_get(&mutexes[i], kForever);
                for (;; yield_to_all()) hw::busy_wait(kCountsPerTick);
            });
            start(1 + kOwners + i, 90, [i] {
                // The owners take turns of one tick, so after 12 ticks each has its mutex. The
                // waiters ask only after 13, and so find every mutex taken.
                thread_sleep(kOwners + 1);
                mutex_get(&mutexes[i], kForever);
            });
        }
        thread_sleep(10 * kOwners);
        unsigned steps = 0;
        const Ticks end = tick_get() + kTicks;
        // Undisturbed, 200 ticks would hold 200 * 10 = 2000 steps. More than 1000 means that the
        // twelve owners together take less than half of the time.
        for (; tick_get() < end; ++steps) hw::busy_wait(kCountsPerTick / kSteps);
        EXPECT_GT(steps, kTicks * kSteps / 2);
    });
}

TEST(Kernel, RestartsAsUrgentAsBeforeWhatEndsWhileItYieldsToAll) {
    int runs = 0;
    run_with([&] {
        start(1, 90, [&] {
            ++runs;
            yield_to_all();
        });
        EXPECT_EQ(runs, 1);
        thread_terminate(&threads[1]);
        thread_reset(&threads[1]);
        thread_resume(&threads[1]);
        // The thread runs again before thread_resume() returns only if it is back at 90. Had it
        // kept the low urgency of its yield, it would still be behind the body and runs would be
        // 1.
        EXPECT_EQ(runs, 2);
    });
}

TEST(Kernel, HandsOverByFlags) {
    static EventFlags flags;
    flags_create(&flags, "f", sizeof flags);
    std::uint32_t got = 0;
    run_with([&] {
        start(1, 90, [&] {
            std::uint32_t bits;
            EXPECT_EQ(flags_get(&flags, 3, GetOption::kAnyClear, &bits, kForever), kSuccess);
            got = bits;
            EXPECT_EQ(flags_get(&flags, 3, GetOption::kAnyClear, &bits, 3), kNoEvents);
            got = 99;
        });
        // Of the two bits asked for, 0x12 has only bit 1, which is enough for any. The waiter gets
        // the whole value, 0x12. Bit 1 is then cleared and bit 4 does not match, so the second get
        // times out after 3 ticks.
        flags_set(&flags, 0x12, SetOption::kOr);
        EXPECT_EQ(got, 0x12u);
        thread_sleep(4);
        EXPECT_EQ(got, 99u);
    });
}

TEST(Kernel, StartsAgainAfterAStopInTheMiddle) {
    static Mutex mutex;
    mutex_create(&mutex, "mutex", true, sizeof mutex);
    run_with([] {
        start(1, 90, [] {
            thread_sleep(2);
            mutex_get(&mutex, kForever);
        });
        start(2, 110, [] {
            mutex_get(&mutex, kForever);
            hw::busy_wait(5 * kCountsPerTick);  // and inherits from its waiter
            // The run ends here at tick 5 with the mutex owned, a thread waiting for it and
            // urgency inherited. None of this may keep the next run from reaching its own stop(7).
            stop(1);
        });
        thread_sleep(kForever);
    });
    EXPECT_EQ(run_with([] { thread_sleep(1); }), 7);
}

// As in a heap where each message leaves a small record behind.
TEST(Kernel, KeepsABytePoolsFreeMemoryTogether) {
    Status largest = kNoMemory;
    run_with([&] {
        alignas(8) static std::byte area[64 * 1024];
        BytePool pool{};
        byte_pool_create(&pool, "pool", area, sizeof area, sizeof pool);
        void *message, *record, *rest;
        for (int round = 0; round < 100; ++round) {
            byte_allocate(&pool, &message, 1000, kNoWait);
            byte_allocate(&pool, &record, 16, kNoWait);
            byte_release(message);
        }
        // The area has 65,536 bytes, so 60,000 in one piece leave 5,536 for the 100 records and
        // what the pool adds. If each record split the space of the last message, this piece would
        // not be found.
        largest = byte_allocate(&pool, &rest, 60 * 1000, kNoWait);
    });
    EXPECT_EQ(largest, kSuccess);
}

TEST(Kernel, ADeletedBytePoolGivesItsWaitersNothing) {
    alignas(8) static std::byte area[256];
    static BytePool pool;
    std::vector<Status> results;
    // The size is captured by copy, as the closure stays in bodies after this call has returned.
    const auto wait_for = [&](unsigned thread, std::uint32_t bytes) {
        start(thread, 90, [&results, bytes] {
            void* block;
            results.push_back(byte_allocate(&pool, &block, bytes, kForever));
        });
    };
    run_with([&] {
        byte_pool_create(&pool, "pool", area, sizeof area, sizeof pool);
        void *first, *second;
        byte_allocate(&pool, &first, 100, kNoWait);
        byte_allocate(&pool, &second, 100, kNoWait);
        wait_for(1, 200);
        wait_for(2, 90);
        byte_release(first);  // enough for the second waiter, whose turn has not come
        byte_pool_delete(&pool);
    });
    EXPECT_EQ(results, (std::vector<Status>{kDeleted, kDeleted}));
}

// The area and what lies before a block are the caller's to write.
TEST(Kernel, PoolsWorkInWholeWords) {
    alignas(8) static std::byte area[256];
    run_with([] {
        BytePool bytes{};
        BlockPool blocks{};
        void *block, *other;
        // For area + 1 and 127 bytes, whole_words() skips 3 bytes and leaves 124 / 4 = 31 words,
        // up to area + 128. The second area begins behind that and loses 3 bytes in the same way.
        ASSERT_EQ(byte_pool_create(&bytes, "bytes", area + 1, 127, sizeof bytes), kSuccess);
        ASSERT_EQ(byte_allocate(&bytes, &block, 100, kNoWait), kSuccess);
        ASSERT_EQ(block_pool_create(&blocks, "blocks", 100, area + 129, 127, sizeof blocks),
                  kSuccess);
        ASSERT_EQ(block_allocate(&blocks, &other, kNoWait), kSuccess);

        // The copy gives the forged address the same mark as the real block, but it is not a
        // multiple of 4, which find_pool() turns down. The bytes written lie inside the block, so
        // the real one can still be released.
        auto* forged = static_cast<std::byte*>(block) + 9;
        std::memcpy(forged - 8, static_cast<std::byte*>(block) - 8, 8);
        EXPECT_EQ(byte_release(forged), kBadObject);
        EXPECT_EQ(byte_release(block), kSuccess);
        EXPECT_EQ(block_release(other), kSuccess);
    });
}

TEST(Kernel, HandlesAnAbortLikeAnyFault) {
    // Runs in a child process. The exit code 7 can come only from the handler, and its output is
    // what the pattern is matched against.
    const auto abort_with_handler = [] {
        fault_handler([](const Fault& fault) {
            std::fputs(fault.what, stderr);
            std::_Exit(7);
        });
        std::abort();
    };
    EXPECT_EXIT(abort_with_handler(), testing::ExitedWithCode(7), "abort");
}

TEST(Kernel, HostMode) {
    // Nothing here sets the mode back, so tests that expect exact times belong before this one.
    hw::clock_mode(hw::ClockMode::kHost);
    run_with([&] {
        const auto before = hw::clock_now();
        thread_sleep(5);
        // A sleep of 5 that begins within a tick may last little more than 4 whole ones.
        EXPECT_GE(hw::clock_now() - before, 4 * kCountsPerTick);
        EXPECT_LE(hw::clock_now() - before, 300 * kCountsPerTick);  // a busy host may be late
    });
}

}  // namespace
