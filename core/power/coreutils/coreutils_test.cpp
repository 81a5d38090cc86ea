/*
 * Exercises the pool, the object queue, the event table and the mutex wrapper, with each body run
 * inside the simulated kernel. Callbacks and handlers append to one global trace, and the tests
 * compare that string to check the order of calls. Pool growth and worker counts are read back
 * directly.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "core/power/coreutils/core_pool.h"
#include "core/power/coreutils/event_table.h"
#include "core/power/coreutils/object_queue.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::run;
using testing_kernel::sleep_ms;

std::string g_trace;

TEST(CorePool, GrowsWhenItMay) {
    run([] {
        // `fixed` holds two elements and may not grow, so its third allocation fails; `growing`
        // starts with one element and adds three at a time.
        core_pool fixed, growing;
        core_pool_init(&fixed, {1, 2, 0});
        core_pool_init(&growing, {12, 1, 3});
        void* first = core_pool_alloc(&fixed);
        EXPECT_NE(core_pool_alloc(&fixed), nullptr);
        EXPECT_EQ(core_pool_alloc(&fixed), nullptr);
        core_pool_free(&fixed, first);
        EXPECT_EQ(core_pool_alloc(&fixed), first);

        // One element comes from the first block, three from the second and one from the third,
        // which makes three blocks.
        for (int i = 0; i < 5; ++i) {
            void* element = core_pool_alloc(&growing);
            ASSERT_NE(element, nullptr);
            // Filling all 12 bytes destroys the old link, and would spoil a neighbour's if the
            // elements overlapped.
            std::memset(element, 0xFF, 12);
        }
        EXPECT_EQ(growing.blocks_added, 3u);
    });
}

int run_item(void* item) {
    g_trace += *static_cast<char*>(item);
    sleep_ms(10);  // another worker would overtake
    return 0;
}

void post(CoreObjectQueue* queue, char name) {
    auto* item = static_cast<char*>(heap::malloc(1));
    *item = name;
    EXPECT_EQ(core_object_queue_post(queue, item), 0);
}

TEST(ObjectQueue, RunsItemsOneByOneAndShrinksAgain) {
    run([] {
        CoreObjectQueue* queue = core_object_queue_create(run_item);
        EXPECT_EQ(core_object_queue_workers(queue), 10u);
        // Eleven items for ten workers: the last finds none idle, and ten more are created.
        for (char name = 'a'; name <= 'k'; ++name) post(queue, name);
        EXPECT_EQ(core_object_queue_workers(queue), 20u);
        // Eleven items of 10 ms, one after another, need about 110 ms; the rest is margin for the
        // extra workers to go.
        sleep_ms(200);
        EXPECT_EQ(g_trace, "abcdefghijk");
        EXPECT_EQ(core_object_queue_workers(queue), 10u);
    });
}

// Global because a lambda without captures, which is what converts to a plain callback pointer,
// has to reach it.
core_event_table* g_table;

void note(std::uint32_t identifier, void*, void* context) {
    g_trace += static_cast<const char*>(context) + std::to_string(identifier) + ' ';
}
void* as(const char* text) { return const_cast<char*>(text); }

TEST(EventTable, CallsClassByClassTheNewestFirst) {
    run([] {
        g_table = core_event_create(2);
        // Contexts are compared as pointers, so the duplicate and the later removals must pass
        // this same one.
        const char* old = "old";
        EXPECT_EQ(core_event_register(g_table, 1, note, 1, as(old)), 1);
        EXPECT_EQ(core_event_register(g_table, 1, note, 1, as(old)), 0);
        EXPECT_EQ(core_event_register(g_table, 1, note, 1, as("new")), 1);
        EXPECT_EQ(core_event_register(g_table, 1, note, 0, as("first")), 1);
        // The next three are refused: with two identifiers the highest is 1, the highest class is
        // 2, and a callback is required.
        EXPECT_EQ(core_event_register(g_table, 2, note, 0, nullptr), 0);
        EXPECT_EQ(core_event_register(g_table, 1, note, 3, nullptr), 0);
        EXPECT_EQ(core_event_register(g_table, 1, nullptr, 0, nullptr), 0);
        EXPECT_EQ(core_event_notify(g_table, 1, nullptr), 3u);
        EXPECT_EQ(g_trace, "first1 new1 old1 ");

        // What an earlier callback takes out is not called any more.
        core_event_register(
            g_table, 1,
            [](std::uint32_t, void*, void* context) {
                EXPECT_EQ(core_event_deregister(g_table, 1, note, 1, context), 1);
            },
            1, as(old));
        // The lambda is the newest of class 1, so it runs before "old" and removes it. The count
        // of 3 is "first", the lambda and "new"; a skipped entry is not counted.
        EXPECT_EQ(core_event_notify(g_table, 1, nullptr), 3u);
        EXPECT_EQ(core_event_deregister(g_table, 1, note, 1, as(old)), 0);
    });
}

TEST(CoreMutex, RefusesAnAttributeAndSharesNoLock) {
    EXPECT_FATAL(run([] { core_mutex_create(kCoreMutexPlain, 2); }), "core_mutex");
    run([] {
        core_mutex* none = core_mutex_create(kCoreMutexNoLock, 0);
        // Both requests yield the same object, so destroying it through one must leave it usable
        // for the other, as the lock below checks.
        EXPECT_EQ(core_mutex_create(kCoreMutexNoLock, 0), none);
        core_mutex_destroy(none);
        EXPECT_EQ(core_mutex_lock(none), 0);
    });
}

}  // namespace
