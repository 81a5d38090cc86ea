// Semaphores, mutexes, event flags, queues and pools.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/testing.h"

namespace {

// Builds a semaphore from four attributes. The values after the null for CREATE_ATTR must stand in
// the order of their selectors, because the call matches them by position. A successful init also
// frees the attributes, so nothing is left to delete here.
M2MB_OS_SEM_T* semaphore(std::uint32_t type, std::uint32_t ceiling, std::uint32_t count) {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 4, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, M2MB_OS_SEM_SEL_CMD_TYPE,
                            M2MB_OS_SEM_SEL_CMD_CEILING, M2MB_OS_SEM_SEL_CMD_COUNT, nullptr, type,
                            ceiling, count);
    M2MB_OS_SEM_T* made = nullptr;
    EXPECT_EQ(m2mb_os_sem_init(&made, &attr), M2MB_OS_SUCCESS);
    return made;
}

// The ceiling counts for type 2 alone: type 1 stops at 1 in spite of its ceiling of 9, and type 0
// goes past its ceiling of 3.
TEST(Semaphore, StopsAtTheCeilingOfItsType) {
    testing_kernel::run([] {
        testing_os::start();
        struct Case {
            std::uint32_t type, ceiling, highest;
        };
        for (const Case& c : {Case{1, 9, 1}, Case{2, 3, 3}, Case{0, 3, 5}}) {
            M2MB_OS_SEM_T* made = semaphore(c.type, c.ceiling, 0);
            // Five tries bound the loop, since type 0 has no limit of its own. Its expected 5 is
            // therefore the loop's limit and not the semaphore's.
            std::uint32_t puts = 0;
            while (puts < 5 && m2mb_os_sem_put(made) == M2MB_OS_SUCCESS) ++puts;
            EXPECT_EQ(puts, c.highest);
            std::uint32_t count;
            m2mb_os_sem_getItem(made, M2MB_OS_SEM_SEL_CMD_COUNT, &count, 0);
            EXPECT_EQ(count, c.highest);
            EXPECT_EQ(m2mb_os_sem_deinit(made), M2MB_OS_SUCCESS);
            // The handle is stale by now but not null, so the answer differs from that for a null
            // handle below.
            EXPECT_EQ(m2mb_os_sem_get(made, 0), M2MB_OS_INVALID);
        }
        EXPECT_EQ(m2mb_os_sem_get(nullptr, 0), M2MB_OS_NULL_ARGUMENT);
    });
}

// Filled by the tasks of the next test. It stands outside the test because a task's entry is a
// plain function pointer, so the lambda can't capture a local.
std::vector<std::uint32_t> woken;

// Three tasks queue up in the order 60, 50, 40, where a lower number is more urgent. The first put
// goes by arrival and wakes 60. With PRIORITISE on, the next two go by urgency and wake 40 before
// 50, although 50 has waited longer.
TEST(Semaphore, ServesTheMostUrgentWaiterFirstWhenAsked) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_OS_SEM_T* made = semaphore(0, 0, 0);
        const auto wait = [](void* argument) {
            m2mb_os_sem_get(static_cast<M2MB_OS_SEM_T*>(argument), M2MB_OS_WAIT_FOREVER);
            std::uint32_t priority;
            // Each task asks for its own priority, so one entry serves all three and the numbers
            // in the list tell who woke.
            m2mb_os_taskGetItem(m2mb_os_taskSelf(), M2MB_OS_TASK_SEL_CMD_PRIORITY, &priority, 0);
            woken.push_back(priority);
        };
        M2MB_OS_TASK_T* first = testing_os::task("first", 60, wait, made);
        testing_os::task("second", 50, wait, made);
        testing_os::task("third", 40, wait, made);
        M2MB_OS_TASK_T* waiter = nullptr;
        m2mb_os_sem_getItem(made, M2MB_OS_SEM_SEL_CMD_FIRST_WAITER, &waiter, 0);
        EXPECT_EQ(waiter, first);
        // This put must come before PRIORITISE is set, otherwise 40 would be the first to wake.
        m2mb_os_sem_put(made);
        m2mb_os_sem_setItem(made, M2MB_OS_SEM_SEL_CMD_PRIORITISE, 1);
        m2mb_os_sem_put(made);
        m2mb_os_sem_put(made);
        EXPECT_EQ(woken, (std::vector<std::uint32_t>{60, 40, 50}));
    });
}

