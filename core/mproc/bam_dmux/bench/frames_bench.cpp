// Frames of 1500 bytes through channel 0.
#include <benchmark/benchmark.h>

#include <cstring>

// The benchmarks run in a thread of the kernel.
#include "core/kernel/bench/main.cpp"
#include "core/mproc/bam_dmux/bam_dmux.h"
#include "platform/modem/mux/mux.h"

namespace {

// The payload alone; the array below is longer by the headroom that comes before it.
constexpr std::uint32_t kLength = 1500;
std::uint8_t frame[kBamDmuxHeadroom + kLength];
benchmark::IterationCount frames_back;

struct Far : modem::MuxChannel {
    using MuxChannel::MuxChannel;
    void received(std::span<const std::uint8_t> data) override {
        if (echoes) send(data);
    }
    bool echoes = false;
};

bam_dmux_handle open() {
    // Static, because the library calls a benchmark function several times: later calls reuse the
    // open channel, and its address stays valid after this function returns.
    static bam_dmux_handle channel = nullptr;
    if (channel != nullptr) return channel;
    static bool started = (bam_dmux_init(), true);
    benchmark::DoNotOptimize(started);
    bam_dmux_open(
        0, nullptr, 0, nullptr, nullptr,
        [](bam_dmux_handle from, void*, void* descriptor, void* data, std::uint32_t) {
            ++frames_back;
            // Given back at once, so a long run does not pile up buffers that are still out.
            bam_dmux_rx_done(from, descriptor, 0, data);
        },
        &channel);
    testing_kernel::sleep_ms(10);
    return channel;
}

bool send(bam_dmux_handle channel) {
    // The mark goes to the very start of the headroom; the length passed below leaves the headroom
    // out.
    std::memcpy(frame, &kBamDmuxHeadroomMark, sizeof kBamDmuxHeadroomMark);
    return bam_dmux_tx(channel, nullptr, frame, kLength) == 0;
}

void to_the_modem(benchmark::State& state) {
    Far far(0);
    const bam_dmux_handle channel = open();
    for (auto _ : state) {
        if (!send(channel)) state.SkipWithError("refused");
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(to_the_modem);

void there_and_back(benchmark::State& state) {
    // The modem's end is made anew for each call and before the channel is opened or reused.
    Far far(0);
    far.echoes = true;
    const bam_dmux_handle channel = open();
    // The counter is global and outlives a call, so the frames of an earlier run must not count in
    // this one.
    frames_back = 0;
    for (auto _ : state) {
        if (!send(channel)) state.SkipWithError("refused");
    }
    // There is no wait before this check: an echo still under way here counts as lost.
    if (frames_back != state.iterations()) state.SkipWithError("frames were lost");
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(there_and_back);

void copying_a_frame(benchmark::State& state) {
    static std::uint8_t to[kLength];
    for (auto _ : state) {
        // The plain cost of moving one payload, as a measure for the two benchmarks above.
        std::memcpy(to, frame, kLength);
        benchmark::DoNotOptimize(to);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(copying_a_frame);

}  // namespace
