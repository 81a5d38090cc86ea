// What a hand-over between two threads costs. An item is one of them.
#include <benchmark/benchmark.h>

#include "platform/kernel/kernel.h"

namespace {

using namespace kernel;

Thread main_thread, partner;
char stack[1024];
EventFlags ping, pong;

void start(Thread& thread, std::uint32_t priority, Entry entry) {
    ThreadSetup setup;
    setup.entry = entry;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = priority;
    thread_create(&thread, setup, sizeof thread);
}

void finish(benchmark::State& state) {
    // Each pass has two hand-overs, one to the partner and one back.
    state.SetItemsProcessed(2 * state.iterations());
    // The partner's loop never ends, so it is terminated before it can be deleted.
    thread_terminate(&partner);
    thread_delete(&partner);
}

void relinquish(benchmark::State& state) {
    // Has the main thread's priority, 100, so that each `thread_relinquish` lets the other one
    // run.
    start(partner, 100, [](std::uint32_t) {
        for (;;) thread_relinquish();
    });
    for (auto _ : state) thread_relinquish();
    finish(state);
}
BENCHMARK(relinquish);

void answer(std::uint32_t) {
    std::uint32_t bits;
    for (;;) {
        // Clears the flag as it takes it, so one ping gives one pong.
        flags_get(&ping, 1, GetOption::kAnyClear, &bits, kForever);
        flags_set(&pong, 1, SetOption::kOr);
    }
}

void event_flags(benchmark::State& state, Ticks wait, std::uint32_t priority) {
    flags_create(&ping, "ping", sizeof ping);
    flags_create(&pong, "pong", sizeof pong);
    start(partner, priority, answer);
    std::uint32_t bits;
    for (auto _ : state) {
        // A partner at 90 runs at once and has set `pong` before this thread asks for it; one at
        // 100 runs only when this thread waits below.
        flags_set(&ping, 1, SetOption::kOr);
        flags_get(&pong, 1, GetOption::kAnyClear, &bits, wait);
    }
    finish(state);
    // The flags go after the partner, which may still be waiting for `ping` until `finish` ends
    // it.
    flags_delete(&ping);
    flags_delete(&pong);
}
BENCHMARK_CAPTURE(event_flags, same_priority, kForever, 100);
BENCHMARK_CAPTURE(event_flags, more_urgent_partner, kForever, 90);
// Waits at most 100 ticks instead of for ever, which adds the cost of a time limit to each wait.
BENCHMARK_CAPTURE(event_flags, with_time_out, 100, 100);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    return run({.before_scheduling = [] {
        // The benchmarks make kernel calls that wait, so they need a thread of their own to run
        // in.
        start(main_thread, 100, [](std::uint32_t) {
            benchmark::RunSpecifiedBenchmarks();
            stop(0);
        });
    }});
}
