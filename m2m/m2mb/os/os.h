// The module layer's view of the kernel: heap, tasks, semaphores, mutexes, event flags, queues,
// timers and memory pools.
//
// Every object is made in two steps. Its `...setAttrItem` takes a count, that many selectors, then
// as many values, and builds an attribute object; its init makes the object from it, frees the
// attributes and clears the pointer. After a failure the attributes are still the caller's:
//
//   M2MB_OS_SEM_ATTR_T* attr = nullptr;
//   m2mb_os_sem_setAttrItem(&attr, 3, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, M2MB_OS_SEM_SEL_CMD_NAME,
//                           M2MB_OS_SEM_SEL_CMD_COUNT, nullptr, "ready", 0);
//   if (m2mb_os_sem_init(&ready, &attr) != M2MB_OS_SUCCESS) ...
//
// CREATE_ATTR comes first, DEL_ATTR last; the other selectors may be set in several calls. Values
// are one 32-bit word each. Names and user data are texts that must live as long as the object.
//
// An init or `...setItem` changes nothing when it fails. A call with a null handle answers 3, with
// a deleted or foreign one 254. Selectors from "Handles only" on are for `...getItem`.
#pragma once

#include <cstdint>

// What is not listed here is the kernel's own status.
enum M2MB_OS_RESULT_E : std::uint32_t {
    M2MB_OS_SUCCESS = 0,
    M2MB_OS_NULL_ARGUMENT = 3,  // also a selector that is out of its place
    M2MB_OS_TOO_SMALL = 5,      // a stack, queue, pool or its area
    M2MB_OS_NO_SEMAPHORE = 12,  // for a sleep
    M2MB_OS_NO_MEMORY = 16,
    M2MB_OS_TIMER_BUSY = 17,    // the timer could not be deleted
    M2MB_OS_TIMER_FAILED = 21,  // no timer free, or it did not start or stop
    M2MB_OS_ZERO_TIME = 22,
    M2MB_OS_WAIT_ABORTED = 26,
    // Settings of a running timer
    M2MB_OS_TIME_FIXED = 49,
    M2MB_OS_PERIODIC_FIXED = 50,
    M2MB_OS_CALLBACK_FIXED = 51,
    M2MB_OS_ARGUMENT_FIXED = 52,
    M2MB_OS_NOT_ABORTED = 55,  // the sleep goes on
    M2MB_OS_BYTE_POOL = 56,    // has no block size
    M2MB_OS_INVALID = 254,     // a deleted or foreign handle, or an unknown selector
};

inline constexpr std::uint32_t M2MB_OS_NO_WAIT = 0;
inline constexpr std::uint32_t M2MB_OS_WAIT_FOREVER = 0xFFFFFFFF;

// A number or an address, for `...setItem`.
struct M2MB_OS_VALUE {
    M2MB_OS_VALUE(std::uint32_t number) : word(number) {}
    M2MB_OS_VALUE(int number) : word(static_cast<std::uint32_t>(number)) {}
    M2MB_OS_VALUE(const void* address) : word(reinterpret_cast<std::uintptr_t>(address)) {}
    template <typename Result, typename... Arguments>
    M2MB_OS_VALUE(Result (*entry)(Arguments...)) : word(reinterpret_cast<std::uintptr_t>(entry)) {}

    template <typename T>
    T* address() const {
        return reinterpret_cast<T*>(word);
    }
    template <typename Function>
    Function function() const {
        return reinterpret_cast<Function>(word);
    }

    std::uint32_t word;
};

// ---- Heap: the module layer's own, from `m2mb_os_init` on. A customer module has one from its
// first use, which mostly comes before `module_main`.

inline constexpr std::uint32_t M2MB_OS_HEAP_SIZE = 0xE8000;

M2MB_OS_RESULT_E m2mb_os_init();                        // with the size above
M2MB_OS_RESULT_E m2mb_os_memInit(std::uint32_t bytes);  // 0: that size. Again: 0, changes nothing
M2MB_OS_RESULT_E m2mb_os_memDeinit();

