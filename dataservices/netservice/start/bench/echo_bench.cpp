// Echo requests that come in at the multiplexer and leave there again, beside frames that a channel
// without the stack sends back as they are.
#include <benchmark/benchmark.h>

#include <cstring>

#include "dataservices/netservice/start/testing.h"
#include "platform/modem/mux/mux.h"

namespace {

using namespace testing_net;

struct Far : modem::MuxChannel {
    using MuxChannel::MuxChannel;
    void received(std::span<const std::uint8_t>) override { ++frames_back; }
    benchmark::IterationCount frames_back = 0;
};

void there_and_back(benchmark::State& state, unsigned channel) {
    Far far(channel);
    const std::size_t size = state.range(0);
    const Bytes packet =
        ip4_packet(kGateway, kModule, net::kIcmp, icmp(8, 0, 1, pattern(size - 28)));
    const Bytes request = join(Bytes{0, 1}, be16(size), packet);
    for (auto _ : state) {
        far.send(request);
        kron_thread_yield();  // the interrupt is taken, and the more urgent tasks run
    }
    settle();
    if (far.frames_back != state.iterations()) state.SkipWithError("frames were lost");
    state.SetItemsProcessed(state.iterations());
}

void send_back(bam_dmux_handle channel, void*, void* descriptor, void* data, std::uint32_t length) {
    static std::uint8_t frame[kBamDmuxHeadroom + 1504];
    std::memcpy(frame, &kBamDmuxHeadroomMark, sizeof kBamDmuxHeadroomMark);
    bam_dmux_rx_done(channel, descriptor, 0, data);
    bam_dmux_tx(channel, nullptr, frame, length);
}

BENCHMARK_CAPTURE(there_and_back, through_the_stack, 0)->Arg(64)->Arg(1500);
BENCHMARK_CAPTURE(there_and_back, multiplexer_alone, 1)->Arg(64)->Arg(1500);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    run([] {
        configure_link();
        bam_dmux_handle plain;
        bam_dmux_open(1, nullptr, 0, nullptr, nullptr, send_back, &plain);
        settle();
        benchmark::RunSpecifiedBenchmarks();
    });
}
