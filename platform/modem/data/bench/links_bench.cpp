// Datagrams of 1400 bytes to a program of this computer: over a link, and from another socket for
// comparison. Then datagrams from such a program, beside a thread that computes.
#include <benchmark/benchmark.h>
#include <sys/wait.h>

#include <chrono>
#include <thread>

#include "platform/hw/processor.h"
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
        0, testing_data::udp_packet(modem::link_subnet(0),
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

// A thousand datagrams in a second, while the processor is never idle. It makes a kernel call every
// 100 microseconds.
void beside_a_computing_thread(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    using namespace std::chrono_literals;
    constexpr int kSent = 1000;
    hw::clock_mode(hw::ClockMode::kHost);
    Module module;
    Program program;
    modem::link_open(0, kWdsIpv4);
    module.send(testing_data::on_link(
        0, testing_data::udp_packet(modem::link_subnet(0),
                                    {modem::kGatewayHost, program.port(), 5000, "start"})));
    program.receive();

    std::vector<double> delays;
    for (auto _ : state) {
        const auto begin = Clock::now();
        const pid_t sender = ::fork();
        if (sender == 0) {
            for (int i = 0; i < kSent; ++i) {
                std::this_thread::sleep_until(begin + i * 1ms);
                program.answer(kText);
            }
            ::_exit(0);
        }
        hw::take_interrupts();
        while (Clock::now() < begin + kSent * 1ms + 50ms) {
            for (const auto end = Clock::now() + 100us; Clock::now() < end;) continue;
            if (hw::processor.attention) hw::take_interrupts();
            for (; !modem::mux_peek().empty(); modem::mux_drop()) {
                const auto delay = Clock::now() - (begin + delays.size() * 1ms);
                delays.push_back(std::chrono::duration<double, std::micro>(delay).count());
            }
        }
        ::waitpid(sender, nullptr, 0);
    }
    state.counters["arrived"] = static_cast<double>(delays.size());
    std::ranges::sort(delays);
    if (!delays.empty()) state.counters["median_delay_us"] = delays[delays.size() / 2];
    modem::link_close(0, kWdsIpv4);
}
BENCHMARK(beside_a_computing_thread)->Iterations(1)->UseRealTime();

}  // namespace
