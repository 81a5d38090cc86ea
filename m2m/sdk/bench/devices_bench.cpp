// Driving a pin beside the plainest request, and an edge's way into a module. The way of a family's
// event is `event` in m2m/m2mb/os/family.
#include <benchmark/benchmark.h>

#include "core/kernel/module/testing_guest.h"
#include "dataservices/iot_app/iot_app.h"
#include "m2m/sdk/testing/devices.h"

namespace {

constexpr std::uint32_t kHandedOver = 1, kHeard = 2;
kron_signal_t signal;
dxi::Words loops;

std::int32_t serve(const dxi::Request& request) {
    if (request.id == guest::kHandOver) loops = request.words;
    return kron_signal_set(&signal, request.id == guest::kHandOver ? kHandedOver : kHeard);
}

struct Loaded {
    explicit Loaded(const char* image) {
        [[maybe_unused]] static const bool started = [] {
            kron_signal_init(&signal);
            testing_devices::start(
                {{dxi::kVersionIds, dxi_Version_Handler}, {dxi::kPwmIds, dxi::handler<serve>}});
            return true;
        }();
        if (!testing_devices::load(instance, image)) std::abort();
    }
    ~Loaded() { modules::unload(instance); }

    modules::Instance instance{};
};

struct PinLoops : Loaded {
    PinLoops() : Loaded(PIN_LOOPS_IMAGE) {
        modules::start(instance);
        kron_signal_wait(&signal, kHandedOver, kSignalClear);
    }
};

// An item is one request.
void request(benchmark::State& state, int loop) {
    constexpr std::uint32_t kRequests = 1000;
    const PinLoops module;
    std::uint32_t failed = 1;
    for (auto _ : state) modules::call(module.instance.id, loops[loop], {kRequests}, &failed);
    state.SetItemsProcessed(state.iterations() * kRequests);
    if (failed != 0) state.SkipWithError("refused");
}
BENCHMARK_CAPTURE(request, drive_pin, 0);
BENCHMARK_CAPTURE(request, version, 1);

// Into the routine, and back.
void pin_edge(benchmark::State& state) {
    const PinLoops module;
    for (auto _ : state) {
        hw::pin_hold(6, hw::pin_is_high(6) ? hw::PinHold::kLow : hw::PinHold::kHigh);
        kron_signal_wait(&signal, kHeard, kSignalClear);
    }
}
BENCHMARK(pin_edge);

void start_and_stop_holding_all(benchmark::State& state) {
    Loaded holder(HOLDER_IMAGE);
    const auto before = testing_devices::stock();
    bool holds = true;
    for (auto _ : state) holds &= testing_devices::start_and_stop_holder(holder.instance);
    if (!holds || testing_devices::stock() != before) state.SkipWithError("something is left");
}
BENCHMARK(start_and_stop_holding_all)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
