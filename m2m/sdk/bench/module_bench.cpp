#include <benchmark/benchmark.h>

#include <fstream>
#include <iterator>
#include <vector>

#include "core/kernel/testing.h"
#include "m2m/sdk/testing/probe.h"
#include "platform/flash/files.h"
#include "platform/modules/modules.h"

namespace {

modules::Instance instance;
std::uint32_t offered;  // the module's function
probe::Order order;
bool ready;

std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t, std::uint32_t) {
    if (index == probe::kReport - 0x10000) {
        offered = p0;
        order = probe::Order::kReturn;
        ready = true;
    }
    return static_cast<std::int32_t>(order);
}

bool load() {
    std::ifstream in(PROBE_IMAGE, std::ios::binary);
    const std::vector<char> image{std::istreambuf_iterator<char>(in), {}};
    modules::set_request_hook(serve);
    return flash::replace(flash::Path("/probe.bin"), image.data(), image.size(),
                          {.missing = true}) == fs_error::kNone &&
           modules::load(instance, "probe", "/probe.bin") == kernel::kSuccess;
}

void start(probe::Order wanted) {
    order = wanted;
    ready = false;
    modules::start(instance);
    while (!ready) testing_kernel::sleep_ms(10);
}

// An item is one call; the way into the module and back is shared by a thousand.
void kernel_call(benchmark::State& state) {
    if (!load()) return state.SkipWithError("no module");
    start(probe::Order::kOfferCalls);
    constexpr std::uint32_t kCalls = 1000;
    for (auto _ : state) modules::call(instance.id, offered, {kCalls, 0, 0, 0, 0}, nullptr);
    state.SetItemsProcessed(state.iterations() * kCalls);
    modules::unload(instance);
}
BENCHMARK(kernel_call);

// The same question, asked by the firmware.
void direct_call(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(kernel::current());
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(direct_call);

// Into a function of the module, in its own thread, and back with its result.
void call_back(benchmark::State& state) {
    if (!load()) return state.SkipWithError("no module");
    start(probe::Order::kOfferCalls);
    for (auto _ : state) modules::call(instance.id, offered, {}, nullptr);
    state.SetItemsProcessed(state.iterations());
    modules::unload(instance);
}
BENCHMARK(call_back);

// Until the module's own code has made its first request.
void start_and_stop(benchmark::State& state) {
    if (!load()) return state.SkipWithError("no module");
    for (auto _ : state) {
        start(probe::Order::kOfferCalls);
        modules::stop(instance);
    }
    modules::unload(instance);
}
BENCHMARK(start_and_stop)->Unit(benchmark::kMicrosecond);

void load_and_unload(benchmark::State& state) {
    if (!load()) return state.SkipWithError("no module");
    modules::unload(instance);
    for (auto _ : state) {
        modules::load(instance, "probe", "/probe.bin");
        modules::unload(instance);
    }
}
BENCHMARK(load_and_unload)->Unit(benchmark::kMicrosecond);

}  // namespace
