// The image by itself: how soon it answers, how often it wakes without work, and its memory.
#include <benchmark/benchmark.h>

#include <fstream>
#include <string>
#include <thread>

#include "core/power/sleep/sleep.h"
#include "image/testing/living.h"

namespace {

using namespace std::chrono_literals;
using testing_image::Clock;

// From the program's start, on the folder of an earlier start.
void start_to_first_ok(benchmark::State& state) {
    const testing_image::Folder folder;
    const auto start = [&] {
        const auto begin = Clock::now();
        testing_image::Module module(folder);
        if (!module.ask("AT").ends_with("OK\r\n")) state.SkipWithError("no answer");
        return std::chrono::duration<double>(Clock::now() - begin).count();
    };
    start();
    for (auto _ : state) state.SetIterationTime(start());
}
BENCHMARK(start_to_first_ok)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);

// A line of the process's status, such as "VmRSS".
double status(pid_t program, const std::string& name) {
    std::ifstream lines("/proc/" + std::to_string(program) + "/status");
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(name + ':')) return std::stod(line.substr(name.size() + 1));
    }
    return 0;
}

void idle(benchmark::State& state) {
    const testing_image::Folder folder;
    testing_image::Module module(folder);
    module.ask("AT");
    std::this_thread::sleep_for(20s);  // what the start leaves to do
    const auto waits = [&] { return status(module.id(), "voluntary_ctxt_switches"); };
    const double before = waits();
    for (auto _ : state) std::this_thread::sleep_for(20s);
    state.counters["wakeups_per_second"] = (waits() - before) / 20;
    state.counters["resident_MB"] = status(module.id(), "VmRSS") / 1024;
}
BENCHMARK(idle)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

// How often the chip has slept without its crystal, and was woken up.
std::uint32_t wakeups() {
    const SleepCrystalCounts counts = sleep_crystal_counts();
    return counts.at_full_voltage + counts.at_minimum_voltage;
}

// Beside an application that waits, and with both LwM2M clients registered. On the virtual clock,
// as the host would also see the waits of the devices that it stands in for.
void idle_while_registered(benchmark::State& state) {
    constexpr std::uint32_t kSettleMs = 120'000, kSeconds = 600;
    const testing_image::Folder folder;
    scripted::Manager agent_server("module", "secret", "3/0/14", {"+01:00"});
    scripted::Manager client_server("me", "0123456789abcdef", "1/0/5", {"86400"});
    testing_image::install(folder, {HELLO_IMAGE});
    testing_image::install_agent(folder, agent_server.port(), 3600);
    testing_image::install_client(folder, client_server.port(), 3600, "0123456789abcdef");
    std::optional<testing_uart::Host> uart;
    std::uint32_t count = 0;
    const auto live = [&] {
        testing_kernel::sleep_ms(kSettleMs);
        const std::uint32_t before = wakeups();
        testing_kernel::sleep_ms(kSeconds * 1000);
        count = wakeups() - before;
    };
    for (auto _ : state) testing_image::live_in(folder, uart, live, false);
    if (agent_server.registrations == 0 || client_server.registrations == 0) {
        state.SkipWithError("not registered");
    }
    state.counters["wakeups_per_second"] = double(count) / kSeconds;
}
BENCHMARK(idle_while_registered)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
