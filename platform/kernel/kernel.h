// The real-time kernel: priority-preemptive threads on one core, and what they wait on.
//
// Objects live in the caller's memory. The kernel keeps little in a block: what does not fit sits
// behind an object number and a generation, so a block that somebody overwrites is refused, never
// followed. Threads are switched at kernel calls, at interrupts and in busy-waits, never in the
// middle of plain code.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kernel {

// These numbers reach customer modules: none is ever changed or used again.
enum Status : std::uint32_t {
    kSuccess = 0,
    kDeleted = 1,    // the object was deleted while the caller waited
    kBadObject = 2,  // no live object of that kind
    kNullArgument = 3,
    kBadWait = 4,  // waiting is not possible here (interrupt, or before the start)
    kBadSize = 5,  // wrong control-block size, stack or area too small
    kBadOption = 6,
    kNoEvents = 7,  // the flags did not come in time
    kQueueEmpty = 8,
    kQueueFull = 9,
    kNoInstance = 10,    // the semaphore's count stayed 0
    kNotAvailable = 11,  // the mutex stayed busy
    kNotOwned = 12,      // the mutex belongs to another thread
    kBadPriority = 13,
    kBadThreshold = 14,
    kBadCaller = 15,  // not from an interrupt, or not before the start
    kNoMemory = 16,
    kNotSuspended = 17,  // resume of a thread that is not suspended
    kNotDone = 18,       // delete of a thread that has not ended; reset likewise
    kBadTick = 19,
    kBadActivation = 20,  // timer already active
    kCeilingExceeded = 21,
    kWaitAborted = 26,
    kNotWaiting = 27,  // wait_abort of a thread that waits for nothing
};

// Waits are given in ticks of 192,000 counts: 0 is a poll. A delay of n ticks ends at the n-th
// tick after the call. Bit 31 marks a delay as exact; it does not lengthen it.
using Ticks = std::uint32_t;
inline constexpr Ticks kNoWait = 0;
inline constexpr Ticks kForever = 0xFFFFFFFF;
inline constexpr Ticks kExact = 0x80000000;
inline constexpr std::uint32_t kCountsPerTick = 192'000;

inline constexpr std::uint32_t kLowestPriority = 255;

// ---- Control blocks: their size is checked at creation, their contents are the kernel's.

struct Thread {
    std::uint32_t kernel[47];
    std::uint32_t creator_word;  // free for whoever created the thread
    // The user area, 88 bytes: thread-local slots and accounting of the OS layer.
    std::uint32_t slots[16];
    std::uint64_t stamps[3];
};
struct EventFlags {
    std::uint32_t kernel[9];
};
struct Mutex {
    std::uint32_t kernel[13];
};
struct Semaphore {
    std::uint32_t kernel[7];
};
struct Queue {
    std::uint32_t kernel[14];
};
struct Timer {
    std::uint32_t kernel[11];
};
struct BytePool {
    std::uint32_t kernel[13];
};
struct BlockPool {
    std::uint32_t kernel[12];
};

static_assert(sizeof(Thread) == 280 && offsetof(Thread, slots) == 192);
static_assert(sizeof(EventFlags) == 36 && sizeof(Mutex) == 52 && sizeof(Semaphore) == 28);
static_assert(sizeof(Queue) == 56 && sizeof(Timer) == 44);

// ---- Start and end

struct Hooks {
    void (*before_scheduling)() = nullptr;  // creates the first threads
    void (*at_switch)() = nullptr;          // constant time; `current()` is the incoming thread
};

// Schedules until `stop`, and returns its status. Threads that are left are abandoned where they
// stand, timers stopped.
int run(const Hooks& hooks);
void stop(int status);

// For the idle thread, before it prepares to sleep: gives others that are as little urgent their
// turn, or lets a device go on that has waited until no thread is ready. False: there was nobody.
bool serve_at_idle();
// For the idle thread: returns when an interrupt has been taken or a thread became ready. Without
// an idle thread the kernel waits by itself.
void wait_for_interrupt();
// The same without the processor's supply: kind 1, or 2 for the deeper one; `options` are the
// board's. This platform has no supply to take away: it only waits, and the log says so once.
Status power_collapse(std::uint32_t kind, std::uint32_t options);
// The time that the processor has spent waiting for interrupts, in counts of 19.2 MHz.
std::uint64_t sleep_time();

