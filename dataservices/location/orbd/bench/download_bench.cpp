// Two megabytes through the assistance download, beside a bare loop of the same small reads.
#include <benchmark/benchmark.h>

#include "dataservices/location/net/testing.h"
#include "dataservices/location/orbd/download.h"
#include "platform/testing/server.h"

namespace {

using namespace geon_orbd;

constexpr std::size_t kFileBytes = 2'000'000;

void download(benchmark::State& state, OrbdDataRequest* request, std::uint16_t port) {
    ServerNames servers{};
    std::snprintf(servers.names[0], sizeof servers.names[0], "http://10.0.2.2:%u/file", port);
    for (auto _ : state) {
        loc::List<char> body;
        request->download(DownloadType::kAssistance, servers, &body);
        if (body.size() != kFileBytes) state.SkipWithError("the file has not arrived");
    }
}

void bare_loop(benchmark::State& state, std::uint16_t port) {
    for (auto _ : state) {
        const testing_inet::Socket socket(sock::kInet, sock::kStream);
        socket.connect(testing_inet::at(testing_net::kGateway, port));
        socket.send("GET /file\r\n");  // the oldest form has no header in its answer
        char piece[128];
        std::size_t total = 0;
        for (int count; (count = dxi_recv(socket, piece, sizeof piece, 0)) > 0;) total += count;
        if (total != kFileBytes) state.SkipWithError("the file has not arrived");
    }
}

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_host::Server server(testing_host::nginx());
    server.put("www/file", testing_inet::pattern(kFileBytes));
    testing_downloads::run(
        [&] {
            LocNetIface net([](bool, void*) {}, nullptr);
            net.startDataCallBlocking(60);
            OrbdConfig config;
            config.throttle = 0;
            OrbdNvItems items;
            OrbdDataRequest request(config, items, net);
            for (auto* one :
                 {benchmark::RegisterBenchmark("download", download, &request, server.port()),
                  benchmark::RegisterBenchmark("bare_loop", bare_loop, server.port())}) {
                one->Iterations(5)->UseRealTime()->Unit(benchmark::kMillisecond);
            }
            benchmark::RunSpecifiedBenchmarks();
        },
        hw::ClockMode::kHost);
}