// Null when there is no room; the reason is then in the calling task's error word.
void* m2mb_os_malloc(std::uint32_t bytes);
void* m2mb_os_calloc(std::uint32_t bytes);
void* m2mb_os_realloc(void* block, std::uint32_t bytes);  // a null block is allocated
M2MB_OS_RESULT_E m2mb_os_free(void* block);

// Selector 0: pieces, free and in use; 1: free bytes; 2: usable size.
M2MB_OS_RESULT_E m2mb_os_getMemInfo(std::uint32_t selector, std::uint32_t* out);
// Of the system's heap, from which this one is taken.
M2MB_OS_RESULT_E m2mb_os_getRamInfo(std::uint32_t* total, std::uint32_t* available);

// ---- Tasks

struct M2MB_OS_TASK_T;
struct M2MB_OS_TASK_ATTR_T;

enum M2MB_OS_TASK_SEL : std::uint32_t {
    M2MB_OS_TASK_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_TASK_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_TASK_SEL_CMD_NAME = 2,
    M2MB_OS_TASK_SEL_CMD_USER_DATA = 3,   // shown as the name when it is set
    M2MB_OS_TASK_SEL_CMD_STACK = 4,       // the caller's area, at least 1024 bytes
    M2MB_OS_TASK_SEL_CMD_STACK_SIZE = 5,  // at least 1024 bytes
    M2MB_OS_TASK_SEL_CMD_PRIORITY = 6,    // 0 (most urgent) to 255
    M2MB_OS_TASK_SEL_CMD_THRESHOLD = 7,   // only more urgent tasks preempt it; else the priority
    M2MB_OS_TASK_SEL_CMD_TIME_SLICE = 8,  // kernel ticks; 0: none
    M2MB_OS_TASK_SEL_CMD_AUTO_START = 9,  // else `m2mb_os_taskResume` starts it
    // Handles only
    M2MB_OS_TASK_SEL_CMD_STATE = 10,
    M2MB_OS_TASK_SEL_CMD_RUN_COUNT = 11,
};

enum M2MB_OS_TASK_STATE : std::uint32_t {
    M2MB_OS_TASK_READY = 0,
    M2MB_OS_TASK_COMPLETED = 1,  // its entry has returned
    M2MB_OS_TASK_TERMINATED = 2,
    M2MB_OS_TASK_SUSPENDED = 3,
    M2MB_OS_TASK_SLEEPING = 4,
    M2MB_OS_TASK_WAITING = 5,  // for an object; also in `m2mb_os_taskSleep`
};

