// Who runs: the records of threads, the ready ones by level, and the switch.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "platform/hw/processor.h"
#include "platform/kernel/context.h"
#include "platform/kernel/deadlines.h"
#include "platform/kernel/records.h"

namespace kernel {

struct MutexRecord;

struct ThreadRecord final : Record {
    static constexpr Kind kKind = Kind::kThread;

    ~ThreadRecord() override;
    bool in_use() const override;
    Thread* control() const { return static_cast<Thread*>(block); }
    // The level at which it is ready. One that was preempted stays ahead of those whom its
    // threshold keeps away.
    std::uint32_t level() const { return holds && threshold < urgency ? threshold : urgency; }
    // While it runs, a ready thread below this level goes before it: also one of its own priority
    // when its slice is over.
    std::uint32_t limit() const { return level() + (slice_over && level() == urgency ? 1 : 0); }

    ThreadSetup setup;
    void (*notify)(Thread* thread) = nullptr;
    ThreadRecord* created_before = nullptr;
    ThreadRecord* created_after = nullptr;

    ThreadState state = ThreadState::kSuspended;
    bool suspend_later = false;  // when its wait ends
    std::uint32_t priority = 0;  // as set
    std::uint32_t threshold = 0;
    std::uint32_t urgency = 0;  // the priority, or what it inherits
    bool holds = false;  // has run since it became ready: its threshold counts until it waits
    std::uint32_t run_count = 0;
    // Pauses that gave less urgent threads their turn. A full one gave it also to those that are
    // less urgent than whoever worked for this one meanwhile.
    std::uint32_t rest_count = 0;
    std::uint32_t full_rest_count = 0;
    std::uint32_t served_at = 0;  // the least urgency of those that worked for it
    bool is_limited = false;  // a module's: only its rests count, and its work for others does not
    Ticks slice = 0;
    Ticks slice_left = 0;  // 0: all of it
    bool slice_over = false;
    MutexRecord* owned = nullptr;
    Deadline modest;  // until then it is the least urgent, whatever it has and inherits

    // Its place in the list of its level or of the object it waits for.
    ThreadRecord* next = nullptr;
    ThreadRecord* previous = nullptr;
    std::uint32_t queued_level = 0;

    // A wait.
    Record* object = nullptr;
    void* request = nullptr;  // of the object's kind, on the waiting thread's stack
    Status late = kSuccess;   // its result when the time is over
    Status result = kSuccess;
    Deadline deadline;
    bool exact = false;

    Context context;
    HostStack stack;
    bool masked = false;
};

class ReadyThreads {
  public:
    static constexpr std::uint32_t kNone = kLowestPriority + 1;

    std::uint32_t top() const {
        if (summary_ == 0) return kNone;
        const int word = std::countr_zero(summary_);
        return word * 32 + std::countr_zero(words_[word]);
    }
    void add(ThreadRecord& thread);  // a preempted thread goes before those of its level
    void remove(ThreadRecord& thread);
    ThreadRecord* take_first();  // null when there is none

  private:
    std::array<ThreadList, kNone> levels_;
    std::array<std::uint32_t, kNone / 32> words_{};
    std::uint32_t summary_ = 0;
};

struct Scheduler {
    // A ready thread below this level goes before the running one.
    static constexpr std::uint32_t kNobody = 0;                         // the kernel is idle
    static constexpr std::uint32_t kAnybody = ReadyThreads::kNone + 1;  // also the idle kernel

    void count_turn(std::uint32_t urgency) { turns[urgency] = ++turn; }
    // The number of the last turn of anybody who was less urgent.
    std::uint64_t last_turn_below(std::uint32_t urgency) const {
        return *std::max_element(turns.begin() + urgency + 1, turns.end());
    }

    ThreadRecord* running = nullptr;
    std::uint32_t limit = kNobody;
    ReadyThreads ready;
    std::uint64_t turn = 0;
    std::array<std::uint64_t, ReadyThreads::kNone + 1> turns{};  // the last of each urgency
};
extern Scheduler scheduler;

void make_ready(ThreadRecord& thread);
void slice_changed(ThreadRecord& thread);
void unready(ThreadRecord& thread);  // a ready or running thread that may not go on
void requeue(ThreadRecord& thread);  // after a change of its level

// The running thread waits, is suspended or has ended: another one runs. Returns when this one is
// scheduled again.
void leave();
void rest();  // likewise, and counts a module's rests: not for one that has ended
// The running thread has ended: `leave` gives its stack back.
void end_running();
void yield();
// As `thread_relinquish`, to all: neither its priority nor what it inherits counts for some ticks,
// or briefly for two. So it cannot keep the others from running, nor they it.
void yield_to_all(bool briefly = false);
void switch_if_due();

// Takes interrupts and lets a more urgent thread run, while the mask is open.
inline void settle() {
    if (hw::processor.attention || scheduler.ready.top() < scheduler.limit) switch_if_due();
}

// Around every kernel call.
struct KernelCall {
    KernelCall() {
        if (hw::processor.attention) switch_if_due();
    }
    ~KernelCall() { settle(); }
    KernelCall(const KernelCall&) = delete;
    KernelCall& operator=(const KernelCall&) = delete;
};

}  // namespace kernel
