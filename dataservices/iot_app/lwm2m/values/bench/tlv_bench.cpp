// Decoding takes time in proportion to the number of entries.
#include <benchmark/benchmark.h>

#include <string>

#include "core/kernel/bench/main.cpp"
#include "dataservices/iot_app/lwm2m/values/tlv.h"

namespace {

void decode(benchmark::State& state) {
    std::string payload;
    // An entry takes four bytes: 0xE1, the high and low byte of the id, and one value byte. Id 300
    // gives 1 and 44.
    for (int id = 0; id < state.range(0); ++id) payload += {'\xE1', char(id >> 8), char(id), 1};
    for (auto _ : state) {
        lwm2m_value* records;
        const int count = tlv_decode(payload.data(), payload.size(), &records);
        if (count != state.range(0)) state.SkipWithError("not decoded");
        // Stands inside the loop, so the time measured includes giving the records back.
        value_array_free(count, records);
    }
}
BENCHMARK(decode)->Arg(500)->Arg(5000);

}  // namespace
