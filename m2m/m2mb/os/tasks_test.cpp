/*
 * Runs the module layer's ticks, heap, attribute lists, tasks, sleeps and interrupt mask inside
 * `testing_kernel::run`, bringing the layer up with `testing_os::start` where a test needs it.
 * Code that runs in a task reports through the shared `results`, which the test body compares
 * afterwards. Tests that must leave no memory behind take `free_bytes` first and expect the same
 * number at the end. Times are measured with `now_ms`, with a tolerance of about one tick for long
 * sleeps and 1 ms for short ones.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "core/memory/heap.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/os/tasks.h"
#include "m2m/m2mb/os/testing.h"
#include "platform/hw/clock.h"

namespace {

// Nothing here empties it, and tests that append compare the whole vector, so each of those must
// begin with it empty.
std::vector<std::uint32_t> results;

// The start value 0xDEAD shows when a call succeeds without writing anything.
std::uint32_t word(M2MB_OS_TASK_T* task, std::uint32_t selector) {
    std::uint32_t value = 0xDEAD;
    EXPECT_EQ(m2mb_os_taskGetItem(task, selector, &value, 0), M2MB_OS_SUCCESS);
    return value;
}

std::uint32_t free_bytes() {
    std::uint32_t bytes = 0;
    m2mb_os_getMemInfo(1, &bytes);
    return bytes;
}

// The clock makes 19,200 counts in a millisecond; dividing by a double keeps the fraction that the
// 1 ms tolerances need.
double now_ms() { return hw::clock_now() / 19200.0; }

TEST(Ticks, FollowTheModuleLayersLength) {
    // A started tick counts as a whole one: 10 ms is 0.98 ticks and gives 1, 11 ms is 1.08 and
    // gives 2, 1000 ms is 98.18 and gives 99. Zero stays zero.
    const std::pair<std::uint32_t, std::uint32_t> cases[] = {
        {0, 0}, {1, 1}, {10, 1}, {11, 2}, {1000, 99}};
    for (const auto& [ms, ticks] : cases) EXPECT_EQ(m2mb_os_ms2ticks(ms), ticks) << ms;
}

TEST(Heap, AFullSystemHasNothingAvailable) {
    testing_kernel::run([] {
        // Each size is taken until it fails and then halved, down to single bytes, so that the
        // small gaps between larger blocks are used up too.
        for (std::size_t size = heap::record().usable; size != 0; size /= 2) {
            while (heap::malloc(size) != nullptr) continue;
        }
        std::uint32_t total, available;
        EXPECT_EQ(m2mb_os_getRamInfo(&total, &available), M2MB_OS_SUCCESS);
        EXPECT_EQ(available, 0u);
    });
}

TEST(Heap, KeepsNoRoomForWhatTheAgentHasTaken) {
    testing_kernel::run([] {
        testing_os::start();
        const std::uint32_t kept = os::heap_reserve;
        // The first round takes 100,000 bytes and the reserve falls by as much. The second would
        // take it below `os::kHeapReserve`, where it has to stop. The tolerance of 100 allows for
        // a block costing a little more than its size.
        for (const std::uint32_t left : {kept - 100'000, os::kHeapReserve}) {
            const std::uint32_t before = os::heap_free();
            ASSERT_NE(m2mb_os_malloc(100'000), nullptr);
            os::shrink_heap_reserve(before);
            EXPECT_NEAR(os::heap_reserve, left, 100);
        }
    });
}

TEST(Heap, TellsItsTaskWhyItGaveNothing) {
    testing_kernel::run([] {
        // There is no pool to take from before the layer has started.
        EXPECT_EQ(m2mb_os_malloc(16), nullptr);
        testing_os::start();
        const std::uint32_t before = free_bytes();
        EXPECT_EQ(m2mb_os_memInit(1000), M2MB_OS_SUCCESS);  // it exists already
        EXPECT_EQ(free_bytes(), before);
        // A fresh pool may spend fewer than 200 bytes on itself.
        EXPECT_GT(before, M2MB_OS_HEAP_SIZE - 200);
        std::uint32_t value;
        EXPECT_EQ(m2mb_os_getMemInfo(3, &value), M2MB_OS_INVALID);

        std::uint32_t total = 0, available = 0;
        EXPECT_EQ(m2mb_os_getRamInfo(&total, nullptr), M2MB_OS_NULL_ARGUMENT);
        EXPECT_EQ(m2mb_os_getRamInfo(&total, &available), M2MB_OS_SUCCESS);
        EXPECT_GT(available, 0u);
        // At least the pool's own size must be missing from what is available, as the system has
        // already handed it over.
        EXPECT_GT(total, available + M2MB_OS_HEAP_SIZE);

        char* block = static_cast<char*>(m2mb_os_malloc(5));
        // Five bytes hold the word and its terminator, so the string comparison after the move to
        // 5000 bytes shows that the content came along.
        std::memcpy(block, "four", 5);
        block = static_cast<char*>(m2mb_os_realloc(block, 5000));
        EXPECT_STREQ(block, "four");
        EXPECT_EQ(m2mb_os_free(&value), M2MB_OS_NULL_ARGUMENT);
        EXPECT_EQ(m2mb_os_free(block), M2MB_OS_SUCCESS);
        // A block freed twice gets another code than an address that was never a block, and the
        // count below shows that it isn't credited twice.
        EXPECT_EQ(m2mb_os_free(block), 2u);
        EXPECT_EQ(free_bytes(), before);

        // The task starts by itself and is through before the next check of `results`, which
        // therefore needs no wait. The whole pool size can't be had, since the pool spends some of
        // it on itself.
        testing_os::task("greedy", 50, [](void*) {
            EXPECT_EQ(m2mb_os_malloc(M2MB_OS_HEAP_SIZE), nullptr);
            std::uint32_t result, error;
            EXPECT_EQ(m2mb_os_taskGetErrno(&result, &error), M2MB_OS_SUCCESS);
            results = {result, error};
        });
        EXPECT_EQ(results, (std::vector<std::uint32_t>{0, M2MB_OS_NO_MEMORY}));
        // Both begin at 1, so a sum of 0 proves that the failing call still cleared them.
        std::uint32_t result = 1, error = 1;
        EXPECT_EQ(m2mb_os_taskGetErrno(&result, &error), M2MB_OS_INVALID);  // this is no task
        EXPECT_EQ(result + error, 0u);
    });
}

TEST(Heap, LeavesTheFirmwareWhatModulesMayNotTake) {
    testing_kernel::run([] {
        testing_os::start();
        // From here on the caller counts as a module, and the loop takes blocks until the modules'
        // share has no room for another 1000 bytes.
        os::serves_module = [] { return true; };
        void* last = nullptr;
        while (void* block = m2mb_os_malloc(1000)) last = block;
        ASSERT_NE(last, nullptr);
        EXPECT_EQ(m2mb_os_calloc(1000), nullptr);
        // Growing a block falls under the same limit as a new one.
        EXPECT_EQ(m2mb_os_realloc(last, 2000), nullptr);
        os::serves_module = [] { return false; };
        // The same pool still has 60,000 bytes for a caller that is no module.
        EXPECT_NE(m2mb_os_malloc(60'000), nullptr);
    });
}

TEST(Attributes, AreListsOfSelectorsThenValues) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_OS_TASK_ATTR_T* attr = nullptr;
        // Selectors come first, then one value for each in the same order, the commands to create
        // and delete included.
        const auto set = [&](std::uint32_t first, std::uint32_t second) {
            return m2mb_os_taskSetAttrItem(&attr, 2, first, second, 7, 7);
        };
        constexpr auto kCreate = M2MB_OS_TASK_SEL_CMD_CREATE_ATTR;
        constexpr auto kDelete = M2MB_OS_TASK_SEL_CMD_DEL_ATTR;
        constexpr auto kPriority = M2MB_OS_TASK_SEL_CMD_PRIORITY;
        const std::uint32_t before = free_bytes();
        // There is no list yet and none is asked for.
        EXPECT_EQ(set(kPriority, kPriority), M2MB_OS_NULL_ARGUMENT);
        EXPECT_EQ(set(kCreate, kPriority), M2MB_OS_SUCCESS);
        // The command to create must come first, even when a list exists already.
        EXPECT_EQ(set(kPriority, kCreate), M2MB_OS_NULL_ARGUMENT);
        // The state can be read from a task but not given to one.
        EXPECT_EQ(set(kPriority, M2MB_OS_TASK_SEL_CMD_STATE), M2MB_OS_INVALID);
        // Nothing may follow the command to delete.
        EXPECT_EQ(set(kDelete, kPriority), M2MB_OS_NULL_ARGUMENT);
        // A task's list is handed to the semaphores' function, which has to notice the wrong kind
        // and refuse it.
        auto* foreign = reinterpret_cast<M2MB_OS_SEM_ATTR_T*>(attr);
        EXPECT_EQ(m2mb_os_sem_setAttrItem(&foreign, 1, M2MB_OS_SEM_SEL_CMD_COUNT, 1),
                  M2MB_OS_INVALID);
        EXPECT_EQ(set(kPriority, kDelete), M2MB_OS_SUCCESS);
        EXPECT_EQ(attr, nullptr);
        EXPECT_EQ(free_bytes(), before);
    });
}

TEST(Task, LivesFromCreationToDeletion) {
    testing_kernel::run([] {
        testing_os::start();
        const std::uint32_t before = free_bytes();
        M2MB_OS_TASK_ATTR_T* attr = nullptr;
        m2mb_os_taskSetAttrItem(&attr, 5, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR,
                                M2MB_OS_TASK_SEL_CMD_NAME, M2MB_OS_TASK_SEL_CMD_USER_DATA,
                                M2MB_OS_TASK_SEL_CMD_STACK_SIZE, M2MB_OS_TASK_SEL_CMD_PRIORITY,
                                nullptr, "name", "user", 100, 50);
        M2MB_OS_TASK_T* task = nullptr;
        // It captures nothing, so it can serve as a plain function pointer; all it needs comes
        // through the argument. A task that is running sees itself as ready.
        const auto entry = [](void* argument) {
            results.push_back(*static_cast<int*>(argument));
            EXPECT_EQ(word(m2mb_os_taskSelf(), M2MB_OS_TASK_SEL_CMD_STATE), M2MB_OS_TASK_READY);
        };
        // The task gets the address, not the number, so a change between two runs is seen by the
        // second.
        int argument = 5;
        ASSERT_EQ(m2mb_os_taskCreate(&task, &attr, entry, &argument), M2MB_OS_SUCCESS);
        // A successful creation uses the list up and clears the caller's pointer.
        EXPECT_EQ(attr, nullptr);

        char name[8];
        std::memset(name, 'x', sizeof name);
        // The user data is given in place of the name. Of the 6 bytes asked for, 4 are letters and
        // 2 become zero; the last 2 of the 8 keep their x.
        EXPECT_EQ(m2mb_os_taskGetItem(task, M2MB_OS_TASK_SEL_CMD_NAME, name, 6), M2MB_OS_SUCCESS);
        EXPECT_EQ(std::string(name, sizeof name), std::string("user\0\0xx", 8));
        // The 100 bytes asked for were too few and have been raised.
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_STACK_SIZE), 1020u);
        // Without a threshold of its own the task takes its priority, 50.
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_THRESHOLD), 50u);
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_AUTO_START), 0xDEADu);  // untouched
        // It was made without auto-start, so it waits for a resume, and cannot be deleted in this
        // state.
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_STATE), M2MB_OS_TASK_SUSPENDED);
        EXPECT_EQ(m2mb_os_taskDelete(task), 18u);

        // The task runs to its end before the resume returns, so its state can be checked at once.
        EXPECT_EQ(m2mb_os_taskResume(task), M2MB_OS_SUCCESS);
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_STATE), M2MB_OS_TASK_COMPLETED);
        argument = 6;
        EXPECT_EQ(m2mb_os_taskRestart(task), M2MB_OS_SUCCESS);
        EXPECT_EQ(results, (std::vector<std::uint32_t>{5, 6}));
        EXPECT_EQ(m2mb_os_taskDelete(task), M2MB_OS_SUCCESS);
        // The handle is dead after the first deletion and is refused.
        EXPECT_EQ(m2mb_os_taskDelete(task), M2MB_OS_INVALID);
        EXPECT_EQ(free_bytes(), before);
    });
}

TEST(Task, MayBringItsStack) {
    testing_kernel::run([] {
        testing_os::start();
        const auto create = [](char* area, std::uint32_t size, M2MB_OS_TASK_T** task) {
            M2MB_OS_TASK_ATTR_T* attr = nullptr;
            m2mb_os_taskSetAttrItem(&attr, 5, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR,
                                    M2MB_OS_TASK_SEL_CMD_STACK, M2MB_OS_TASK_SEL_CMD_STACK_SIZE,
                                    M2MB_OS_TASK_SEL_CMD_PRIORITY, M2MB_OS_TASK_SEL_CMD_AUTO_START,
                                    nullptr, area, size, 50, 1);
            const auto result = m2mb_os_taskCreate(
                task, &attr, [](void*) {}, nullptr);
            // A failed creation leaves the list with its caller. It must be given back here, or
            // the count of free bytes below would not match.
            if (attr != nullptr) m2mb_os_taskSetAttrItem(&attr, 1, 1, nullptr);
            return result;
        };
        // The stack is offered from `area + 1`, out of alignment on purpose. With 1024 bytes it
        // ends at `area[1024]`, so the first and last bytes of the array lie just outside and show
        // any write beyond the bounds.
        alignas(4) static char area[1026];
        area[0] = area[1025] = 'x';
        const std::uint32_t before = free_bytes();
        M2MB_OS_TASK_T* task = nullptr;
        EXPECT_EQ(create(area + 1, 1000, &task), M2MB_OS_TOO_SMALL);
        ASSERT_EQ(create(area + 1, 1024, &task), M2MB_OS_SUCCESS);
        // Neither the stack nor the task itself came from the pool.
        EXPECT_EQ(free_bytes(), before);
        const auto stack = word(task, M2MB_OS_TASK_SEL_CMD_STACK);
        // The start moves up to the next multiple of four, from 1 to 4.
        EXPECT_EQ(stack, reinterpret_cast<std::uint32_t>(area + 4));
        // The task's handle is the address where its stack ends.
        EXPECT_EQ(reinterpret_cast<std::uint32_t>(task),
                  stack + word(task, M2MB_OS_TASK_SEL_CMD_STACK_SIZE));
        EXPECT_EQ(m2mb_os_taskDelete(task), M2MB_OS_SUCCESS);
        EXPECT_EQ(area[0] + area[1025], 'x' + 'x');
    });
}

// Keeps what the sleep returned, which tells an aborted sleep from a full one; a task terminated
// in its sleep adds nothing.
void sleep_long(void*) { results.push_back(m2mb_os_taskSleep(1000)); }

TEST(Sleep, LastsItsTicksUnlessAborted) {
    testing_kernel::run([] {
        testing_os::start();
        const std::uint32_t before = free_bytes();
        double start = now_ms();
        EXPECT_EQ(m2mb_os_taskSleep(100), M2MB_OS_SUCCESS);  // also in a thread that is no task
        // 100 ticks of 10.185 ms are 1018.5 ms, give or take about one tick.
        EXPECT_NEAR(now_ms() - start, 1018, 11);

        M2MB_OS_TASK_T* task = testing_os::task("sleeper", 50, sleep_long);
        start = now_ms();
        // The sleeper has stored its result by the time this returns, far ahead of its 1000 ticks.
        EXPECT_EQ(m2mb_os_taskWaitAbort(task), M2MB_OS_SUCCESS);
        EXPECT_NEAR(now_ms() - start, 0, 1);
        EXPECT_EQ(results, (std::vector<std::uint32_t>{M2MB_OS_WAIT_ABORTED}));
        EXPECT_EQ(m2mb_os_taskWaitAbort(task), 27u);  // it waits for nothing
        m2mb_os_taskDelete(task);

        // One that is terminated in its sleep leaves nothing behind.
        task = testing_os::task("sleeper", 50, sleep_long);
        EXPECT_EQ(word(task, M2MB_OS_TASK_SEL_CMD_STATE), M2MB_OS_TASK_WAITING);
        // A waiting task is terminated before it is deleted.
        m2mb_os_taskTerminate(task);
        m2mb_os_taskDelete(task);
        EXPECT_EQ(free_bytes(), before);
    });
}

// As one that looks after something does; other work may have taken a part of the time.
TEST(Sleep, KeepsThePaceOfALoop) {
    testing_kernel::run([] {
        testing_os::start();
        // Sets the point from which the pace of the following sleeps is counted.
        m2mb_os_taskSleep(1);
        const double start = now_ms();
        // Each sleep of one tick comes to 10 ms from the last wake-up, so small delays must not
        // add up over the hundred.
        for (int i = 0; i < 100; ++i) EXPECT_EQ(m2mb_os_taskSleep(1), M2MB_OS_SUCCESS);
        EXPECT_NEAR(now_ms() - start, 1000, 1);
        // Spends 5 ms of the pace. The next point is then only 5 ms away, less than the tick asked
        // for, so the sleep goes on to the one after it, 15 ms away.
        hw::busy_wait(hw::kCountsPerSecond / 200);
        const double late = now_ms();
        m2mb_os_taskSleep(1);
        EXPECT_NEAR(now_ms() - late, 15, 1);
    });
}

TEST(Sleep, NeedsNoTimer) {
    testing_kernel::run([] {
        testing_os::start();
        // Every free timer is taken and set for an hour, so none comes back while the sleep lasts.
        std::vector<timer_type> timers(timer_free_count());
        for (timer_type& timer : timers) {
            timer_def_osal(&timer, nullptr, kTimerNotifyNone, nullptr, 0);
            ASSERT_EQ(timer_try_set_64(&timer, 1, 0, units::kHours), kTimerOk);
        }
        const double start = now_ms();
        EXPECT_EQ(m2mb_os_taskSleep(100), M2MB_OS_SUCCESS);
        EXPECT_NEAR(now_ms() - start, 1018, 11);
    });
}

TEST(Critical, GivesBackWhatRestoresTheState) {
    testing_kernel::run([] {
        // The answer is the state before the call, 1 for open and 0 for masked. Masking twice
        // gives 1 and then 0; opening twice gives 0 and then 1.
        EXPECT_EQ(m2mb_os_enterCritical(0), 1u);
        EXPECT_EQ(m2mb_os_enterCritical(0), 0u);
        EXPECT_EQ(m2mb_os_enterCritical(1), 0u);
        EXPECT_EQ(m2mb_os_enterCritical(1), 1u);
    });
}

}  // namespace