// ---- Threads

using Entry = void (*)(std::uint32_t input);

struct ThreadSetup {
    const char* name = "";
    Entry entry = nullptr;
    std::uint32_t input = 0;
    void* stack = nullptr;  // reported and kept; the host stack behind it is larger
    std::uint32_t stack_size = 0;
    std::uint32_t priority = 0;   // 0 is the most urgent
    std::uint32_t threshold = 0;  // only threads more urgent than this preempt it; <= priority
    Ticks time_slice = 0;
    bool auto_start = true;
};

enum class ThreadState : std::uint32_t {
    kReady = 0,
    kReturned = 1,
    kTerminated = 2,
    kSuspended = 3,
    kSleeping = 4,
    kWaiting = 5,  // for an object
};

struct ThreadInfo {
    const char* name;
    ThreadState state;
    std::uint32_t run_count;
    std::uint32_t priority;  // as set, without inheritance
    std::uint32_t threshold;
    Ticks time_slice;
    void* stack;
    std::uint32_t stack_size;
    Ticks remaining;  // of a sleep or timed wait, else 0
    bool exact;       // that wait was asked for as exact
};

Status thread_create(Thread* thread, const ThreadSetup& setup, std::size_t block_size);
Status thread_resume(Thread* thread);
Status thread_suspend(Thread* thread);  // a waiting thread is suspended when its wait ends
Status thread_terminate(Thread* thread);
Status thread_delete(Thread* thread);  // only a thread that has returned or was terminated
Status thread_reset(Thread* thread);   // the same, made ready to be resumed from its entry
void thread_relinquish();
Status thread_sleep(Ticks ticks);  // kWaitAborted when woken early
Status thread_wait_abort(Thread* thread);
Status thread_priority_change(Thread* thread, std::uint32_t priority, std::uint32_t* old);
Status thread_threshold_change(Thread* thread, std::uint32_t threshold, std::uint32_t* old);
Status thread_slice_change(Thread* thread, Ticks slice, Ticks* old);
Status thread_info(const Thread* thread, ThreadInfo* info);

// `notify` runs once, when the thread returns or is terminated, in a context from which threads
// may be resumed and nothing may wait.
Status thread_exit_notify(Thread* thread, void (*notify)(Thread* thread));

// The calling thread; null in interrupts and before the start.
Thread* current();

// All created threads in order of creation, deleted ones left out. Null ends the walk.
std::uint32_t thread_count();
Thread* thread_next(const Thread* after);  // null: the first

// ---- Event flags: 32 bits

enum class SetOption : std::uint32_t { kOr = 0, kAnd = 2 };
enum class GetOption : std::uint32_t { kAny = 0, kAnyClear = 1, kAll = 2, kAllClear = 3 };

struct ObjectInfo {
    const char* name;
    std::uint32_t value;  // present flags, count, nested gets, queued messages or free bytes
    Thread* owner;        // of a mutex
    std::uint32_t waiters;
    Thread* first_waiter;
    std::uint32_t total;  // messages or blocks that fit; pieces of a byte pool, free and in use
};

Status flags_create(EventFlags* flags, const char* name, std::size_t block_size);
Status flags_delete(EventFlags* flags);
Status flags_set(EventFlags* flags, std::uint32_t bits, SetOption option);
// `actual` gets the flags as they were when the wait was satisfied, before any clearing.
Status flags_get(EventFlags* flags, std::uint32_t wanted, GetOption option, std::uint32_t* actual,
                 Ticks wait);
Status flags_info(const EventFlags* flags, ObjectInfo* info);

// ---- Mutexes: recursive. In an interrupt every mutex counts as busy, also a free one.

Status mutex_create(Mutex* mutex, const char* name, bool inherit, std::size_t block_size);
Status mutex_delete(Mutex* mutex);
Status mutex_get(Mutex* mutex, Ticks wait);
Status mutex_put(Mutex* mutex);
Status mutex_prioritise(Mutex* mutex);  // the most urgent waiter comes first
Status mutex_info(const Mutex* mutex, ObjectInfo* info);

