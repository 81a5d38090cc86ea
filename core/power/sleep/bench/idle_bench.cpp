// One turn of the idle thread while an interrupt is due already: what the sleep code itself costs,
// beside a plain wait. On the host's clock, as in the image.
#include <benchmark/benchmark.h>

#include "core/kernel/rcinit/rcecb.h"
#include "core/power/rpm/testing.h"
#include "core/power/sleep/idle.h"
#include "core/power/sleep/sleep.h"
#include "core/services/timer/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"

namespace {

constexpr unsigned kLine = 300;

void plain_wait(benchmark::State& state) {
    for (auto _ : state) {
        kernel::InterruptLock masked;
        hw::interrupt_raise(kLine);
        kernel::wait_for_interrupt();
    }
}
BENCHMARK(plain_wait);

void idle_turn(benchmark::State& state) {
    for (auto _ : state) {
        kernel::InterruptLock masked;
        hw::interrupt_raise(kLine);
        sleeping::idle();
    }
}
BENCHMARK(idle_turn);

void idle_turn_without_a_mode(benchmark::State& state) {
    npa_client* quick =
        npa_create_sync_client("/core/cpu/latency", "bench", NPA_CLIENT_REQUIRED, 0, nullptr);
    npa_issue_scalar_request(quick, 1);
    idle_turn(state);
    npa_destroy_client(quick);
}
BENCHMARK(idle_turn_without_a_mode);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    hw::clock_mode(hw::ClockMode::kHost);
    testing_rpm::run(
        [] {
            testing_timer::start_service();
            hw::interrupt_register(
                kLine, [](void*) {}, nullptr, hw::Trigger::kRisingEdge);
            sleep_init();
            rcecb_run("initgroups");
            benchmark::RunSpecifiedBenchmarks();
        },
        {{nullptr, &register_mapping_driver}});
}
