// Data mode through a channel of the multiplexer. Its peer is `data_to_module`: the same line
// without it.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/module.h"

namespace {

using namespace testing_cmux;
using testing_image::Clock;

constexpr std::size_t kData = 10'000'000, kFrame = 127, kUnderWay = 4096;

// Channel 1 takes commands, channel 2 is in data mode.
struct Host {
    Host() {
        for (std::size_t i = 0; i < kData; ++i) data[i] = char(i * 7 + i / 251);
        if (!module.knows("AT+CMUX=?")) testing_host::give_up("no +CMUX");
        module.ask("AT+CMUX=0");
        exchange(sabm(0) + sabm(1) + sabm(2) + msc(1, kReady) + msc(2, kReady) +
                 uih(2, "ATD*99#\r"));
        while (!heard.data[2].ends_with("CONNECT\r\n") && exchange("")) {
        }
        heard.data[2].clear();
    }

    // Sends all, and waits for anything. False: nothing has come.
    bool exchange(const std::string& frames) {
        module.line().send(frames);
        const std::string bytes = module.talk("", 1);
        heard.take(bytes);
        return !bytes.empty() && heard.is_sound;
    }
    bool pass_data() {
        std::string frames;
        while (sent < kData && heard.takes_data[2] &&
               sent + kFrame <= heard.data[2].size() + kUnderWay) {
            frames += uih(2, std::string_view(data).substr(sent, kFrame));
            sent += kFrame;
        }
        return heard.data[2].size() < kData && exchange(frames);
    }

    testing_image::Folder folder;
    testing_image::Module module{folder};
    Demultiplexer heard;
    std::string data = std::string(kData, 0);
    std::size_t sent = 0;
};

void data_through_channel(benchmark::State& state) {
    Host host;
    for (auto _ : state) {
        while (host.pass_data()) {
        }
    }
    if (host.heard.data[2] != host.data) return state.SkipWithError("data lost");
    state.SetBytesProcessed(kData);
}

void exchange_beside_busy_channel(benchmark::State& state) {
    Host host;
    std::vector<double> times;
    for (auto _ : state) {
        const auto begin = Clock::now();
        host.heard.data[1].clear();
        host.module.line().send(uih(1, "AT\r"));
        while (!host.heard.data[1].ends_with("OK\r\n")) {
            if (!host.pass_data()) return state.SkipWithError("no answer");
        }
        times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - begin).count());
    }
    std::ranges::sort(times);
    state.counters["median_us"] = times[times.size() / 2];
    state.counters["p99_us"] = times[times.size() * 99 / 100];
}

BENCHMARK(data_through_channel)->Iterations(1)->UseRealTime();
BENCHMARK(exchange_beside_busy_channel)->Iterations(500)->UseRealTime();

}  // namespace
