// Data mode on a UART that the bridge has: plain, and in a channel of its multiplexer. The peer of
// the first is `data_to_module`, the peer of the second is the first.
#include <benchmark/benchmark.h>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/module.h"

namespace {

using namespace testing_cmux;

constexpr std::size_t kData = 10'000'000;

struct Host {
    static const testing_image::Folder& with_map(const testing_image::Folder& folder) {
        testing_image::put(folder, "nv/item_files/rdm_map", "8 1\n");
        return folder;
    }
    Host() {
        for (std::size_t i = 0; i < kData; ++i) data[i] = char(i * 7 + i / 251);
        if (!module.knows("AT+CMUX=?")) testing_host::give_up("no +CMUX");
    }
    std::string connect(const std::string& typed) {
        return module.line().talk_until(typed, [](const std::string& text) {
            return text.find("CONNECT") != std::string::npos;
        });
    }

    testing_image::Folder folder;
    testing_image::Module module{with_map(folder)};
    std::string data = std::string(kData, 0);
};

void data_on_bridged_port(benchmark::State& state) {
    Host host;
    host.connect("ATD*99#\r");
    std::string returned;
    for (auto _ : state) returned = host.module.talk(host.data, kData);
    if (returned != host.data) return state.SkipWithError("data lost");
    state.SetBytesProcessed(kData);
}

void data_on_bridged_channel(benchmark::State& state) {
    const auto size = std::size_t(state.range(0));
    Host host;
    host.module.ask("AT+CMUX=0,0,1," + std::to_string(size));
    Demultiplexer heard;
    heard.take(host.connect(sabm(0) + sabm(1) + uih(1, "ATD*99#\r")));
    heard.data[1].clear();
    std::string frames;
    for (std::size_t i = 0; i < kData; i += size) frames += uih(1, host.data.substr(i, size));

    std::size_t sorted = 0;
    for (auto _ : state) {
        host.module.line().talk_until(frames, [&](const std::string& text) {
            heard.take(std::string_view(text).substr(std::exchange(sorted, text.size())));
            return heard.data[1].size() >= kData;
        });
    }
    if (heard.data[1] != host.data) return state.SkipWithError("data lost");
    state.SetBytesProcessed(kData);
}

BENCHMARK(data_on_bridged_port)->Iterations(1)->UseRealTime();
BENCHMARK(data_on_bridged_channel)->Arg(1500)->Arg(31)->Iterations(1)->UseRealTime();

}  // namespace