M2MB_OS_RESULT_E m2mb_os_taskSetAttrItem(M2MB_OS_TASK_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_taskCreate(M2MB_OS_TASK_T** out, M2MB_OS_TASK_ATTR_T** attr,
                                    void (*entry)(void* argument), void* argument);
M2MB_OS_TASK_T* m2mb_os_taskSelf();  // null in threads that were not made here
M2MB_OS_RESULT_E m2mb_os_taskSuspend(M2MB_OS_TASK_T* task);
M2MB_OS_RESULT_E m2mb_os_taskResume(M2MB_OS_TASK_T* task);
M2MB_OS_RESULT_E m2mb_os_taskTerminate(M2MB_OS_TASK_T* task);
M2MB_OS_RESULT_E m2mb_os_taskRestart(M2MB_OS_TASK_T* task);  // from its entry, once it has ended
M2MB_OS_RESULT_E m2mb_os_taskDelete(M2MB_OS_TASK_T* task);   // only one that has ended
void m2mb_os_taskYield();

// Texts (name, user data) are copied, cut or padded with zeros to `length`; with length 0 `out`
// gets their address. All else is one word. AUTO_START writes 1 or nothing.
M2MB_OS_RESULT_E m2mb_os_taskGetItem(M2MB_OS_TASK_T* task, std::uint32_t selector, void* out,
                                     std::uint32_t length);
// USER_DATA, PRIORITY, THRESHOLD, TIME_SLICE.
M2MB_OS_RESULT_E m2mb_os_taskSetItem(M2MB_OS_TASK_T* task, std::uint32_t selector,
                                     M2MB_OS_VALUE value);

// Two words that belong to the calling task.
M2MB_OS_RESULT_E m2mb_os_taskSetErrno(std::uint32_t result, std::uint32_t error);
M2MB_OS_RESULT_E m2mb_os_taskGetErrno(std::uint32_t* result, std::uint32_t* error);

// Ticks of 10.185 ms; the sleep ends with a tick of the kernel's. 26 when another task ended it.
M2MB_OS_RESULT_E m2mb_os_taskSleep(std::uint32_t ticks);
// Ends a sleep, or whatever else the task waits for.
M2MB_OS_RESULT_E m2mb_os_taskWaitAbort(M2MB_OS_TASK_T* task);

float m2mb_os_getSysTickDuration_ms();             // 10.185
std::uint32_t m2mb_os_ms2ticks(std::uint32_t ms);  // that cover it
std::uint32_t m2mb_os_getSysTicks();               // the kernel's count, 10 ms each
void m2mb_os_setSysTicks(std::uint32_t ticks);     // customer modules set only their own

// 0 masks interrupts, all else opens them. Returns what gives back the state before the call.
std::uint32_t m2mb_os_enterCritical(std::uint32_t state);

// ---- Semaphores. Time-outs of all objects are in kernel ticks of 10 ms.

struct M2MB_OS_SEM_T;
struct M2MB_OS_SEM_ATTR_T;

enum M2MB_OS_SEM_SEL : std::uint32_t {
    M2MB_OS_SEM_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_SEM_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_SEM_SEL_CMD_NAME = 2,
    M2MB_OS_SEM_SEL_CMD_USER_DATA = 3,
    M2MB_OS_SEM_SEL_CMD_TYPE = 4,  // 1: a put stops at 1; 2: at the ceiling; else nowhere
    M2MB_OS_SEM_SEL_CMD_CEILING = 5,
    M2MB_OS_SEM_SEL_CMD_PRIORITISE = 6,  // each put serves the most urgent task, not the first
    M2MB_OS_SEM_SEL_CMD_COUNT = 7,
    // Handles only
    M2MB_OS_SEM_SEL_CMD_WAITERS = 8,
    M2MB_OS_SEM_SEL_CMD_FIRST_WAITER = 9,  // M2MB_OS_TASK_T*, here and below; null: no task of ours
};

M2MB_OS_RESULT_E m2mb_os_sem_setAttrItem(M2MB_OS_SEM_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_sem_init(M2MB_OS_SEM_T** out, M2MB_OS_SEM_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_sem_deinit(M2MB_OS_SEM_T* semaphore);
M2MB_OS_RESULT_E m2mb_os_sem_get(M2MB_OS_SEM_T* semaphore, std::uint32_t timeout);
M2MB_OS_RESULT_E m2mb_os_sem_put(M2MB_OS_SEM_T* semaphore);
M2MB_OS_RESULT_E m2mb_os_sem_prioritize(M2MB_OS_SEM_T* semaphore);
M2MB_OS_RESULT_E m2mb_os_sem_getItem(M2MB_OS_SEM_T* semaphore, std::uint32_t selector, void* out,
                                     std::uint32_t length);
// USER_DATA, CEILING, PRIORITISE.
M2MB_OS_RESULT_E m2mb_os_sem_setItem(M2MB_OS_SEM_T* semaphore, std::uint32_t selector,
                                     M2MB_OS_VALUE value);

// ---- Mutexes: the owner may lock again

struct M2MB_OS_MTX_T;
struct M2MB_OS_MTX_ATTR_T;

enum M2MB_OS_MTX_SEL : std::uint32_t {
    M2MB_OS_MTX_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_MTX_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_MTX_SEL_CMD_NAME = 2,
    M2MB_OS_MTX_SEL_CMD_USER_DATA = 3,
    M2MB_OS_MTX_SEL_CMD_INHERIT = 4,  // the owner is as urgent as its most urgent waiter
    // Handles only
    M2MB_OS_MTX_SEL_CMD_COUNT = 6,  // how often the owner has locked it
    M2MB_OS_MTX_SEL_CMD_WAITERS = 7,
    M2MB_OS_MTX_SEL_CMD_FIRST_WAITER = 8,
    M2MB_OS_MTX_SEL_CMD_OWNER = 9,
};

M2MB_OS_RESULT_E m2mb_os_mtx_setAttrItem(M2MB_OS_MTX_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_mtx_init(M2MB_OS_MTX_T** out, M2MB_OS_MTX_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_mtx_deinit(M2MB_OS_MTX_T* mutex);
M2MB_OS_RESULT_E m2mb_os_mtx_lock(M2MB_OS_MTX_T* mutex, std::uint32_t timeout);
M2MB_OS_RESULT_E m2mb_os_mtx_unlock(M2MB_OS_MTX_T* mutex);
M2MB_OS_RESULT_E m2mb_os_mtx_prioritize(M2MB_OS_MTX_T* mutex);
M2MB_OS_RESULT_E m2mb_os_mtx_getItem(M2MB_OS_MTX_T* mutex, std::uint32_t selector, void* out,
                                     std::uint32_t length);
// USER_DATA.
M2MB_OS_RESULT_E m2mb_os_mtx_setItem(M2MB_OS_MTX_T* mutex, std::uint32_t selector,
                                     M2MB_OS_VALUE value);

// ---- Event flags: 32 bits

struct M2MB_OS_EV_T;
struct M2MB_OS_EV_ATTR_T;

enum M2MB_OS_EV_SEL : std::uint32_t {
    M2MB_OS_EV_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_EV_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_EV_SEL_CMD_NAME = 2,
    M2MB_OS_EV_SEL_CMD_USER_DATA = 3,
    // Handles only
    M2MB_OS_EV_SEL_CMD_WAITERS = 4,
    M2MB_OS_EV_SEL_CMD_FIRST_WAITER = 5,
    M2MB_OS_EV_SEL_CMD_FLAGS = 6,
};
enum M2MB_OS_EV_SET_OPTION : std::uint32_t {
    M2MB_OS_EV_SET = 0,
    M2MB_OS_EV_CLEAR = 2,
};
enum M2MB_OS_EV_GET_OPTION : std::uint32_t {
    M2MB_OS_EV_GET_ANY = 0,
    M2MB_OS_EV_GET_ANY_AND_CLEAR = 1,
    M2MB_OS_EV_GET_ALL = 2,
    M2MB_OS_EV_GET_ALL_AND_CLEAR = 3,
};

M2MB_OS_RESULT_E m2mb_os_ev_setAttrItem(M2MB_OS_EV_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_ev_init(M2MB_OS_EV_T** out, M2MB_OS_EV_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_ev_deinit(M2MB_OS_EV_T* events);
M2MB_OS_RESULT_E m2mb_os_ev_set(M2MB_OS_EV_T* events, std::uint32_t flags, std::uint32_t option);
// `actual` gets all flags as they were when the wait ended. 7: they did not come in time.
M2MB_OS_RESULT_E m2mb_os_ev_get(M2MB_OS_EV_T* events, std::uint32_t wanted, std::uint32_t option,
                                std::uint32_t* actual, std::uint32_t timeout);
M2MB_OS_RESULT_E m2mb_os_ev_getItem(M2MB_OS_EV_T* events, std::uint32_t selector, void* out,
                                    std::uint32_t length);
// USER_DATA.
M2MB_OS_RESULT_E m2mb_os_ev_setItem(M2MB_OS_EV_T* events, std::uint32_t selector,
                                    M2MB_OS_VALUE value);

// ---- Queues of messages of 1 to 64 words

struct M2MB_OS_Q_T;
struct M2MB_OS_Q_ATTR_T;
inline constexpr M2MB_OS_Q_T* M2MB_OS_Q_INVALID = nullptr;

enum M2MB_OS_Q_SEL : std::uint32_t {
    M2MB_OS_Q_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_Q_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_Q_SEL_CMD_NAME = 2,
    M2MB_OS_Q_SEL_CMD_USER_DATA = 3,
    M2MB_OS_Q_SEL_CMD_MSG_WORDS = 4,
    M2MB_OS_Q_SEL_CMD_AREA = 5,  // the caller's; null: from the heap
    M2MB_OS_Q_SEL_CMD_SIZE = 6,  // bytes
    // Handles only
    M2MB_OS_Q_SEL_CMD_WAITERS = 7,
    M2MB_OS_Q_SEL_CMD_FIRST_WAITER = 8,
    M2MB_OS_Q_SEL_CMD_QUEUED = 9,
    M2MB_OS_Q_SEL_CMD_FREE = 10,
};

M2MB_OS_RESULT_E m2mb_os_q_setAttrItem(M2MB_OS_Q_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_q_init(M2MB_OS_Q_T** out, M2MB_OS_Q_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_q_deinit(M2MB_OS_Q_T* queue);
M2MB_OS_RESULT_E m2mb_os_q_tx(M2MB_OS_Q_T* queue, const void* message, std::uint32_t timeout,
                              std::uint32_t to_front);
M2MB_OS_RESULT_E m2mb_os_q_rx(M2MB_OS_Q_T* queue, void* message, std::uint32_t timeout);
M2MB_OS_RESULT_E m2mb_os_q_prioritize(M2MB_OS_Q_T* queue);
M2MB_OS_RESULT_E m2mb_os_q_clear(M2MB_OS_Q_T* queue);
M2MB_OS_RESULT_E m2mb_os_q_getItem(M2MB_OS_Q_T* queue, std::uint32_t selector, void* out,
                                   std::uint32_t length);
// USER_DATA.
M2MB_OS_RESULT_E m2mb_os_q_setItem(M2MB_OS_Q_T* queue, std::uint32_t selector, M2MB_OS_VALUE value);

// ---- Timers. Callbacks share one system task: they must not wait. They may delete their timer.

struct M2MB_OS_TMR_T;
struct M2MB_OS_TMR_ATTR_T;
using M2MB_OS_TMR_CALLBACK = void (*)(M2MB_OS_TMR_T* timer, void* argument);

enum M2MB_OS_TMR_SEL : std::uint32_t {
    M2MB_OS_TMR_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_TMR_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_TMR_SEL_CMD_NAME = 2,
    M2MB_OS_TMR_SEL_CMD_USER_DATA = 3,
    M2MB_OS_TMR_SEL_CMD_CALLBACK = 4,
    M2MB_OS_TMR_SEL_CMD_ARGUMENT = 5,
    M2MB_OS_TMR_SEL_CMD_TIME = 6,  // ticks of 10.185 ms, at least 1
    M2MB_OS_TMR_SEL_CMD_PERIODIC = 8,
    M2MB_OS_TMR_SEL_CMD_AUTO_START = 9,
    // Handles only
    M2MB_OS_TMR_SEL_CMD_TICKS_LEFT = 7,
    M2MB_OS_TMR_SEL_CMD_STATE = 10,
};
enum M2MB_OS_TMR_STATE : std::uint32_t {
    M2MB_OS_TMR_CREATED = 0,
    M2MB_OS_TMR_RUNNING = 1,
    M2MB_OS_TMR_STOPPED = 2,  // or expired
};

M2MB_OS_RESULT_E m2mb_os_tmr_setAttrItem(M2MB_OS_TMR_ATTR_T** attr, std::uint32_t count, ...);
M2MB_OS_RESULT_E m2mb_os_tmr_init(M2MB_OS_TMR_T** out, M2MB_OS_TMR_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_tmr_deinit(M2MB_OS_TMR_T* timer);
M2MB_OS_RESULT_E m2mb_os_tmr_start(M2MB_OS_TMR_T* timer);
M2MB_OS_RESULT_E m2mb_os_tmr_stop(M2MB_OS_TMR_T* timer);
M2MB_OS_RESULT_E m2mb_os_tmr_getItem(M2MB_OS_TMR_T* timer, std::uint32_t selector, void* out,
                                     std::uint32_t length);
// USER_DATA; CALLBACK, ARGUMENT, TIME and PERIODIC while it does not run.
M2MB_OS_RESULT_E m2mb_os_tmr_setItem(M2MB_OS_TMR_T* timer, std::uint32_t selector,
                                     M2MB_OS_VALUE value);

// ---- Memory pools. A null pool is the heap.

struct M2MB_OS_MEMPOOL_T;
struct M2MB_OS_MEMPOOL_ATTR_T;

enum M2MB_OS_MEMPOOL_SEL : std::uint32_t {
    M2MB_OS_MEMPOOL_SEL_CMD_CREATE_ATTR = 0,
    M2MB_OS_MEMPOOL_SEL_CMD_DEL_ATTR = 1,
    M2MB_OS_MEMPOOL_SEL_CMD_NAME = 2,
    M2MB_OS_MEMPOOL_SEL_CMD_USER_DATA = 3,
    M2MB_OS_MEMPOOL_SEL_CMD_TYPE = 4,  // 0: blocks of any size; else all of BLOCK_SIZE
    M2MB_OS_MEMPOOL_SEL_CMD_BLOCK_SIZE = 5,
    M2MB_OS_MEMPOOL_SEL_CMD_SIZE = 6,
    M2MB_OS_MEMPOOL_SEL_CMD_AREA = 7,  // the caller's, at least 128 bytes; null: from the heap
};
enum M2MB_OS_MEMPOOL_INFO : std::uint32_t {
    M2MB_OS_MEMPOOL_PIECES = 0,  // free and in use; 0 and 1 of a pool with blocks of any size
    M2MB_OS_MEMPOOL_FREE_BYTES = 1,
    M2MB_OS_MEMPOOL_USABLE = 2,
    M2MB_OS_MEMPOOL_FREE_BLOCKS = 3,  // 3 to 5 of the other kind
    M2MB_OS_MEMPOOL_BLOCK_SIZE = 4,
    M2MB_OS_MEMPOOL_BLOCKS = 5,
};

M2MB_OS_RESULT_E m2mb_os_memPool_setAttrItem(M2MB_OS_MEMPOOL_ATTR_T** attr, std::uint32_t count,
                                             ...);
M2MB_OS_RESULT_E m2mb_os_memPool_init(M2MB_OS_MEMPOOL_T** out, M2MB_OS_MEMPOOL_ATTR_T** attr);
M2MB_OS_RESULT_E m2mb_os_memPool_deinit(M2MB_OS_MEMPOOL_T* pool);
// Never wait. Null: `m2mb_os_memPool_lastError` tells why.
void* m2mb_os_memPool_malloc(M2MB_OS_MEMPOOL_T* pool, std::uint32_t bytes);
void* m2mb_os_memPool_calloc(M2MB_OS_MEMPOOL_T* pool, std::uint32_t bytes);
void* m2mb_os_memPool_realloc(M2MB_OS_MEMPOOL_T* pool, void* block, std::uint32_t bytes);
M2MB_OS_RESULT_E m2mb_os_memPool_free(M2MB_OS_MEMPOOL_T* pool, void* block);
M2MB_OS_RESULT_E m2mb_os_memPool_lastError(M2MB_OS_MEMPOOL_T* pool);
M2MB_OS_RESULT_E m2mb_os_memPool_info(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector,
                                      std::uint32_t* out);
M2MB_OS_RESULT_E m2mb_os_memPool_getItem(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector, void* out,
                                         std::uint32_t length);
// NAME, USER_DATA.
M2MB_OS_RESULT_E m2mb_os_memPool_setItem(M2MB_OS_MEMPOOL_T* pool, std::uint32_t selector,
                                         M2MB_OS_VALUE value);
