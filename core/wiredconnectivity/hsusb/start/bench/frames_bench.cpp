// Frames of 1514 bytes from the PC's socket to the IP stack's callback and back, beside a loop that
// only reads and writes such a socket. The PC's own calls count on both sides.
#include <benchmark/benchmark.h>

#include "core/wiredconnectivity/hsusb/start/testing_network.h"

namespace {

using namespace testing_usb;

constexpr int kBurst = 32;
std::uint8_t frame[1514];

void exchange(benchmark::State& state, int pc, const std::function<void()>& serve) {
    for (auto _ : state) {
        for (int i = 0; i < kBurst; ++i) ::send(pc, frame, sizeof frame, 0);
        serve();
        for (int i = 0; i < kBurst; ++i) {
            if (::recv(pc, frame, sizeof frame, 0) != sizeof frame) state.SkipWithError("lost");
        }
    }
    state.SetItemsProcessed(state.iterations() * kBurst);
}

void through_the_function(benchmark::State& state) {
    const Plug plug(folder);
    sleep_ms(50);
    exchange(state, plug.file(), [] { sleep_ms(20); });
}

void bare_loop(benchmark::State& state) {
    int ends[2];
    ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK, 0, ends);
    exchange(state, ends[0], [&] {
        while (::recv(ends[1], frame, sizeof frame, 0) > 0) ::send(ends[1], frame, sizeof frame, 0);
    });
    for (const int end : ends) ::close(end);
}

BENCHMARK(through_the_function);
BENCHMARK(bare_loop);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    run(kLocalMode, [] {
        EchoingStack::start();
        NetworkPort port;
        port.open();
        benchmark::RunSpecifiedBenchmarks();
    });
}
