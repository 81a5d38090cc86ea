// A handshake in both roles, and what an idle session keeps of the host's heap.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "platform/dtls/testing.h"

namespace {

void handshake(benchmark::State& state) {
    for (auto _ : state) {
        testing_dtls::End client, server;
        client.connect_to(server);
        if (client.connections != 1) state.SkipWithError("not connected");
        const std::size_t with_session = mallinfo2().uordblks;
        client.context.reset_peer();
        state.counters["idle_bytes"] = with_session - mallinfo2().uordblks;
    }
}
BENCHMARK(handshake);

}  // namespace
