// Messages of 100 bytes at QoS 0, beside a bare send of the same packet and beside mosquitto_pub.
#include <benchmark/benchmark.h>

#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "platform/testing/server.h"

namespace {

using namespace std::string_literals;

// A burst fits into the socket: what does not would wait for the task's next round.
constexpr int kBurst = 40, kBursts = 200;
// With the two bytes of the topic's length and the topic's one, a packet has 103 bytes after its
// fixed header.
const std::string kPayload(100, 'x');
std::uint16_t g_port;

// The loop turns `kBursts` times because the registration fixes the iterations, so 40 * 200 = 8000
// items are reported. The sleep empties the socket between bursts and stays out of the measured
// time.
template <typename Send>
void in_bursts(benchmark::State& state, Send send) {
    for (auto _ : state) {
        for (int i = 0; i < kBurst; ++i) {
            if (send() != 0) state.SkipWithError("a message was refused");
        }
        state.PauseTiming();
        testing_kernel::sleep_ms(50);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(kBurst * kBursts);
}

// `non_blocking` stays 0, so the connect returns after the broker's answer and the first burst
// does not measure the handshake.
void publish(benchmark::State& state) {
    mqtt_client* client;
    mqtt_config config{};
    config.remote.family = sock::kInet;
    config.remote.port = sock::swap16(g_port);
    config.remote.ipv4 = testing_net::kGateway;
    config.clean_session = 1;
    dxi_Net_MQTT_New(&client);
    dxi_Net_MQTT_Connect(client, &config);
    in_bursts(state, [&] { return dxi_Net_MQTT_Publish(client, "t", kPayload.data(), 100, 0, 0); });
    dxi_Net_MQTT_Destroy(client);
}

void bare_send(benchmark::State& state) {
    const testing_inet::Socket socket(sock::kInet, sock::kStream);
    socket.connect(testing_inet::at(testing_net::kGateway, g_port));
    // A CONNECT by hand: 0x0C is 12, for 6 bytes of protocol name, level 4, flags 2 for a clean
    // session, 2 of keep-alive and 2 of an empty client id. The suffix `s` keeps the zeros inside
    // the text.
    socket.send("\x10\x0C\0\4MQTT\4\2\0\0\0\0"s);
    socket.receive();
    // 0x30 is a PUBLISH at QoS 0, and 0x67 is 103: 2 + 1 + 100.
    const std::string packet = "\x30\x67\0\1t"s + kPayload;
    in_bursts(state, [&] { return socket.send(packet); });
}

void mosquitto_pub(benchmark::State& state) {
    for (auto _ : state) {
        testing_host::shell("yes " + kPayload +
                            " | head -n 100000 | mosquitto_pub -h 127.0.0.1 -p " +
                            std::to_string(g_port) + " -t t -l");
    }
    // Each line is one message through `-l`; the time includes the start of the processes.
    state.SetItemsProcessed(100000);
}

BENCHMARK(publish)->Iterations(kBursts)->Unit(benchmark::kMicrosecond);
BENCHMARK(bare_send)->Iterations(kBursts)->Unit(benchmark::kMicrosecond);
// The work is done in other processes, so the wall clock counts and not this thread's CPU time.
BENCHMARK(mosquitto_pub)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_host::Server broker(
        {"mosquitto -c {folder}/conf",
         {{"conf", "user {user}\nlistener {port} 127.0.0.1\nallow_anonymous true\n"}}});
    // Set before the benchmarks run, as all three read it.
    g_port = broker.port();
    testing_inet::run(
        [] {
            testing_net::open_link();
            mqtt_init();
            testing_kernel::spawn("mqtt", 50, [] { mqtt_task([] {}); });
            benchmark::RunSpecifiedBenchmarks();
        },
        hw::ClockMode::kHost);
}
