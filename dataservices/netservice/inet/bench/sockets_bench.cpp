// TCP and UDP over the loopback (their peers are in lwip_bench.cpp), and a download from nginx
// through the modem beside one by the host's own sockets. Compare the processor time.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <unistd.h>

#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/tcp/tcp.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_inet;

constexpr std::size_t kFileSize = 4 << 20;
// Under HTTP/1.0 without keep-alive the server closes the connection after the file, and that ends
// the read loops below.
constexpr std::string_view kRequest = "GET /file HTTP/1.0\r\n\r\n";

char buffer[8192];
// Set in main before the benchmarks run; both downloads use it.
std::uint16_t web_port;

void stream(benchmark::State& state) {
    const auto [client, server] = connected_pair();
    // The same option, buffer size and loop as in lwip_stream, so that the two results can be
    // compared.
    client.set(sock::kNoDelay);
    for (auto _ : state) {
        // One thread sends and then receives, so the connection has to take in a whole buffer
        // before anything is read.
        dxi_send(client, buffer, sizeof buffer, 0);
        for (int left = sizeof buffer; left > 0;) left -= dxi_recv(server, buffer, left, 0);
    }
    state.SetBytesProcessed(state.iterations() * sizeof buffer);
}
BENCHMARK(stream)->MeasureProcessCPUTime();

void datagrams(benchmark::State& state) {
    const Socket sender(sock::kInet, sock::kDatagram), receiver(sock::kInet, sock::kDatagram);
    sender.connect(loopback(sock::kInet, receiver.name().port));
    for (auto _ : state) {
        dxi_send(sender, buffer, state.range(0), 0);
        dxi_recv(receiver, buffer, sizeof buffer, 0);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(datagrams)->Arg(64)->Arg(1400)->MeasureProcessCPUTime();

void download_through_the_modem(benchmark::State& state) {
    // Each round opens a connection of its own, so its set-up and end are part of the measured
    // time.
    for (auto _ : state) {
        const Socket socket(sock::kInet, sock::kStream);
        socket.connect(at(testing_net::kGateway, web_port));
        socket.send(kRequest);
        while (dxi_recv(socket, buffer, sizeof buffer, 0) > 0) continue;
    }
    // Computed from the file's size, not from the bytes received, so the rate holds only for
    // complete downloads.
    state.SetBytesProcessed(state.iterations() * kFileSize);
    state.counters["dropped"] = pk_failures() + tcp_stats_get().refused_for_buffers;
}
// A download mostly waits, and waiting takes no processor time. Real time therefore decides the
// number of rounds and the rate, while the processor time of the whole process is still reported.
BENCHMARK(download_through_the_modem)->MeasureProcessCPUTime()->UseRealTime();

void download_by_the_host(benchmark::State& state) {
    // The same server and file as above, reached directly over the host's loopback, as the measure
    // for the path through the modem.
    const sockaddr_in server{AF_INET, htons(web_port), {htonl(INADDR_LOOPBACK)}, {}};
    for (auto _ : state) {
        const int s = ::socket(AF_INET, SOCK_STREAM, 0);
        if (::connect(s, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0 ||
            ::write(s, kRequest.data(), kRequest.size()) < 0) {
            state.SkipWithError("no server");
        }
        while (::read(s, buffer, sizeof buffer) > 0) continue;
        ::close(s);
    }
    state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(download_by_the_host)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    // The server lives until main returns, so it outlasts the benchmarks. The file must be in
    // place before they start.
    const testing_host::Server web(testing_host::nginx());
    web.put("www/file", pattern(kFileSize));
    web_port = web.port();
    const auto measure = [] {
        // The link is opened once, ahead of all benchmarks, and is no part of their times.
        testing_net::open_link();
        benchmark::RunSpecifiedBenchmarks();
    };
    run(measure, hw::ClockMode::kHost);
}
