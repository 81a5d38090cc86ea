/*
 * Makes a random program from a seed and writes programs and results out as text. Maker draws
 * everything from one generator in a fixed order, so a seed gives the same program again, and one
 * more or one fewer draw changes all that follows it. The table of weights serves both halves:
 * choose() draws from it what a step does, and text() takes the names from it.
 */
#include "platform/kernel/random_program.h"

#include <cstdio>
#include <iterator>

namespace program {
namespace {

using kernel::GetOption;
using kernel::kExact;
using kernel::kForever;
using kernel::Ticks;

// How often each is done: by threads, and by interrupts and timers.
struct Weight {
    // The weights are shares of their column's sum, not percentages. A zero means that the step is
    // never drawn there.
    Do what;
    const char* name;
    int in_thread, in_interrupt;
};
// Must be in the order of Do, because text() uses the value of a step as the index.
constexpr Weight kWeights[] = {
    {Do::kBusy, "busy", 12, 1},
    {Do::kSleep, "sleep", 5, 1},
    {Do::kRelinquish, "relinquish", 3, 1},
    {Do::kMask, "mask", 2, 1},
    {Do::kUnmask, "unmask", 4, 1},
    {Do::kMutexGet, "mutex get", 12, 1},
    {Do::kMutexPut, "mutex put", 12, 1},
    {Do::kSemaphoreGet, "semaphore get", 5, 1},
    {Do::kSemaphorePut, "semaphore put", 4, 4},
    {Do::kSemaphorePutBelow, "semaphore put below", 1, 1},
    {Do::kFlagsSet, "flags set", 5, 4},
    {Do::kFlagsClear, "flags clear", 1, 1},
    {Do::kFlagsGet, "flags get", 5, 1},
    {Do::kSend, "send", 4, 2},
    {Do::kSendFront, "send front", 2, 1},
    {Do::kReceive, "receive", 5, 1},
    {Do::kFlush, "flush", 1, 1},
    {Do::kPrioritise, "prioritise", 1, 1},
    {Do::kDelete, "delete", 1, 1},
    {Do::kSuspend, "suspend", 2, 2},
    {Do::kResume, "resume", 4, 6},
    {Do::kAbort, "abort", 2, 2},
    {Do::kTerminate, "terminate", 1, 1},
    {Do::kReset, "reset", 0, 2},
    {Do::kPriority, "priority", 2, 2},
    {Do::kThreshold, "threshold", 2, 1},
    {Do::kSlice, "slice", 1, 1},
};
// Catches a missing or surplus row, but not two that are swapped.
static_assert(std::size(kWeights) == static_cast<std::size_t>(Do::kCount));

class Maker {
  public:
    explicit Maker(std::uint32_t seed) : random_(seed) {}

    Program make() {
        Program program;
        // From 2 to 8 threads. Set before any step is drawn, since steps choose their target among
        // threads_.
        threads_ = 2 + below(7);
        for (bool& inherit : program.inherit) inherit = below(4) != 0;
        for (unsigned i = 0; i < threads_; ++i) program.threads.push_back(thread());
        const unsigned interrupts = below(30);
        for (unsigned i = 0; i < interrupts; ++i) program.interrupts.push_back(interrupt());
        const unsigned timers = below(4);
        for (unsigned i = 0; i < timers; ++i) {
            // Half of the timers have no reload; the others get 20 to 219 ticks.
            const Ticks reload = below(2) != 0 ? 0 : 20 + below(200);
            program.timers.push_back({below(50), reload, step(false)});
        }
        return program;
    }

  private:
    // From 0 to limit - 1; the limit must not be 0.
    std::uint32_t below(std::uint32_t limit) { return random_() % limit; }

    template <class T, std::size_t N>
    T one_of(const T (&values)[N]) {
        return values[below(N)];
    }

    // Repeated values come up more often: 12 in three draws of ten, 8 in two. This makes threads
    // of equal priority common.
    std::uint32_t priority() { return one_of({3u, 8u, 8u, 12u, 12u, 12u, 20u, 31u, 32u, 255u}); }

    Ticks wait() { return one_of<Ticks>({0, 1, 2, 3, 5, 9, kExact, kExact | 4, kForever}); }

    Do choose(bool in_thread) {
        int sum = 0;
        for (const Weight& weight : kWeights)
            sum += in_thread ? weight.in_thread : weight.in_interrupt;
        // The draw is used up row by row until it falls below zero. For threads, 13 less 12 for
        // busy leaves 1, and 1 less 5 for sleep is negative, so it is a sleep. As the draw is less
        // than the sum, some row always ends the loop.
        int left = below(sum);
        for (const Weight& weight : kWeights) {
            left -= in_thread ? weight.in_thread : weight.in_interrupt;
            if (left < 0) return weight.what;
        }
        return Do::kBusy;
    }

