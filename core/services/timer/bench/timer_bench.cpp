// 64 timers armed and expired, against a plain sorted list.
#include <benchmark/benchmark.h>

#include <vector>

#include "core/services/timer/lists.h"
#include "core/services/timer/testing.h"

namespace {

// As many as the service can have armed at once.
constexpr std::uint32_t kTimers = 64;

// A fixed seed gives the same sequence in each run of the program. The low 8 bits are dropped
// because they repeat soonest in such a generator; the result lies between 1 and 10'000.
std::uint64_t random_ms() {
    static std::uint32_t state = 1;
    state = state * 1664525 + 1013904223;
    return 1 + (state >> 8) % 10'000;
}

void plain_list(benchmark::State& state) {
    static timer_group_type list;
    static timer_entry entries[kTimers];
    for (auto _ : state) {
        for (timer_entry& entry : entries) {
            // 19'200 counts make a millisecond, so both benchmarks draw from the same range of
            // durations.
            entry.expiry = 19'200 * random_ms();
            list_insert(list, entry);
        }
        while (list.head != nullptr) list_remove(*list.head);
    }
    state.SetItemsProcessed(state.iterations() * kTimers);
}
BENCHMARK(plain_list);

// The whole service: locks, counter, compare register, interrupt, task switches.
void service(benchmark::State& state) {
    kron_signal_t signal{};
    kron_signal_init(&signal);
    std::vector<timer_type> timers(kTimers);
    for (timer_type& timer : timers) {
        timer_def_osal(&timer, nullptr, kTimerNotifySignal, &signal, 1);
    }
    for (auto _ : state) {
        for (timer_type& timer : timers) timer_set(&timer, random_ms(), 0, 2);
        // 10 ms beyond the longest duration, so that a round starts with its timers expired
        // instead of arming running ones again.
        testing_kernel::sleep_ms(10'010);
    }
    state.SetItemsProcessed(state.iterations() * kTimers);
}
BENCHMARK(service);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    // The service needs threads and a running kernel, hence the benchmarks run inside it, after
    // the start.
    testing_kernel::run([] {
        testing_timer::start();
        benchmark::RunSpecifiedBenchmarks();
    });
}
