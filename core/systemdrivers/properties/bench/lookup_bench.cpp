// A property as drivers read it at their start, beside a look-up in a map of names.
#include <benchmark/benchmark.h>

#include <map>
#include <string>

#include "core/systemdrivers/properties/properties.h"

namespace {

constexpr char kName[] = "GlbCtxtHWMutexNumber";  // the last of its device

void device_and_property(benchmark::State& state) {
    for (auto _ : state) {
        DalPropHandle global;
        DalSys_GetPropertyHandle(0, &global);
        benchmark::DoNotOptimize(dal_property_number(global, kName, 0));
    }
}
BENCHMARK(device_and_property);

void property(benchmark::State& state) {
    DalPropHandle global;
    DalSys_GetPropertyHandle(0, &global);
    for (auto _ : state) benchmark::DoNotOptimize(dal_property_number(global, kName, 0));
}
BENCHMARK(property);

void map_of_names(benchmark::State& state) {
    const std::map<std::string, std::uint32_t> names = {
        {"NumSysWorkLoops", 0}, {"DalEnv", 1}, {"TargetCfg", 2}, {kName, 9}};
    for (auto _ : state) benchmark::DoNotOptimize(names.find(kName)->second);
}
BENCHMARK(map_of_names);

}  // namespace
