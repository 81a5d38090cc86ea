/*
 * Exercises creation, naming, sleep, join, deletion, thread-local keys and time accounting by
 * running small threads on the kernel and checking what they leave behind. Lower priority numbers
 * are more urgent, so a thread made at 50 has run until it blocks or ends before its creator goes
 * on; several checks depend on that. Memory of ended threads comes back only when the idle thread
 * gets a turn, which is why heap use is read after a short sleep. Entries passed as plain function
 * pointers cannot capture, so what they share with the test body is static.
 */
#include "core/kernel/threads.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/results.h"
#include "core/kernel/signals.h"
#include "core/kernel/start.h"
#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"

namespace {

using testing_kernel::run;
using testing_kernel::sleep_ms;
using testing_kernel::spawn;

// Ignores the setters' results, so a table can pass values such as priority 256 and judge
// `kron_thread_create` alone. The init call comes first because the setters change single fields
// only.
kron_thread_attr_t attributes(std::uint16_t priority, std::uint32_t stack_size) {
    kron_thread_attr_t attr;
    kron_thread_attr_init(&attr);
    kron_thread_attr_set_priority(&attr, priority);
    kron_thread_attr_set_stack_size(&attr, stack_size);
    return attr;
}

TEST(Threads, NamesAreCutToTheirField) {
    run([] {
        kron_thread_attr_t attr = attributes(50, 1024);
        // The text has 26 characters; the 20-byte field keeps 19 and the terminator.
        kron_thread_attr_set_name(&attr, "a name of twenty-six bytes");
        static char whole[32];
        static char part[4];
        static int lengths[2];
        kron_thread_t thread;
        // The new thread is more urgent than this one and never blocks, so both lengths are filled
        // in when the call returns.
        ASSERT_EQ(kron_thread_create(
                      &thread, &attr,
                      [](void*) {
                          lengths[0] = kron_thread_get_name(whole, sizeof whole);
                          // A buffer of 4 takes 3 characters and the terminator, and the result is
                          // the length stored, not the length of the full name.
                          lengths[1] = kron_thread_get_name(part, sizeof part);
                      },
                      nullptr),
                  0);
        EXPECT_STREQ(whole, "a name of twenty-si");
        EXPECT_EQ(lengths[0], 19);
        EXPECT_STREQ(part, "a n");
        EXPECT_EQ(lengths[1], 3);
    });
}

TEST(Threads, RefusesWhatItCannotCreate) {
    run([] {
        const struct {
            std::uint16_t priority;
            std::uint32_t stack_size;
            // Priority 255 is the last one accepted. A stack of no bytes and one of nearly 2 GiB
            // both give -3, while a bad priority gives -4.
            int result;
        } cases[] = {{255, 1024, 0}, {256, 1024, -4}, {100, 0, -3}, {100, 0x7FFFFFFF, -3}};
        // Lets the idle thread release whatever ended earlier, so that the reading below is a
        // stable base.
        sleep_ms(10);
        const std::uint32_t in_use = heap::record().used;
        for (const auto& c : cases) {
            kron_thread_attr_t attr = attributes(c.priority, c.stack_size);
            kron_thread_t thread;
            EXPECT_EQ(kron_thread_create(
                          &thread, &attr, [](void*) {}, nullptr),
                      c.result);
        }
        // The thread of priority 255 needs this pause to run, end and be reclaimed. Equal heap use
        // then also shows that the three refused calls left nothing allocated.
        sleep_ms(10);
        EXPECT_EQ(heap::record().used, in_use);
    });
}

TEST(Threads, SleepRoundsToTicks) {
    run([] {
        const struct {
            std::uint64_t counts;
            // A tick is 192'000 counts, so 96'000 is exactly half and rounds up, and 480'000 is
            // 2.5 ticks and gives 3. The last case, 300 seconds, does not fit in 32 bits and would
            // come out short if the counts were cut.
            std::uint64_t ticks;
        } cases[] = {{95'999, 0}, {96'000, 1}, {480'000, 3}, {5'760'000'000, 30'000}};
        for (const auto& c : cases) {
            // Exactness changes how the idle thread sees the wait, not its length, so both forms
            // must take the same number of ticks.
            for (bool exact : {false, true}) {
                const kernel::Ticks before = kernel::tick_get();
                EXPECT_EQ(kron_thread_sleep_ticks_ext(c.counts, 0, exact), 0u);
                EXPECT_EQ(kernel::tick_get() - before, c.ticks) << c.counts;
            }
        }
    });
}

TEST(Threads, JoinWaitsForTheEnd) {
    run([] {
        const kron_thread_t self = kron_thread_get_id();
        // The lambdas hold references to these locals, which is sound because the body does not
        // leave before both threads are through with them.
        bool ended = false;
        const kron_thread_t target = spawn("target", 50, [&] {
            sleep_ms(50);
            ended = true;
        });
        int second = 0;
        spawn("second joiner", 60, [&] {
            // By now the test body is waiting in its own join, and a thread takes one joiner at a
            // time, so this second attempt is refused.
            sleep_ms(10);
            second = kron_thread_join(target, nullptr);
            kron_thread_resume(self);  // the join sees through a stray resume
        });
        int status = -1;
        EXPECT_EQ(kron_thread_join(target, &status), 0);
        EXPECT_TRUE(ended);
        EXPECT_EQ(status, 0);
        EXPECT_EQ(second, kKronJoinRefused);
        // The target has ended and was joined already; a thread joining itself would wait for
        // ever. Both get the same refusal as a second joiner.
        EXPECT_EQ(kron_thread_join(target, nullptr), kKronJoinRefused);
        EXPECT_EQ(kron_thread_join(self, nullptr), kKronJoinRefused);
    });
}

TEST(Threads, MemoryReturnsWhenTheIdleThreadRuns) {
    run([] {
        sleep_ms(10);
        const std::uint32_t before = heap::record().used;
        const kron_thread_t thread = spawn("short", 50, [] {});
        // The thread ended inside `spawn`, before anybody could join it, and a join that comes too
        // late is refused. Its control block and stack are still allocated at this point, as the
        // next check shows.
        EXPECT_EQ(kron_thread_join(thread, nullptr), kKronJoinRefused);
        EXPECT_GT(heap::record().used, before);
        sleep_ms(10);
        EXPECT_EQ(heap::record().used, before);
    });
}

// On its way into a sleep it would keep the timers from being armed until its next turn.
TEST(Threads, TheIdleOneSleepsOnlyWhenNobodyElseIsReady) {
    // Counts how often the idle thread really goes to sleep; the hook has no other way to report
    // it, being a plain function.
    static int sleeps;
    kron_idle_hook([] {
        ++sleeps;
        kernel::wait_for_interrupt();
    });
    run([] {
        // Shares the lowest priority with the idle thread, so each relinquish offers that thread a
        // turn while this one stays ready. The count must remain 0 over all ten turns.
        spawn("as little urgent", kernel::kLowestPriority, [] {
            sleeps = 0;
            for (int i = 0; i < 10; ++i) kernel::thread_relinquish();
            EXPECT_EQ(sleeps, 0);
        });
        // With the other thread gone and this one asleep nobody is ready, and now the idle thread
        // has to sleep.
        sleep_ms(10);
        EXPECT_GT(sleeps, 0);
    });
}

TEST(Threads, DeleteEndsAnotherThread) {
    run([] {
        sleep_ms(10);
        const std::uint32_t before = heap::record().used;
        static bool returned = false;
        // No one sets this signal, so the thread can leave its wait only by being deleted, and
        // `returned` would betray it running on.
        static kron_signal_t never;
        kron_signal_init(&never);
        kron_thread_attr_t attr = attributes(50, 1024);
        kron_thread_t thread;
        kron_thread_create(
            &thread, &attr,
            [](void*) {
                kron_signal_wait(&never, 1, 0);
                returned = true;
            },
            nullptr);
        int joined = -1;
        // Blocks in the join before the deletion. Deleting must wake it with 0, just as a normal
        // end would.
        spawn("joiner", 60, [&] { joined = kron_thread_join(thread, nullptr); });
        sleep_ms(10);
        EXPECT_EQ(kron_thread_delete(thread), 0);
        // Repeated before any sleep, while the idle thread has had no turn to release the block; a
        // thread that has ended is a bad argument.
        EXPECT_EQ(kron_thread_delete(thread), kKronBadArgument);
        sleep_ms(10);
        EXPECT_EQ(joined, 0);
        EXPECT_FALSE(returned);
        // Covers the memory of the joiner as well as that of the deleted thread, since both were
        // created after `before` was read.
        EXPECT_EQ(heap::record().used, before);
    });
}

TEST(Threads, ThreadsOfOthersHaveIdentityAndLocalValues) {
    run([] {
        // Made directly with the kernel's call, so control block and stack belong to the test and
        // must outlive the body's calls; nothing here comes from the Kron heap.
        static kernel::Thread thread;
        static char stack[1024];
        static char name[20];
        static std::uint32_t value;
        static kron_signal_t signal;
        static int key;
        static int joined = -1;
        static kron_thread_t target;
        target = spawn("target", 50, [] { sleep_ms(50); });
        kron_signal_init(&signal);
        ASSERT_EQ(kron_tls_create_key(&key, nullptr), 0);
        kernel::ThreadSetup setup;
        setup.name = "module";
        setup.entry = [](std::uint32_t) {
            kron_thread_get_name(name, sizeof name);
            kron_tls_set_specific(key, 77);
            kron_signal_wait(&signal, 1, 0);
            value = kron_tls_get_specific(key);
            // Such a thread cannot be joined, but it can itself wait for one that the Kron layer
            // made.
            joined = kron_thread_join(target, nullptr);
        };
        setup.stack = stack;
        setup.stack_size = sizeof stack;
        setup.priority = setup.threshold = 120;
        ASSERT_EQ(kernel::thread_create(&thread, setup, sizeof thread), kernel::kSuccess);
        EXPECT_EQ(kron_thread_join(&thread, nullptr), kKronJoinRefused);
        EXPECT_EQ(kron_thread_set_priority(&thread, 110), 0);
        EXPECT_EQ(kron_thread_get_priority(&thread), 110);
        sleep_ms(10);
        kron_signal_set(&signal, 1);
        sleep_ms(10);
        EXPECT_STREQ(name, "module");
        EXPECT_EQ(value, 77u);
        // About 20 ms have passed and the target sleeps for 50, so the join is still waiting. The
        // next pause takes the time past 50 ms.
        EXPECT_EQ(joined, -1);
        sleep_ms(50);
        EXPECT_EQ(joined, 0);
        // The body never set this key for itself: the 77 belongs to the other thread, and an unset
        // value reads as 0.
        EXPECT_EQ(kron_tls_get_specific(key), 0u);
    });
}

TEST(Threads, ThereAreSixteenLocalKeys) {
    run([] {
        int key = -1;
        // Keys are handed out from the lowest free number, starting at 0.
        for (int expected = 0; expected < 16; ++expected) {
            ASSERT_EQ(kron_tls_create_key(&key, nullptr), 0);
            EXPECT_EQ(key, expected);
        }
        EXPECT_EQ(kron_tls_create_key(&key, nullptr), kKronNoKey);
        EXPECT_EQ(kron_tls_delete_key(5), 0);
        // A key in range but not in use has its own result, unlike 16 and -1 below, which lie
        // outside 0 to 15 and are bad arguments.
        EXPECT_EQ(kron_tls_delete_key(5), kKronKeyNotAllocated);
        EXPECT_EQ(kron_tls_create_key(&key, nullptr), 0);
        // Key 5 is the only free one, so it must be the one that comes back.
        EXPECT_EQ(key, 5);
        EXPECT_EQ(kron_tls_delete_key(16), kKronBadArgument);
        EXPECT_EQ(kron_tls_set_specific(-1, 0), kKronBadArgument);
    });
}

TEST(Threads, NextTimeoutLeavesExactOnesOut) {
    run([] {
        // Nobody is in a timed wait yet, which reads as all ones.
        EXPECT_EQ(kron_thread_next_timeout(), ~std::uint64_t{0});
        spawn("far", 50, [] { kron_thread_sleep_ticks(9 * 192'000); });
        spawn("near", 50, [] { kron_thread_sleep_ticks(5 * 192'000); });
        // This one ends first, after 2 ticks, yet the answer stays 5, the nearer of the two
        // inexact waits.
        spawn("exact", 50, [] { kron_thread_sleep_ticks_exact(2 * 192'000); });
        EXPECT_EQ(kron_thread_next_timeout(), 5u);
    });
}

TEST(Threads, RunTimeCountsOnlyWhileRunning) {
    run([] {
        sleep_ms(10);
        const kron_thread_t worker = spawn("worker", 50, [] {
            kron_thread_runtime_reset_current();
            for (int i = 0; i < 3; ++i) {
                // Three busy waits of 1000 counts make the 3000 expected below; the sleeps add to
                // elapsed time only, at least one tick of 192'000 counts each.
                hw::busy_wait(1000);
                sleep_ms(10);
            }
            // Keeps the thread in existence, since its counters are read from outside after its
            // work is done.
            kron_thread_suspend(kron_thread_get_id());
        });
        sleep_ms(100);
        EXPECT_EQ(kron_thread_runtime_get(worker), 3000u);
        EXPECT_GE(kron_thread_elapsed(worker), 3 * 192'000u);
        EXPECT_EQ(kron_thread_runtime_get(nullptr), static_cast<std::uint64_t>(-4));
    });
}

TEST(Threads, AbortLeavesItsText) {
    // The stop ends the process, so it runs in a child that must exit with 86 and print the text.
    EXPECT_EXIT(run([] { kron_abort_entry("soaccept"); }), testing::ExitedWithCode(86), "soaccept");
}

}  // namespace
