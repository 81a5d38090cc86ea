// For the test of the scheduler: what threads, interrupts and timers do in one run, made from a
// seed, and what they see of it.
#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "platform/kernel/kernel.h"

namespace program {

enum class Do : std::uint32_t {
    kBusy,  // value: counts
    kSleep,
    kRelinquish,
    kMask,
    kUnmask,
    kMutexGet,
    kMutexPut,
    kSemaphoreGet,
    kSemaphorePut,
    kSemaphorePutBelow,  // value: the ceiling
    kFlagsSet,
    kFlagsClear,
    kFlagsGet,
    kSend,
    kSendFront,
    kReceive,
    kFlush,
    kPrioritise,  // value: the kind of object
    kDelete,      // likewise
    kSuspend,
    kResume,
    kAbort,
    kTerminate,
    kReset,
    kPriority,
    kThreshold,
    kSlice,
    kCount,
};

enum ObjectKind : std::uint32_t { kMutexKind, kSemaphoreKind, kQueueKind, kFlagsKind };

struct Step {
    Do what;
    unsigned object;  // or the thread it is done to
    std::uint32_t value;
    kernel::GetOption option;
    kernel::Ticks wait;
};

struct ThreadPlan {
    std::uint32_t priority, threshold;
    kernel::Ticks slice;
    std::vector<Step> steps;
};
struct InterruptPlan {
    std::uint64_t due;  // counts after the start
    Step step;
};
struct TimerPlan {
    kernel::Ticks initial, reload;
    Step step;
};

constexpr unsigned kMutexes = 3, kSemaphores = 2, kFlags = 2, kQueues = 2;
constexpr std::uint32_t kQueueRoom = 2;
constexpr std::uint64_t kEnd = 1500 * std::uint64_t{kernel::kCountsPerTick};

struct Program {
    std::vector<ThreadPlan> threads;
    std::vector<InterruptPlan> interrupts;
    std::vector<TimerPlan> timers;
    bool inherit[kMutexes];
};

// One line of the record: who did which of its steps, with what result, at what time.
struct Seen {
    int who;  // a thread; interrupts from 100, timers from 200, final states from 300
    std::uint32_t step;
    std::uint32_t status, value;
    std::uint64_t time;

    bool operator==(const Seen&) const = default;
};

Program make(std::uint32_t seed);
std::string text(const Program& program);
std::string text(const Seen& seen);

// The same program in the simple model, started at that count.
std::vector<Seen> simulate(const Program& program, std::uint64_t start);

}  // namespace program