    Step step(bool in_thread) {
        // Each field gets a value first, whether the step uses it or not. An object of 0 or 1
        // suits semaphores, flags and queues, of which there are two each; the cases below replace
        // what needs another range.
        Step step{choose(in_thread), below(2), below(16), static_cast<GetOption>(below(4)), wait()};
        switch (step.what) {
            case Do::kBusy:
                step.value = one_of({0u, 700u, 96'000u, 192'000u, 400'000u, 1'000'000u});
                // Keeps interrupts and timers short: at most 10,000 counts instead of 1,000,000.
                if (!in_thread) step.value /= 100;
                break;
            case Do::kMutexGet:
            case Do::kMutexPut:
                step.object = below(kMutexes);
                break;
            case Do::kSemaphorePutBelow:
                step.value = below(3);
                break;
            case Do::kPrioritise:
            case Do::kDelete:
                // Flags, the last kind, can be deleted but are not among those prioritised.
                step.value = below(step.what == Do::kDelete ? 4 : 3);
                break;
            case Do::kSuspend:
            case Do::kResume:
            case Do::kAbort:
            case Do::kTerminate:
            case Do::kReset:
            case Do::kSlice:
                step.object = below(threads_);
                step.value = below(4);
                break;
            case Do::kPriority:
            case Do::kThreshold:
                step.object = below(threads_);
                step.value = priority();
                break;
            default:
                break;
        }
        return step;
    }

    // Mutexes are taken in rising order, so that no two threads wait for each other for ever.
    ThreadPlan thread() {
        // One thread in three gets a time slice, of 1 to 3 ticks.
        ThreadPlan plan{priority(), 0, below(3) == 0 ? 1 + below(3) : 0, {}};
        // The threshold is never a higher number than the priority. One thread in four draws it
        // from 0 up to its priority; the others have both equal.
        plan.threshold = below(4) == 0 ? below(plan.priority + 1) : plan.priority;
        unsigned gets[kMutexes] = {};
        const unsigned count = 3 + below(40);
        while (plan.steps.size() < count) {
            const Step next = step(true);
            if (next.what == Do::kMutexGet) {
                // With mutex 1 held, 1 and 2 may be taken but not 0. A get out of order is thrown
                // away and another step drawn, so the plan still reaches its length.
                bool in_order = true;
                for (unsigned i = next.object + 1; i < kMutexes; ++i) in_order &= gets[i] == 0;
                if (!in_order) continue;
                ++gets[next.object];
            }
            // A put without a get stays in the plan as a step that should fail; the check only
            // keeps the count from going below zero.
            if (next.what == Do::kMutexPut && gets[next.object] != 0) --gets[next.object];
            plan.steps.push_back(next);
        }
        return plan;
    }

    // Some come exactly with a tick, if the start does.
    InterruptPlan interrupt() {
        // Within the first 300 ticks, long before kEnd at 1500.
        const std::uint64_t tick = std::uint64_t{below(300)} * kernel::kCountsPerTick;
        return {tick + (below(3) == 0 ? 0 : below(kernel::kCountsPerTick)), step(false)};
    }

    std::mt19937 random_;
    unsigned threads_ = 0;
};

std::string text(const Step& step) {
    char line[120];
    // Prints all fields, also those that this kind of step ignores. The wait is in hexadecimal so
    // that kExact can be told from the ticks combined with it.
    std::snprintf(line, sizeof line, "%s %u, value %u, option %u, wait 0x%X",
                  kWeights[static_cast<unsigned>(step.what)].name, step.object, step.value,
                  static_cast<unsigned>(step.option), step.wait);
    return line;
}

}  // namespace

Program make(std::uint32_t seed) { return Maker(seed).make(); }

std::string text(const Program& program) {
    std::string all;
    char line[120];
    for (unsigned i = 0; i < program.threads.size(); ++i) {
        const ThreadPlan& plan = program.threads[i];
        std::snprintf(line, sizeof line, "thread %u: priority %u, threshold %u, slice %u\n", i,
                      plan.priority, plan.threshold, plan.slice);
        all += line;
        for (unsigned n = 0; n < plan.steps.size(); ++n) {
            all += "  " + std::to_string(n) + ": " + text(plan.steps[n]) + "\n";
        }
    }
    for (unsigned i = 0; i < program.interrupts.size(); ++i) {
        const InterruptPlan& plan = program.interrupts[i];
        // The numbers are those of Seen::who, so a line of the record can be found in this
        // listing. With at most 29 interrupts they stay below the timers' 200.
        all += "interrupt " + std::to_string(100 + i) + " after " + std::to_string(plan.due) +
               " counts: " + text(plan.step) + "\n";
    }
    for (unsigned i = 0; i < program.timers.size(); ++i) {
        const TimerPlan& plan = program.timers[i];
        all += "timer " + std::to_string(200 + i) + " after " + std::to_string(plan.initial) +
               " ticks, then every " + std::to_string(plan.reload) + ": " + text(plan.step) + "\n";
    }
    for (unsigned i = 0; i < kMutexes; ++i) {
        all += "mutex " + std::to_string(i) + (program.inherit[i] ? " inherits\n" : "\n");
    }
    return all;
}

std::string text(const Seen& seen) {
    char line[120];
    // The cast is needed because %llu expects unsigned long long, which std::uint64_t is not on
    // every platform.
    std::snprintf(line, sizeof line, "%d step %u: status %u, value %u, at %llu", seen.who,
                  seen.step, seen.status, seen.value, static_cast<unsigned long long>(seen.time));
    return line;
}

}  // namespace program
