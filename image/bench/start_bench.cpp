// The image by itself: how soon it answers, how often it wakes without work, and its memory.
#include <benchmark/benchmark.h>

#include <fstream>
#include <string>
#include <thread>

#include "image/testing/module.h"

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
    std::this_thread::sleep_for(10s);  // what the start leaves to do
    const auto waits = [&] { return status(module.id(), "voluntary_ctxt_switches"); };
    const double before = waits();
    for (auto _ : state) std::this_thread::sleep_for(20s);
    state.counters["wakeups_per_second"] = (waits() - before) / 20;
    state.counters["resident_MB"] = status(module.id(), "VmRSS") / 1024;
}
BENCHMARK(idle)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
