// A packet of the oldest mapping, and one that makes a new mapping, by how many are open. All lead
// to one server and port.
#include <benchmark/benchmark.h>

#include <chrono>

#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/nat/nat.h"
#include "dataservices/netservice/start/testing_transport.h"

namespace {

using namespace testing_net;

constexpr At kServer{net::ipv4(198, 51, 100, 7), 443};
constexpr int kBatch = 10;

Bytes from_port(unsigned port) { return udp4({kHost, static_cast<std::uint16_t>(port)}, kServer); }

void open_mappings(Host& host, unsigned count) {
    nat_db_clear();
    nat_config_ifaces(true, net::kEcmIndex, 0);
    for (unsigned port = 1; port <= count; ++port) host.send(from_port(port));
}

void oldest_mapping(benchmark::State& state) {
    Host host;
    open_mappings(host, state.range(0));
    const Bytes packet = from_port(1);
    for (auto _ : state) host.send(packet);
}

void ten_new_mappings(benchmark::State& state) {
    Host host;
    std::vector<Bytes> packets;
    for (int i = 0; i < kBatch; ++i) packets.push_back(from_port(60000 + i));
    for (auto _ : state) {
        open_mappings(host, state.range(0));
        const auto begin = std::chrono::steady_clock::now();
        for (const Bytes& packet : packets) host.send(packet);
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}

BENCHMARK(oldest_mapping)->Arg(10)->Arg(1000)->Arg(10'000);
BENCHMARK(ten_new_mappings)->Arg(10)->Arg(1000)->Arg(10'000)->UseManualTime()->Iterations(20);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    nat_enter_hooks();
    testing_inet::run([] {
        Tap network;
        network.on_packet = [](const Bytes&) {};
        benchmark::RunSpecifiedBenchmarks();
    });
}
