// A write of one resource beside a bare replacement of as many bytes, and whole instances read.
#include <benchmark/benchmark.h>

#include "dataservices/iot_app/lwm2m/objects/testing.h"

namespace {

testing_objects::Client* client;

void write_resource(benchmark::State& state, const char* path) {
    int number = 0;
    for (auto _ : state) {
        if (client->put(path, std::to_string(++number)) != coap::kChanged) {
            state.SkipWithError("refused");
        }
    }
}
BENCHMARK_CAPTURE(write_resource, server, "/1/0/5")->UseRealTime();
BENCHMARK_CAPTURE(write_resource, apn_profile, "/11/0/0")->UseRealTime();

void bare_put(benchmark::State& state) {
    const std::string record(state.range(), 'x');
    for (auto _ : state) {
        efs_put("/datatx/lwm2m/peer", record.data(), record.size(), kEfsCreate, 0644);
    }
}
BENCHMARK(bare_put)->Arg(100)->Arg(722)->UseRealTime();

void read_instance(benchmark::State& state, const char* path) {
    for (auto _ : state) benchmark::DoNotOptimize(client->get(path, LWM2M_CONTENT_TLV));
}
BENCHMARK_CAPTURE(read_instance, server, "/1/0");
BENCHMARK_CAPTURE(read_instance, device, "/3/0");

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    testing_objects::run([] {
        testing_objects::Client running;
        client = &running;
        running.create("/11", "c10041 c10403");
        benchmark::RunSpecifiedBenchmarks();
    });
}
