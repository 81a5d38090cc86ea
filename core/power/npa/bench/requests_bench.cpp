// What a vote costs, beside a direct call of the driver. On the host's clock, as in the image.
#include <benchmark/benchmark.h>

#include "core/power/npa/testing.h"
#include "platform/hw/clock.h"

namespace {

std::uint32_t set;

// Kept out of line so that `direct_call` measures a real call, the baseline for the requests.
[[gnu::noinline]] std::uint32_t driver(npa_resource*, npa_client*, std::uint32_t state) {
    benchmark::DoNotOptimize(set = state);
    return state;
}

// Asks the resource below first and sets its own state afterwards, so a request at the top runs
// down through all three nodes. Only a required client's request is handed on.
std::uint32_t forward(npa_resource* resource, npa_client* client, std::uint32_t state) {
    npa_client* below = resource->node->dependencies[0].handle;
    if (client->type == NPA_CLIENT_REQUIRED) npa_issue_scalar_request(below, state);
    return driver(resource, client, state);
}

// Each resource depends on the one before it.
constexpr const char* kNames[] = {"/lowest", "/middle", "/top"};
npa_client* clients[3];

void define_resources() {
    // Static because the framework goes on using the definitions after this function returns.
    static npa_resource_definition resources[3];
    static npa_node_dependency dependencies[3];
    static npa_node_definition nodes[3];
    for (int i = 0; i < 3; ++i) {
        resources[i] = {
            .name = kNames[i], .units = "n/a", .max = kNpaNoLimit, .plugin = &npa_max_plugin};
        // The lowest node has a dependency count of 0, so its entry stays empty.
        if (i > 0) dependencies[i] = {kNames[i - 1], NPA_CLIENT_REQUIRED};
        nodes[i] = {.name = kNames[i],
                    .driver = i > 0 ? forward : driver,
                    .dependency_count = i > 0,
                    .dependencies = &dependencies[i],
                    .resource_count = 1,
                    .resources = &resources[i]};
        npa_define_node(&nodes[i], nullptr, nullptr, nullptr);
        clients[i] = npa_create_sync_client(kNames[i], "bench", NPA_CLIENT_REQUIRED, 0, nullptr);
    }
}

void direct_call(benchmark::State& state) {
    std::uint32_t value = 0;
    for (auto _ : state) driver(nullptr, nullptr, ++value);
}
BENCHMARK(direct_call);

void request_that_changes_nothing(benchmark::State& state) {
    // Made once outside the timing, so that already the first timed request repeats the standing
    // one.
    npa_issue_scalar_request(clients[0], 5);
    for (auto _ : state) npa_issue_scalar_request(clients[0], 5);
}
BENCHMARK(request_that_changes_nothing);

void request_that_changes_the_state(benchmark::State& state) {
    // Each request differs from the one before and, with the other two clients asking for nothing
    // yet, moves the maximum.
    std::uint32_t value = 0;
    for (auto _ : state) npa_issue_scalar_request(clients[0], ++value);
}
BENCHMARK(request_that_changes_the_state);

void request_across_three_nodes(benchmark::State& state) {
    // The lowest client keeps its vote from the benchmark before. A smaller number from the top
    // would lose to it in the maximum and leave the lowest state unchanged.
    std::uint32_t value = 1u << 31;  // above what the others ask for
    for (auto _ : state) npa_issue_scalar_request(clients[2], ++value);
}
BENCHMARK(request_across_three_nodes);

}  // namespace

int main(int argc, char** argv) {
    // Comes first because it takes the library's own flags out of the arguments.
    benchmark::Initialize(&argc, argv);
    hw::clock_mode(hw::ClockMode::kHost);
    testing_npa::run([] {
        define_resources();
        benchmark::RunSpecifiedBenchmarks();
    });
}