TEST(Mutex, KnowsItsOwnerAndWaiters) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_OS_MTX_ATTR_T* attr = nullptr;
        m2mb_os_mtx_setAttrItem(&attr, 2, M2MB_OS_MTX_SEL_CMD_CREATE_ATTR, M2MB_OS_MTX_SEL_CMD_NAME,
                                nullptr, "lock");
        // Static, so that the captureless lambdas below can use it.
        static M2MB_OS_MTX_T* mutex;
        ASSERT_EQ(m2mb_os_mtx_init(&mutex, &attr), M2MB_OS_SUCCESS);
        M2MB_OS_TASK_T* owner = testing_os::task("owner", 50, [](void*) {
            m2mb_os_mtx_lock(mutex, M2MB_OS_WAIT_FOREVER);
            // The second lock by the same task succeeds at once and raises the count to 2, which
            // is checked below.
            m2mb_os_mtx_lock(mutex, M2MB_OS_WAIT_FOREVER);
            // The owner sleeps with the mutex held. If its entry went on to return, the checks
            // below would no longer look at a live owner.
            m2mb_os_taskSleep(1);
        });
        // 11 is the kernel's own status for a mutex that is taken. This try doesn't wait, so it
        // must not show up in the count of waiters below.
        EXPECT_EQ(m2mb_os_mtx_lock(mutex, M2MB_OS_NO_WAIT), 11u);
        M2MB_OS_TASK_T* waiter = testing_os::task(
            "waiter", 50, [](void*) { m2mb_os_mtx_lock(mutex, M2MB_OS_WAIT_FOREVER); });
        // Reads an item as one word. Length 0 makes a text item give its address, which is how the
        // name is compared below. The casts from pointers to 32-bit numbers need a target with
        // 32-bit pointers.
        const auto item = [](std::uint32_t selector) {
            std::uint32_t value = 0;
            EXPECT_EQ(m2mb_os_mtx_getItem(mutex, selector, &value, 0), M2MB_OS_SUCCESS);
            return value;
        };
        EXPECT_EQ(item(M2MB_OS_MTX_SEL_CMD_OWNER), reinterpret_cast<std::uint32_t>(owner));
        EXPECT_EQ(item(M2MB_OS_MTX_SEL_CMD_FIRST_WAITER), reinterpret_cast<std::uint32_t>(waiter));
        EXPECT_EQ(item(M2MB_OS_MTX_SEL_CMD_WAITERS), 1u);
        EXPECT_EQ(item(M2MB_OS_MTX_SEL_CMD_COUNT), 2u);
        EXPECT_STREQ(reinterpret_cast<const char*>(item(M2MB_OS_MTX_SEL_CMD_NAME)), "lock");
    });
}

// Setting 0x0F and clearing 0x05 leaves 0x0A. Of the wanted 0x0C, bit 3 is there and bit 2 is not,
// so ALL fails with 7 while ANY succeeds.
TEST(Events, AreSetClearedAndTaken) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_OS_EV_ATTR_T* attr = nullptr;
        m2mb_os_ev_setAttrItem(&attr, 1, M2MB_OS_EV_SEL_CMD_CREATE_ATTR, nullptr);
        M2MB_OS_EV_T* events = nullptr;
        ASSERT_EQ(m2mb_os_ev_init(&events, &attr), M2MB_OS_SUCCESS);
        std::uint32_t actual = 0;
        m2mb_os_ev_set(events, 0x0F, M2MB_OS_EV_SET);
        m2mb_os_ev_set(events, 0x05, M2MB_OS_EV_CLEAR);
        EXPECT_EQ(m2mb_os_ev_get(events, 0x0C, M2MB_OS_EV_GET_ALL, &actual, 0), 7u);
        EXPECT_EQ(m2mb_os_ev_get(events, 0x0C, M2MB_OS_EV_GET_ANY_AND_CLEAR, &actual, 0), 0u);
        // The flags are reported as they were before the clearing, including bit 1, which was not
        // asked for. Clearing 0x0C then leaves 0x02.
        EXPECT_EQ(actual, 0x0Au);
        m2mb_os_ev_getItem(events, M2MB_OS_EV_SEL_CMD_FLAGS, &actual, 0);
        EXPECT_EQ(actual, 0x02u);
        // Option 1 is neither SET nor CLEAR, and the kernel's own status 6 comes back.
        EXPECT_EQ(m2mb_os_ev_set(events, 1, 1), 6u);
    });
}

