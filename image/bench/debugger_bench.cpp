// A single step beside the plainest question, on the debugger's port of the running image.
#include <benchmark/benchmark.h>

#include <numeric>

#include "image/testing/module.h"

namespace {

// Gives the reply that ends with `last`, without its frame.
std::string ask(testing_image::Line& line, const std::string& packet, std::string_view last) {
    char sum[3];
    std::snprintf(sum, sizeof sum, "%02x", std::accumulate(packet.begin(), packet.end(), 0) & 0xFF);
    const std::string all = line.talk_until('$' + packet + '#' + sum, [&](const std::string& text) {
        const std::size_t end = text.find('#', text.find(last));
        return end != text.npos && text.size() >= end + 3;
    });
    return all.substr(all.rfind('$') + 1, all.rfind('#') - all.rfind('$') - 1);
}

void debugger(benchmark::State& state, const char* packet, const char* reply) {
    const testing_image::Folder folder;
    testing_image::install(folder, {COUNTER_IMAGE});
    const auto port = folder.path / "gdb";
    const testing_image::Module module(folder, {.options = {"--gdb", "pty:" + port.string()}});
    testing_image::Line line(port);
    if (!module.logs("instance record")) return state.SkipWithError("no module");
    const std::string pc = ask(line, "?", "$T05").substr(6, 8);
    char jump_to_itself[24];
    std::snprintf(jump_to_itself, sizeof jump_to_itself, "M%x,2:ebfe",
                  __builtin_bswap32(std::stoul(pc, nullptr, 16)));
    ask(line, jump_to_itself, "$OK");
    for (auto _ : state) ask(line, packet, reply);
}
BENCHMARK_CAPTURE(debugger, question, "qC", "$QC")->Iterations(2000)->UseRealTime();
BENCHMARK_CAPTURE(debugger, step, "s", "$T05")->Iterations(2000)->UseRealTime();

}  // namespace