// ---- Counting semaphores

Status semaphore_create(Semaphore* semaphore, const char* name, std::uint32_t count,
                        std::size_t block_size);
Status semaphore_delete(Semaphore* semaphore);
Status semaphore_get(Semaphore* semaphore, Ticks wait);
Status semaphore_put(Semaphore* semaphore);
Status semaphore_put_below(Semaphore* semaphore, std::uint32_t ceiling);
Status semaphore_prioritise(Semaphore* semaphore);
Status semaphore_info(const Semaphore* semaphore, ObjectInfo* info);

// ---- Queues of messages of 1 to 64 words, kept in the caller's area

Status queue_create(Queue* queue, const char* name, std::uint32_t message_words, void* area,
                    std::uint32_t area_bytes, std::size_t block_size);
Status queue_delete(Queue* queue);
Status queue_send(Queue* queue, const void* message, Ticks wait);
Status queue_send_front(Queue* queue, const void* message, Ticks wait);
Status queue_receive(Queue* queue, void* message, Ticks wait);
Status queue_flush(Queue* queue);  // releases waiting senders, whose messages are dropped too
Status queue_prioritise(Queue* queue);
Status queue_info(const Queue* queue, ObjectInfo* info);

// ---- Timers: `expired` runs in the kernel's timer context, where nothing may wait

Status timer_create(Timer* timer, const char* name, void (*expired)(std::uint32_t input),
                    std::uint32_t input, Ticks initial, Ticks reload, bool active,
                    std::size_t block_size);
Status timer_delete(Timer* timer);
Status timer_activate(Timer* timer);
Status timer_deactivate(Timer* timer);
Status timer_change(Timer* timer, Ticks initial, Ticks reload);  // only a stopped timer
struct TimerInfo {
    const char* name;
    bool active;
    Ticks remaining;
    Ticks reload;
};
Status timer_info(const Timer* timer, TimerInfo* info);

// ---- Memory pools over the caller's area

Status byte_pool_create(BytePool* pool, const char* name, void* area, std::uint32_t bytes,
                        std::size_t block_size);
Status byte_pool_delete(BytePool* pool);
Status byte_allocate(BytePool* pool, void** block, std::uint32_t bytes, Ticks wait);
Status byte_release(void* block);
std::uint32_t byte_block_size(const void* block);  // at least what was asked for; 0: no block
Status byte_pool_prioritise(BytePool* pool);
Status byte_pool_info(const BytePool* pool, ObjectInfo* info);

Status block_pool_create(BlockPool* pool, const char* name, std::uint32_t bytes, void* area,
                         std::uint32_t area_bytes, std::size_t block_size);
Status block_pool_delete(BlockPool* pool);
Status block_allocate(BlockPool* pool, void** block, Ticks wait);
Status block_release(void* block);
Status block_pool_prioritise(BlockPool* pool);
Status block_pool_info(const BlockPool* pool, ObjectInfo* info);

// ---- Time

Ticks tick_get();
void tick_set(Ticks tick);

// ---- Interrupts

// While masked no handler and no other thread runs, unless the caller blocks.
enum class Posture : std::uint32_t { kOpen = 0, kMasked = 1 };
Posture interrupts(Posture posture);  // returns the previous one
Posture interrupts_posture();

// 0xF0F0F0F0 before the kernel runs, 0xF0F0F0F1 while the first threads are created, 0 in
// threads, else the nesting depth of interrupts (timer expiries included).
std::uint32_t system_state();

class InterruptLock {
  public:
    InterruptLock() : before_(interrupts(Posture::kMasked)) {}
    ~InterruptLock() { interrupts(before_); }
    InterruptLock(const InterruptLock&) = delete;
    InterruptLock& operator=(const InterruptLock&) = delete;

  private:
    Posture before_;
};

// ---- Faults

// The registers of a thread that the host stopped at an invalid access, guard page included.
struct Fault {
    const char* what;
    std::uint32_t address;
    std::uint32_t pc, sp;
    std::uint32_t registers[8];
};

// `handler` runs in the faulting thread and does not return.
void fault_handler(void (*handler)(const Fault& fault));

}  // namespace kernel
