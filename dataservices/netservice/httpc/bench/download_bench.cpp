// A download through the HTTP client, beside a bare loop on a socket and beside curl. The client
// pauses after every read: compare the processor times.
#include <benchmark/benchmark.h>

#include "dataservices/netservice/httpc/httpc.h"
#include "dataservices/netservice/inet/testing.h"
#include "platform/testing/server.h"

namespace {

// Built before main runs, since it is both the file that the server offers and the pattern each
// download is compared with.
const std::string g_file = testing_inet::pattern(50'000'000);
// Set in main before the benchmarks run; it points to a local of main.
const testing_host::Server* g_server;

// Compares what arrives with the file.
struct Progress {
    // Compares in place at the offset `done`, so nothing is stored. Bytes beyond the file's end
    // also count as wrong.
    void add(std::string_view piece) {
        is_right &= g_file.compare(done, piece.size(), piece) == 0;
        done += piece.size();
    }
    // A download that breaks off has only right bytes, so the count is checked too.
    void report(benchmark::State& state) const {
        if (!is_right || done != g_file.size()) state.SkipWithError("the file has not arrived");
        state.SetBytesProcessed(done);
    }

    std::size_t done = 0;
    bool is_right = true;
    int state_of_response = httpc::kMore;
};

void through_the_client(benchmark::State& state) {
    Progress progress;
    // Captures nothing, so that it converts to the plain function pointer of the callback;
    // `progress` comes back through `to`.
    const auto collect = [](void* to, int now, const httpc_response* piece) {
        static_cast<Progress*>(to)->add({piece->data, piece->length});
        static_cast<Progress*>(to)->state_of_response = now;
    };
    const httpc_sess session = dxi_Net_HTTPc_New_sess(10000, 0, collect, &progress, 1, 1);
    dxi_Net_HTTPc_Connect(session, "10.0.2.2", g_server->port());
    for (auto _ : state) {
        // After a refused request no answer comes, so the wait is skipped; `done` stays 0 and the
        // report gives the error.
        if (dxi_Net_HTTPc_Request(session, httpc::kGet, "/file") != 0) continue;
        while (progress.state_of_response == httpc::kMore) testing_kernel::sleep_ms(100);
    }
    // Freed before `progress` is read and goes away, as the callback holds its address.
    dxi_Net_HTTPc_Free_sess(session);
    progress.report(state);
}

// With the argument 1 it pauses as the client does.
void bare_loop(benchmark::State& state) {
    Progress progress;
    const testing_inet::Socket socket(sock::kInet, sock::kStream);
    socket.connect(testing_inet::at(testing_net::kGateway, g_server->port()));
    for (auto _ : state) {
        socket.send("GET /file\r\n");  // the oldest form has no header in its answer
        char piece[httpc::kLargestPiece];
        // The server's close gives 0 and ends the loop; so does an error, which the report then
        // shows as missing bytes.
        for (int count; (count = dxi_recv(socket, piece, sizeof piece, 0)) > 0;) {
            progress.add({piece, static_cast<std::size_t>(count)});
            if (state.range(0) != 0) net_sleep_ms(5);
        }
    }
    progress.report(state);
}

// Runs outside the stack, on the host's own loopback, and counts the file's size without checking
// what came.
void curl(benchmark::State& state) {
    const std::string url = "http://127.0.0.1:" + std::to_string(g_server->port()) + "/file";
    for (auto _ : state) testing_host::shell("curl -so /dev/null " + url);
    state.SetBytesProcessed(g_file.size());
}

// One iteration, because `Progress` follows a single download; real time, because pauses use no
// processor time.
BENCHMARK(through_the_client)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(bare_loop)->Arg(0)->Arg(1)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(curl)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_host::Server server(testing_host::nginx());
    server.put("www/file", g_file);
    g_server = &server;
    // Set before the stack is started, as the client starts with it.
    net::hooks.httpc_init = httpc_init;
    testing_inet::run(
        [] {
            testing_net::open_link();
            benchmark::RunSpecifiedBenchmarks();
        },
        hw::ClockMode::kHost);
}
