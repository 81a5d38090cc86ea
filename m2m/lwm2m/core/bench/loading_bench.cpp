// Loading a tree takes time in proportion to its instances: 100 at most twelve times as long as 10.
#include <benchmark/benchmark.h>

#include <chrono>

#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/testing/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;

constexpr int kResources = 4;

// Runs before the clock starts, so defining the object and its resources is not part of the
// measured time.
void describe(TarnStaticClient* client) {
    const DynamicObjectDescription object{3303, "Sensor", 0, 100};
    Brant_DynamicObject_DefineObject(client, &object);
    for (int id = 0; id < kResources; ++id) {
        const DynamicResourceDescription resource{3303, id, kInteger, kReadWrite, "Value"};
        Brant_DynamicObject_DefineResource(client, &resource);
    }
}

// The best of some starts, in microseconds.
double loading_time(AgentId id, int instances) {
    // Settings and files are written once and serve all the starts below.
    put_settings(id);
    for (int i = 0; i < instances; ++i) {
        put_default(id, "3303_" + std::to_string(i), "0_0=1\r\n1_0=20\r\n2_0=300\r\n3_0=4000\r\n");
    }
    double best = 1e9;
    const auto measure = [&](TarnStaticClient* client) {
        describe(client);
        const auto start = std::chrono::steady_clock::now();
        Lwm2mCore_CheckDirectoryStructure(client->core, directory_of(id).c_str(), nullptr);
        const std::chrono::duration<double, std::micro> took =
            std::chrono::steady_clock::now() - start;
        best = std::min(best, took.count());
    };
    // The agent is made only so that `measure` runs before its loading. The smallest of thirty
    // times is the one least disturbed by other work on the machine.
    for (int start = 0; start < 30; ++start)
        const Agent agent({.id = id, .before_loading = measure});
    return best;
}

void LoadTree(benchmark::State& state) {
    for (auto _ : state) {
        run([&] {
            // Each size has its own agent id, which keeps the two sets of files apart.
            const double ten = loading_time(kAgentAtt, 10), hundred = loading_time(kAgentTmo, 100);
            state.counters["us_for_10"] = ten;
            state.counters["us_for_100"] = hundred;
            // Near 10 when time grows with the number of instances; quadratic growth would bring
            // it towards 100.
            state.counters["ratio"] = hundred / ten;
        });
    }
}
// One iteration is enough, as it already contains thirty starts for each size.
BENCHMARK(LoadTree)->Iterations(1);

}  // namespace
