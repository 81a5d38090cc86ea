// The USB modem port against the UART of the same image.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <vector>

#include "image/testing/module.h"

namespace {

using testing_image::Clock;
using testing_image::Line;

// Echo is off on both ports.
struct Module {
    // Members are initialised in this order: the folder has to exist before the image starts in
    // it, and the image has to run before its USB port is opened.
    testing_image::Folder folder;
    testing_image::Module module{folder, {.options = {"--usb", folder.path / "usb"}}};
    Line usb{folder.path / "usb/MDM"};
    Line& uart = module.line();

    Module() {
        for (Line* line : {&uart, &usb}) line->ask("ATE0");
    }
};

// Times one call of work. A false result goes to give_up before a duration is computed.
double seconds_of(const std::function<bool()>& work) {
    const auto begin = Clock::now();
    if (!work()) testing_host::give_up("no answer");
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Takes a copy because it sorts, and needs at least one time. Of an even number it gives the upper
// middle one: with 2000 times that is index 1000.
double median(std::vector<double> times) {
    std::ranges::sort(times);
    return times[times.size() / 2];
}

void usb_exchange(benchmark::State& state, const char* command) {
    Module both;
    std::vector<double> uart, usb;
    for (auto _ : state) {
        // Both ports are measured in the same iteration, so a change in the host's load meets
        // both. The benchmark's own time is therefore the sum, and the counters tell them apart.
        uart.push_back(seconds_of([&] { return both.uart.ask(command).ends_with("OK\r\n"); }));
        usb.push_back(seconds_of([&] { return both.usb.ask(command).ends_with("OK\r\n"); }));
    }
    state.counters["uart_median_us"] = median(uart) * 1e6;
    state.counters["usb_median_us"] = median(usb) * 1e6;
}

BENCHMARK_CAPTURE(usb_exchange, AT, "AT")->Iterations(2000)->UseRealTime();
BENCHMARK_CAPTURE(usb_exchange, forwarded, "AT+CSQ")->Iterations(1000)->UseRealTime();

void usb_data(benchmark::State& state) {
    Module both;
    std::string data;
    // Counting up makes lost or swapped parts visible. The loop ends at 10,000,002 bytes, behind
    // the number 1388888.
    for (unsigned n = 0; data.size() < 10'000'000; ++n) data += std::to_string(n) + ' ';
    for (auto _ : state) {
        for (const auto& [name, line] : {std::pair{"uart_s", &both.uart}, {"usb_s", &both.usb}}) {
            // The 11 bytes are CONNECT with a line break before and behind it. Nothing here ends
            // the data state afterwards, so each port is dialled once.
            line->talk("ATD*99#\r", 11);  // "CONNECT"
            state.counters[name] =
                seconds_of([&] { return line->talk(data, data.size()) == data; });
        }
    }
}

BENCHMARK(usb_data)->Iterations(1)->UseRealTime();

}  // namespace