// Makes a queue of four-word messages, 16 bytes each. A null area takes the memory from the heap.
M2MB_OS_RESULT_E make_queue(M2MB_OS_Q_T** queue, void* area, std::uint32_t size) {
    M2MB_OS_Q_ATTR_T* attr = nullptr;
    m2mb_os_q_setAttrItem(&attr, 4, M2MB_OS_Q_SEL_CMD_CREATE_ATTR, M2MB_OS_Q_SEL_CMD_MSG_WORDS,
                          M2MB_OS_Q_SEL_CMD_AREA, M2MB_OS_Q_SEL_CMD_SIZE, nullptr, 4, area, size);
    const M2MB_OS_RESULT_E result = m2mb_os_q_init(queue, &attr);
    // After a failure the attributes still belong to the caller and would be missing from the heap
    // when the test compares its free bytes. After a success the pointer is already null.
    if (attr != nullptr) m2mb_os_q_setAttrItem(&attr, 1, M2MB_OS_Q_SEL_CMD_DEL_ATTR, nullptr);
    return result;
}

TEST(Queue, KeepsMessagesInItsArea) {
    testing_kernel::run([] {
        testing_os::start();
        std::uint32_t before, after;
        m2mb_os_getMemInfo(1, &before);
        // One byte more than the 36 in use, so that area + 1 has room for them. The alignment
        // makes sure that area + 1 is off a word boundary.
        alignas(4) static char area[37];
        M2MB_OS_Q_T* queue = M2MB_OS_Q_INVALID;
        // Neither size has room for one message: 8 is less than 16, and 19 bytes from an odd
        // address lose some to alignment.
        EXPECT_EQ(make_queue(&queue, nullptr, 8), M2MB_OS_TOO_SMALL);
        EXPECT_EQ(make_queue(&queue, area + 1, 19), M2MB_OS_TOO_SMALL);
        for (void* place : {static_cast<void*>(nullptr), static_cast<void*>(area + 1)}) {
            ASSERT_EQ(make_queue(&queue, place, 36), M2MB_OS_SUCCESS);
            const std::uint32_t first[4] = {1, 2, 3, 4}, second[4] = {5, 6, 7, 8};
            EXPECT_EQ(m2mb_os_q_tx(queue, first, 0, 0), M2MB_OS_SUCCESS);
            // Sent to the front, so it overtakes the first message and is the one received below.
            // Two messages fill the 36 bytes, so the third send answers 9.
            EXPECT_EQ(m2mb_os_q_tx(queue, second, 0, 1), M2MB_OS_SUCCESS);
            EXPECT_EQ(m2mb_os_q_tx(queue, second, 0, 0), 9u);
            std::uint32_t free, got[4];
            m2mb_os_q_getItem(queue, M2MB_OS_Q_SEL_CMD_FREE, &free, 0);
            EXPECT_EQ(free, 0u);
            EXPECT_EQ(m2mb_os_q_rx(queue, got, 0), M2MB_OS_SUCCESS);
            EXPECT_EQ(got[3], 8u);
            // The first message is still queued here. Once it is dropped, receiving answers 8, for
            // an empty queue.
            m2mb_os_q_clear(queue);
            EXPECT_EQ(m2mb_os_q_rx(queue, got, 0), 8u);
            EXPECT_EQ(m2mb_os_q_deinit(queue), M2MB_OS_SUCCESS);
        }
        m2mb_os_getMemInfo(1, &after);
        // Holds only if the failed inits and both deinits gave back all they had taken from the
        // heap.
        EXPECT_EQ(after, before);
    });
}

M2MB_OS_RESULT_E make_pool(M2MB_OS_MEMPOOL_T** pool, std::uint32_t type, std::uint32_t block_size,
                           void* area, std::uint32_t size) {
    M2MB_OS_MEMPOOL_ATTR_T* attr = nullptr;
    m2mb_os_memPool_setAttrItem(&attr, 5, M2MB_OS_MEMPOOL_SEL_CMD_CREATE_ATTR,
                                M2MB_OS_MEMPOOL_SEL_CMD_TYPE, M2MB_OS_MEMPOOL_SEL_CMD_BLOCK_SIZE,
                                M2MB_OS_MEMPOOL_SEL_CMD_AREA, M2MB_OS_MEMPOOL_SEL_CMD_SIZE, nullptr,
                                type, block_size, area, size);
    const M2MB_OS_RESULT_E result = m2mb_os_memPool_init(pool, &attr);
    // The second 1 is DEL_ATTR; the first is the count of selectors.
    if (attr != nullptr) m2mb_os_memPool_setAttrItem(&attr, 1, 1, nullptr);
    return result;
}

