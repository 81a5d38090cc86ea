#include <benchmark/benchmark.h>
#include <ucontext.h>

#include "core/kernel/signals.h"
#include "core/kernel/testing.h"
#include "platform/hw/clock.h"

namespace {

// Two threads wake each other in turn; an item is one hand-over. The image runs on the host's
// clock, and reads it at every switch.
void signal_hand_over(benchmark::State& state, hw::ClockMode clock) {
    hw::clock_mode(clock);
    kron_signal_t ping, pong;
    kron_signal_init(&ping);
    kron_signal_init(&pong);
    const kron_thread_t partner = testing_kernel::spawn("partner", 100, [&] {
        for (;;) {
            kron_signal_wait(&ping, 1, kSignalClear);
            kron_signal_set(&pong, 1);
        }
    });
    for (auto _ : state) {
        kron_signal_set(&ping, 1);
        kron_signal_wait(&pong, 1, kSignalClear);
    }
    state.SetItemsProcessed(2 * state.iterations());
    kron_thread_delete(partner);
}
BENCHMARK_CAPTURE(signal_hand_over, virtual_clock, hw::ClockMode::kVirtual);
BENCHMARK_CAPTURE(signal_hand_over, as_in_the_image, hw::ClockMode::kHost);

// The same with the C library's contexts.
void swapcontext_hand_over(benchmark::State& state) {
    static ucontext_t own, partner;
    static char stack[65536];
    ::getcontext(&partner);
    partner.uc_stack = {stack, 0, sizeof stack};
    ::makecontext(
        &partner,
        [] {
            for (;;) ::swapcontext(&partner, &own);
        },
        0);
    for (auto _ : state) ::swapcontext(&own, &partner);
    state.SetItemsProcessed(2 * state.iterations());
}
BENCHMARK(swapcontext_hand_over);

// What a wait costs when the bits are there already.
void signal_without_switch(benchmark::State& state) {
    kron_signal_t signal;
    kron_signal_init(&signal);
    for (auto _ : state) {
        kron_signal_set(&signal, 1);
        kron_signal_wait(&signal, 1, kSignalClear);
    }
}
BENCHMARK(signal_without_switch);

}  // namespace
