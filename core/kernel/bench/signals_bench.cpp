#include <benchmark/benchmark.h>

#include "core/kernel/signals.h"
#include "core/kernel/testing.h"

namespace {

// Two threads wake each other in turn; an item is one hand-over.
void signal_hand_over(benchmark::State& state) {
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
BENCHMARK(signal_hand_over);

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