TEST(Pool, HandsOutBlocksOfItsKind) {
    testing_kernel::run([] {
        testing_os::start();
        alignas(4) static char area[400];
        M2MB_OS_MEMPOOL_T* pool = nullptr;
        EXPECT_EQ(make_pool(&pool, 0, 64, nullptr, 512), M2MB_OS_BYTE_POOL);
        EXPECT_EQ(make_pool(&pool, 0, 0, area, 127), M2MB_OS_TOO_SMALL);

        // Each block of 64 takes 68 bytes of the size, so this makes exactly three.
        ASSERT_EQ(make_pool(&pool, 1, 64, nullptr, 3 * 68), M2MB_OS_SUCCESS);
        std::uint32_t value;
        EXPECT_EQ(m2mb_os_memPool_info(pool, M2MB_OS_MEMPOOL_BLOCKS, &value), M2MB_OS_SUCCESS);
        EXPECT_EQ(value, 3u);
        EXPECT_EQ(m2mb_os_memPool_info(pool, M2MB_OS_MEMPOOL_PIECES, &value), M2MB_OS_INVALID);
        EXPECT_EQ(m2mb_os_memPool_malloc(pool, 65), nullptr);
        EXPECT_EQ(m2mb_os_memPool_lastError(pool), M2MB_OS_TOO_SMALL);
        void* block = m2mb_os_memPool_malloc(pool, 64);
        EXPECT_NE(block, nullptr);
        // This pool's memory came from the heap, so the static area lies outside it and is refused
        // as a block.
        EXPECT_EQ(m2mb_os_memPool_free(pool, area), M2MB_OS_NULL_ARGUMENT);
        EXPECT_EQ(m2mb_os_memPool_free(pool, block), M2MB_OS_SUCCESS);
        EXPECT_EQ(m2mb_os_memPool_deinit(pool), M2MB_OS_SUCCESS);

        // The start moves up 2 bytes to a word boundary, and the pool's record then takes the
        // front of the area.
        ASSERT_EQ(make_pool(&pool, 0, 0, area + 2, 398), M2MB_OS_SUCCESS);
        // The zeroed memory ends the text, as the copy below brings no terminator along.
        char* text = static_cast<char*>(m2mb_os_memPool_calloc(pool, 20));
        std::memcpy(text, "kept", 4);
        char* larger = static_cast<char*>(m2mb_os_memPool_realloc(pool, text, 100));
        EXPECT_STREQ(larger, "kept");
        // More than the whole area, so it fails, and the old block must keep its contents.
        EXPECT_EQ(m2mb_os_memPool_realloc(pool, larger, 1000), nullptr);
        EXPECT_EQ(m2mb_os_memPool_lastError(pool), M2MB_OS_NO_MEMORY);
        EXPECT_STREQ(larger, "kept");
        EXPECT_TRUE(larger > area && larger + 100 <= area + 400);
        // Uses up the pool until not even 8 bytes can be had, so that the realloc below finds no
        // second block and must answer with the old one.
        while (m2mb_os_memPool_malloc(pool, 8) != nullptr) {
        }
        EXPECT_EQ(m2mb_os_memPool_realloc(pool, larger, 90), larger);
    });
}

// User data takes the place of the name when the name is read. The buffer's 8 bytes hold the 5
// letters and the zeros that pad them.
TEST(Objects, TellTheirUserDataAsTheirName) {
    testing_kernel::run([] {
        m2mb_os_init();
        M2MB_OS_MTX_T* mutex = m2mb::make_mutex("name");
        m2mb_os_mtx_setItem(mutex, M2MB_OS_MTX_SEL_CMD_USER_DATA, "later");
        char name[8];
        m2mb_os_mtx_getItem(mutex, M2MB_OS_MTX_SEL_CMD_NAME, name, sizeof name);
        EXPECT_STREQ(name, "later");
    });
}

}  // namespace
