// Handshakes and a download through the TLS layer and the modem's network, beside mbed TLS driven
// directly over a socket of the host. The server is nginx; compare the processor times.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <mbedtls/net_sockets.h>
#include <mbedtls/ssl.h>

#include "core/memory/heap.h"
#include "core/securemsm/random/random.h"
#include "dataservices/netservice/ssl/requests/testing.h"
#include "platform/testing/server.h"

namespace {

using namespace testing_ssl;
using testing_tls::Party;

constexpr std::size_t kDownloadBytes = 10 << 20;
constexpr std::string_view kRequest = "GET /file HTTP/1.0\r\n\r\n";
// mbed TLS takes a list that ends with 0; the layer is given the first entry alone, so both sides
// offer the same suite.
constexpr int kSuite[] = {MBEDTLS_TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256, 0};

const testing_host::Server* g_server;
const Party* g_root;

enum class Work { kFullHandshake, kResumedHandshake, kDownload };

// Reads until the count is 0 or negative, so an error ends it like a normal close, and the total
// tells the two apart. The HTTP header is counted as well, which is why the total may exceed
// kDownloadBytes.
template <typename Read>
void drain(benchmark::State& state, Read read) {
    std::uint8_t piece[16384];
    std::size_t total = 0;
    for (int count; (count = read(piece, sizeof piece)) > 0;) total += count;
    if (total < kDownloadBytes) state.SkipWithError("the download was cut short");
}

Socket connected(std::uint16_t port) {
    Socket socket(sock::kInet, sock::kStream);
    socket.connect(testing_inet::at(testing_net::kGateway, port));
    return socket;
}

// The same file without TLS, through the same modem network: the difference to the download in
// through_the_layer() is what the encryption and the layer cost.
void plain_download(benchmark::State& state) {
    for (auto _ : state) {
        const Socket socket = connected(g_server->port());
        socket.send(kRequest);
        drain(state, [&](void* out, int size) { return dxi_recv(socket, out, size, 0); });
    }
}

// What a resumed handshake pays besides TLS: a connection with one exchange, and two draws from the
// secure world, for the handle and for the hello.
void plain_exchange(benchmark::State& state) {
    for (auto _ : state) {
        const Socket socket = connected(g_server->port());
        socket.set(sock::kLinger, dxi_linger{1, 0});
        // HEAD brings back the header alone, so the 10 MiB body does not weigh on the exchange.
        socket.send("HEAD /file HTTP/1.0\r\n\r\n");
        socket.receive();
    }
}

// Times a single draw, so it counts twice when it is set against a resumed handshake.
void secure_draw(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(secure_random_u32());
}

// The object is made once, outside the timed loop, and outlives the connections. Its cache
// therefore carries the session from one call of `once` to the next, which is what makes
// resumption possible.
void through_the_layer(benchmark::State& state, Work work) {
    const Object object(ssl::kClient, {{ssl::kCaList, "ca"}});
    const auto once = [&] {
        Socket socket = connected(g_server->port(2));
        // The warm-up call fills the counters and they are cleared after it, so the first timed
        // round weighs again, now without the lasting allocations. Later rounds find the counters
        // set and skip it.
        const bool weighs = state.counters.empty();  // only once: asking the C library takes time
        // Kept as doubles, so that a heap which has shrunk gives a negative difference instead of
        // an unsigned wrap.
        const double own_before = heap::record().used,
                     kit_before = weighs ? ::mallinfo2().uordblks : 0;
        const Connection con(object, std::move(socket));
        con.configure({0, {kSuite[0]}, {}, 16384, 1, 0, nullptr});
        // With a lifetime of 0 the layer neither offers nor keeps a session, so each round makes a
        // full handshake. 3600 seconds let the session of the warm-up last through the timed
        // rounds.
        con.set(ssl::kSessionLifetime, work == Work::kResumedHandshake ? 3600 : 0);
        con.socket.set(sock::kLinger, dxi_linger{1, 0});
        if (dxi_Net_SSL_Connect(con) != ssl::kAccepted) state.SkipWithError("no handshake");
        // Weighed while the connection is still open and before any download, so the counters show
        // what a connection holds after its handshake.
        if (weighs) {
            state.counters["own_heap"] = heap::record().used - own_before;
            state.counters["kit_heap"] = ::mallinfo2().uordblks - kit_before;
        }
        if (work != Work::kDownload) return;
        con.write(kRequest);
        drain(state, [&](void* out, int size) { return dxi_Net_SSL_Read(con, out, size); });
    };
    once();  // makes the session, and what the network allocates for good
    state.counters.clear();
    for (auto _ : state) once();
}

// The counterpart of through_the_layer() without the modem: the sockets are the host's own.
// Configuration and root certificate are prepared once, outside the timing, as the object is
// there.
void library_alone(benchmark::State& state, Work work) {
    constexpr mbedtls_ecp_group_id kCurves[] = {MBEDTLS_ECP_DP_SECP256R1, MBEDTLS_ECP_DP_NONE};
    mbedtls_x509_crt root{};
    // For PEM the parser wants a length that includes the terminating zero, hence the + 1.
    mbedtls_x509_crt_parse(&root, testing_tls::bytes(g_root->certificate).data(),
                           g_root->certificate.size() + 1);
    mbedtls_ssl_config config{};
    mbedtls_ssl_config_defaults(&config, MBEDTLS_SSL_IS_CLIENT, MBEDTLS_SSL_TRANSPORT_STREAM,
                                MBEDTLS_SSL_PRESET_DEFAULT);
    mbedtls_ssl_conf_rng(&config, testing_tls::draw, nullptr);
    mbedtls_ssl_conf_ca_chain(&config, &root, nullptr);
    mbedtls_ssl_conf_ciphersuites(&config, kSuite);
    mbedtls_ssl_conf_curves(&config, kCurves);
    // Without tickets a session is resumed by its id, which the server looks up in its own cache.
    // The tests of id_len below rely on that: a length of 0 means that no session is held yet.
    mbedtls_ssl_conf_session_tickets(&config, MBEDTLS_SSL_SESSION_TICKETS_DISABLED);
    mbedtls_ssl_session session{};

    const auto once = [&] {
        mbedtls_net_context socket;
        mbedtls_net_connect(&socket, "127.0.0.1", std::to_string(g_server->port(2)).c_str(),
                            MBEDTLS_NET_PROTO_TCP);
        mbedtls_ssl_context tls{};
        mbedtls_ssl_setup(&tls, &config);
        mbedtls_ssl_set_bio(&tls, &socket, mbedtls_net_send, mbedtls_net_recv, nullptr);
        if (session.id_len != 0) mbedtls_ssl_set_session(&tls, &session);
        if (mbedtls_ssl_handshake(&tls) != 0) state.SkipWithError("no handshake");
        // Only the first handshake stores its session; the later ones go on offering that same
        // one. For the other kinds of work it stays empty, so they always make a full handshake.
        if (work == Work::kResumedHandshake && session.id_len == 0) {
            mbedtls_ssl_get_session(&tls, &session);
        } else if (work == Work::kDownload) {
            mbedtls_ssl_write(&tls, testing_tls::bytes(kRequest).data(), kRequest.size());
            drain(state,
                  [&](std::uint8_t* out, int size) { return mbedtls_ssl_read(&tls, out, size); });
        }
        // The notice still travels through the socket, so it has to come before both are freed.
        mbedtls_ssl_close_notify(&tls);
        mbedtls_ssl_free(&tls);
        mbedtls_net_free(&socket);
    };
    // Gets the session before the timing starts; otherwise the first of the timed rounds would be
    // a full handshake.
    if (work == Work::kResumedHandshake) once();
    for (auto _ : state) once();
    mbedtls_ssl_session_free(&session);
    mbedtls_ssl_config_free(&config);
    mbedtls_x509_crt_free(&root);
}

constexpr auto kMs = benchmark::kMillisecond;
// Both sides of a pair run the same fixed number of rounds, so their times compare directly. A
// download round moves 10 MiB, so 3 are enough there, against 100 for the short resumed
// handshakes.
BENCHMARK_CAPTURE(through_the_layer, full_handshake, Work::kFullHandshake)
    ->Iterations(20)
    ->Unit(kMs);
BENCHMARK_CAPTURE(library_alone, full_handshake, Work::kFullHandshake)->Iterations(20)->Unit(kMs);
BENCHMARK_CAPTURE(through_the_layer, resumed_handshake, Work::kResumedHandshake)
    ->Iterations(100)
    ->Unit(kMs);
BENCHMARK_CAPTURE(library_alone, resumed_handshake, Work::kResumedHandshake)
    ->Iterations(100)
    ->Unit(kMs);
BENCHMARK_CAPTURE(through_the_layer, download, Work::kDownload)->Iterations(3)->Unit(kMs);
BENCHMARK_CAPTURE(library_alone, download, Work::kDownload)->Iterations(3)->Unit(kMs);
BENCHMARK(plain_exchange)->Iterations(100)->Unit(kMs);
BENCHMARK(secure_draw)->Iterations(100)->Unit(kMs);
BENCHMARK(plain_download)->Iterations(3)->Unit(kMs);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const Party root = testing_tls::make({.name = "root", .is_authority = true});
    const Party leaf = testing_tls::make({.name = "srv"}, &root);
    testing_host::Recipe recipe = testing_host::nginx(
        "listen 127.0.0.1:{port2} ssl; ssl_certificate srv.pem; ssl_certificate_key srv.pem; "
        "ssl_session_cache builtin;");
    // Both nginx directives name this one file, so it holds the certificate and then its key.
    recipe.files["srv.pem"] = leaf.certificate + leaf.key;
    const testing_host::Server server(recipe);
    server.put("www/file", testing_inet::pattern(kDownloadBytes));
    // The pointers lead to locals of main(), which is enough because the benchmarks run inside
    // run(), before these go away.
    g_server = &server;
    g_root = &root;
    run(
        [&] {
            // The link must be up and the root stored as "ca" before the first benchmark runs:
            // through_the_layer() loads it by that name.
            testing_net::open_link();
            store_ca("ca", root.certificate);
            benchmark::RunSpecifiedBenchmarks();
        },
        hw::ClockMode::kHost);
}
