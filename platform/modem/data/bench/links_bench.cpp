// Datagrams of 1400 bytes to a program of this computer: over a link, and from another socket for
// comparison.
#include <benchmark/benchmark.h>

#include "platform/modem/data/links.h"
#include "platform/modem/data/testing.h"

namespace {

using testing_data::Module;
using testing_data::Program;

const std::string kText(1400, 'x');
constexpr int kAtOnce = 50;

void over_a_link(benchmark::State& state) {
    hw::clock_mode(hw::ClockMode::kHost);
    Module module;
    Program program;
    modem::link_open(0, kWdsIpv4);
    const auto frame = testing_data::on_link(
        0, testing_data::udp_packet(modem::subnet_of_link(0),
                                    {modem::kGatewayHost, program.port(), 5000, kText}));
    for (auto _ : state) {
        for (int i = 0; i < kAtOnce; ++i) module.send(frame);
        for (int i = 0; i < kAtOnce; ++i) program.receive();
    }
    state.SetBytesProcessed(state.iterations() * kAtOnce * std::ssize(kText));
    modem::link_close(0, kWdsIpv4);
}
BENCHMARK(over_a_link);

void between_sockets(benchmark::State& state) {
    hw::clock_mode(hw::ClockMode::kHost);
    Program one, other;
    for (auto _ : state) {
        for (int i = 0; i < kAtOnce; ++i) one.send_to(other.port(), kText);
        for (int i = 0; i < kAtOnce; ++i) other.receive();
    }
    state.SetBytesProcessed(state.iterations() * kAtOnce * std::ssize(kText));
}
BENCHMARK(between_sockets);

}  // namespace
