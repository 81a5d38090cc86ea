// A module's download from nginx through this family (/1), through the platform's socket requests
// (/0), and the same by curl. A call that does no work (/1) beside one of the os family (/0).
#include <benchmark/benchmark.h>

#include "core/kernel/module/module.h"
#include "dataservices/netservice/inet/testing.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/socket/family/family.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/testing/server.h"

namespace {

constexpr std::uint32_t kReport = 0x10000;  // index of the module's report
constexpr std::uint32_t kFileSize = 16 << 20;

std::uint32_t module_id, download_function, idle_function;
std::uint16_t web_port;

std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
    if (index != kReport) return dxi_module_request_hook(index, p0, p1, p2);
    download_function = p0;
    idle_function = p1;
    return 0;
}

void download(benchmark::State& state) {
    for (auto _ : state) {
        std::uint32_t bytes = 0;
        modules::call(module_id, download_function,
                      {std::uint32_t(state.range(0)), web_port, 0, 0, 0}, &bytes);
        if (bytes < kFileSize) state.SkipWithError("the download is short");
    }
    state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(download)->Arg(0)->Arg(1)->UseRealTime()->MinTime(2);

void download_by_curl(benchmark::State& state) {
    for (auto _ : state) {
        testing_host::shell("curl -sf --noproxy '*' -o /dev/null http://127.0.0.1:" +
                            std::to_string(web_port) + "/file");
    }
    state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(download_by_curl)->UseRealTime();

void call_without_work(benchmark::State& state) {
    constexpr std::uint32_t kCalls = 1000;
    for (auto _ : state) {
        modules::call(module_id, idle_function, {std::uint32_t(state.range(0)), kCalls, 0, 0, 0},
                      nullptr);
    }
    state.SetItemsProcessed(state.iterations() * kCalls);
}
BENCHMARK(call_without_work)->Arg(0)->Arg(1);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_host::Server web(testing_host::nginx());
    web.put("www/file", testing_inet::pattern(kFileSize));
    web_port = web.port();
    hw::clock_mode(hw::ClockMode::kHost);
    testing_inet::fill_hooks();
    testing_m2mb::run({.starts = {kron_txm_module_manager, testing_net::start_stack,
                                  m2mb_os_register, m2mb_socket_register}},
                      [] {
                          testing_net::open_link();
                          modules::set_request_hook(serve);
                          const testing_m2mb::Module module(DOWNLOADER_IMAGE);
                          testing_kernel::sleep_ms(100);
                          module_id = module.instance.id;
                          benchmark::RunSpecifiedBenchmarks();
                      });
}
