// What a message costs where it is sent, against formatting its text there, and how fast a full
// ring leaves through the escaped framing.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "core/kernel/testing.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/msg_service/masks.h"
#include "core/services/diag/msg_service/msg_service.h"
#include "core/services/msg/msg.h"

namespace {

constexpr char kFormat[] = "%u bytes for port 0x%04X";
constexpr msg_const_rec kWanted{1, 65, kMsgHigh, kFormat, "bench.cpp"};
constexpr msg_const_rec kRefused{1, 66, kMsgHigh, kFormat, "bench.cpp"};
constexpr int kInRing = 2000;  // messages that fit

using testing_diagbuf::port;

void formatted(benchmark::State& state) {
    char text[64];
    for (auto _ : state) {
        std::snprintf(text, sizeof text, kFormat, 12u, 0x102u);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(formatted);

void refused(benchmark::State& state) {
    for (auto _ : state) msg_send_2(&kRefused, 12, 0x102);
}
BENCHMARK(refused);

void into_the_ring(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < kInRing; ++i) msg_send_2(&kWanted, 12, 0x102);
        state.PauseTiming();
        diagbuf_drain(0);
        port.sent.clear();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kInRing);
}
BENCHMARK(into_the_ring);

void out_of_the_ring(benchmark::State& state) {
    std::int64_t bytes = 0;
    for (auto _ : state) {
        state.PauseTiming();
        port.sent.clear();
        for (int i = 0; i < kInRing; ++i) msg_send_2(&kWanted, 12, 0x102);
        state.ResumeTiming();
        diagbuf_drain(0);
        bytes += port.sent.size();
    }
    state.SetBytesProcessed(bytes);
}
BENCHMARK(out_of_the_ring);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    testing_kernel::run([] {
        testing_diagbuf::start();
        diagbuf_set_framing(diagbuf_framing::kHdlc);
        port.room = ~0U;
        msg_init();
        msg_masks::set(65, kMsgHigh);
        msg_masks::changed();
        benchmark::RunSpecifiedBenchmarks();
    });
}
