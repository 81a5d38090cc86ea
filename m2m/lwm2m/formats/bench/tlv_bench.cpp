// An instance into TLV and back. 500 resources may take twelve times as long as 50.
#include <benchmark/benchmark.h>

#include <chrono>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/lwm2m/formats/formats.h"

namespace {

using namespace lwm2m;

// Its object has as many resources as its id says.
NodePtr full_instance(DefinitionRegistry* registry, int object) {
    definition_new_object(registry, "Many", object, 1, 0, nullptr);
    NodePtr instance = make_node(kInstanceNode, 0);
    for (int id = 1000; id < 1000 + object; ++id) {
        definition_define_resource(registry, "One", object, id, kInteger, 1, 0, kRead, nullptr);
        Lwm2mPathNode* resource =
            Lwm2mPathNode_FindOrAddChild(instance.get(), id, kResourceNode,
                                         definition_lookup_resource(registry, object, id), false);
        const std::int64_t value = id;
        Lwm2mPathNode_SetValue(
            Lwm2mPathNode_FindOrAddChild(resource, 0, kResourceInstanceNode, nullptr, false),
            &value, sizeof value);
    }
    return instance;
}

// Keeps the fastest of many runs, which other programs on the machine disturb least.
void round_trip(benchmark::State& state, const DefinitionRegistry* registry, int object,
                const NodePtr& instance, double& fastest_us) {
    const auto start = std::chrono::steady_clock::now();
    std::uint8_t payload[4096];
    const int length =
        serdes_serialise_instance(kTlv, instance.get(), object, 0, payload, sizeof payload);
    Lwm2mPathNode* back = nullptr;
    if (length < 0 ||
        serdes_deserialise_instance(kTlv, &back, registry, object, 0, payload, length) < 0) {
        state.SkipWithError("refused");
    }
    Lwm2mPathNode_Free(back);
    const std::chrono::duration<double, std::micro> taken =
        std::chrono::steady_clock::now() - start;
    fastest_us = std::min(fastest_us, taken.count());
}

void tlv_50_and_500_resources(benchmark::State& state) {
    testing_agent::run([&] {
        DefinitionRegistry* registry = definition_new_registry();
        const NodePtr few = full_instance(registry, 50), many = full_instance(registry, 500);
        double few_us = 1e9, many_us = 1e9;
        for (auto _ : state) {
            round_trip(state, registry, 50, few, few_us);
            round_trip(state, registry, 500, many, many_us);
        }
        state.counters = {{"50_us", few_us}, {"500_us", many_us}, {"ratio", many_us / few_us}};
    });
}
BENCHMARK(tlv_50_and_500_resources)->Iterations(500);  // a process has one kernel

}  // namespace
