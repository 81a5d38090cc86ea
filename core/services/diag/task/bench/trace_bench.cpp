// A software event beside a debug message, and the modem's packets on their way to the host beside
// the firmware's own.
#include <benchmark/benchmark.h>

#include "core/buses/sio/byte_port.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/debugtrace/control/testing.h"
#include "core/services/diag/log/log.h"
#include "core/services/diag/task/testing.h"
#include "core/services/msg/msg.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/idl/diag.h"

namespace {

using namespace testing_diag;

constexpr msg_const_rec kWanted{1, 65, 8, "%u %u", "bench.cpp"};
constexpr msg_const_rec kRefused{1, 66, 8, "%u %u", "bench.cpp"};
constexpr int kAtOnce = 200;
constexpr std::size_t kPacket = 64;

void message_refused(benchmark::State& state) {
    for (auto _ : state) msg_send_2(&kRefused, 12, 0x102);
}
BENCHMARK(message_refused);

void event_off(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(tracer_swevent_data(2, {12, 0x102}));
}
BENCHMARK(event_off);

// Gives the number of packets that the host has received.
std::int64_t let_them_leave() {
    testing_kernel::sleep_ms(10);
    return std::ranges::count(std::exchange(host.received, {}), kDiagLinkFlag);
}

void message_into_the_ring(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < kAtOnce; ++i) msg_send_2(&kWanted, 12, 0x102);
        state.PauseTiming();
        let_them_leave();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kAtOnce);
}
BENCHMARK(message_into_the_ring);

void event_on(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < kAtOnce; ++i) tracer_swevent_data(3, {12, 0x102});
    }
    state.SetItemsProcessed(state.iterations() * kAtOnce);
}
BENCHMARK(event_on);

void own_packets(benchmark::State& state) {
    std::int64_t received = 0;
    for (auto _ : state) {
        for (int i = 0; i < kAtOnce; ++i) {
            if (void* record = log_alloc(0x1001, kPacket - 4)) log_commit(record);
        }
        received += let_them_leave();
    }
    state.SetItemsProcessed(received);
}
BENCHMARK(own_packets);

void forwarded_packets(benchmark::State& state) {
    std::vector<std::uint8_t> frames;
    for (int i = 0; i < kAtOnce; ++i) {
        frames.insert(frames.end(), {kDiagLinkFlag, kDiagLinkVersion, kPacket, 0});
        frames.insert(frames.end(), kPacket, 16);
        frames.push_back(kDiagLinkFlag);
    }
    std::int64_t received = 0;
    for (auto _ : state) {
        modem::channel(kDiagLinkData).modem.write(frames);
        received += let_them_leave();
    }
    state.SetItemsProcessed(received);
}
BENCHMARK(forwarded_packets);

void start_channels() {
    modem::channel(kDiagLinkData).modem.attach([](void*) {}, nullptr);
    sio::byte_ports_init();
    smd_register();
    testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
}

void measure() {
    testing_trace::start();
    dbgss_control_set_sink(kDbgssSinkRam);
    dbgss_control_set_source(true);
    tracer_set_swevent(3, 1);
    tracer_set_output(1);
    answer(framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00")));
    answer(framed(bytes("73 04 00 00 01 00 00 00")));
    benchmark::RunSpecifiedBenchmarks();
}

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    devices = testing_trace::kDevices;
    run(measure, start_channels);
}
