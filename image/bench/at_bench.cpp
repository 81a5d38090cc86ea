// An exchange with the module against the same with a program that returns what it gets, both on a
// pseudo-terminal.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "image/testing/module.h"

namespace {

using testing_image::Clock;
using testing_image::Line;
using testing_image::Program;

struct Echo {
    const int terminal = ::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
    const bool is_open = ::grantpt(terminal) == 0 && ::unlockpt(terminal) == 0;
    Line line{terminal};
    Program program = Program({"cat"}, {.terminal = ::ptsname(terminal)});

    std::string talk(std::string_view typed, std::size_t expected) {
        return line.talk(typed, expected);
    }
    pid_t id() const { return program.id(); }
};

// Echo off, and past the module's start.
struct Module {
    testing_image::Folder folder;
    testing_image::Module module{folder};

    Module() {
        talk("ATE0\r", 11);
        talk("AT\r", 6);
    }
    std::string talk(std::string_view typed, std::size_t expected) {
        return module.talk(typed, expected);
    }
    pid_t id() const { return module.id(); }
};

template <typename Other>
void exchange(benchmark::State& state, std::string_view typed, std::size_t expected) {
    Other other;
    std::vector<double> times;
    for (auto _ : state) {
        const auto begin = Clock::now();
        if (other.talk(typed, expected).size() < expected) return state.SkipWithError("no answer");
        times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - begin).count());
    }
    std::ranges::sort(times);
    state.counters["median_us"] = times[times.size() / 2];
    state.counters["p99_us"] = times[times.size() * 99 / 100];
}

void exchange_with_echo(benchmark::State& state, std::string_view typed, std::size_t expected) {
    exchange<Echo>(state, typed, expected);
}
void exchange_with_module(benchmark::State& state, std::string_view typed, std::size_t expected) {
    exchange<Module>(state, typed, expected);
}

BENCHMARK_CAPTURE(exchange_with_echo, AT, "AT\r", 3)->Iterations(10'000)->UseRealTime();
BENCHMARK_CAPTURE(exchange_with_module, AT, "AT\r", 6)->Iterations(10'000)->UseRealTime();
BENCHMARK_CAPTURE(exchange_with_module, registered, "AT+IFC=?\r", 27)
    ->Iterations(1000)
    ->UseRealTime();
BENCHMARK_CAPTURE(exchange_with_module, forwarded, "AT+CGMM\r", 15)
    ->Iterations(1000)
    ->UseRealTime();

BENCHMARK_CAPTURE(exchange_with_module, signal, "AT+CSQ\r", 21)->Iterations(1000)->UseRealTime();

constexpr std::size_t kData = 10'000'000;

double processor_ms(pid_t program) {
    double nanoseconds = 0;
    std::ifstream("/proc/" + std::to_string(program) + "/schedstat") >> nanoseconds;
    return nanoseconds / 1e6;
}

template <typename Other>
void pass_data(benchmark::State& state, std::string_view start) {
    Other other;
    other.talk(start, start.empty() ? 0 : 11);  // "CONNECT"
    const std::string data(kData, 'x');
    const double before = processor_ms(other.id());
    for (auto _ : state) {
        if (other.talk(data, kData).size() < kData) return state.SkipWithError("data lost");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * kData));
    state.counters["processor_ms_per_MB"] = (processor_ms(other.id()) - before) / (kData / 1e6);
}

void data_to_echo(benchmark::State& state) { pass_data<Echo>(state, ""); }
void data_to_module(benchmark::State& state) { pass_data<Module>(state, "ATD*99#\r"); }

BENCHMARK(data_to_echo)->Iterations(1)->UseRealTime();
BENCHMARK(data_to_module)->Iterations(1)->UseRealTime();

}  // namespace
