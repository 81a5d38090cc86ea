// Requests of a module against the calls behind them, and an event's way to its callback and back.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "core/kernel/testing.h"
#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/testing.h"
#include "m2m/m2mb/rm/rm.h"
#include "platform/flash/files.h"
#include "platform/hw/reset.h"
#include "platform/modules/modules.h"

namespace {

constexpr std::uint32_t kReport = 0x10000;  // index of the module's report
constexpr std::uint32_t kModuleApi = 0x40000;

modules::Instance instance;
std::uint32_t ask;  // the module's function
std::uint32_t timer;
M2MB_RM_CLIENT_T* client;

std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
    if (index == kReport) {
        ask = p0;
        timer = p1;
        return 0;
    }
    const auto& record = *reinterpret_cast<const m2mb_data*>(p2);
    if (index == kModuleApi) client = reinterpret_cast<M2MB_RM_CLIENT_T*>(record.client);
    return dxi_module_request_hook(index, p0, p1, p2);
}

bool start_module() {
    std::ifstream in(MEASURED_IMAGE, std::ios::binary);
    const std::vector<char> image{std::istreambuf_iterator<char>(in), {}};
    modules::set_request_hook(serve);
    if (flash::replace(flash::Path("/measured.bin"), image.data(), image.size(),
                       {.missing = true}) != fs_error::kNone ||
        modules::load(instance, "measured", "/measured.bin") != kernel::kSuccess) {
        return false;
    }
    modules::start(instance);
    testing_kernel::sleep_ms(100);
    return ask != 0;
}

// Of records of that size: 2 bytes as the firmware has it, 1 byte to be widened.
void request(benchmark::State& state) {
    constexpr std::uint32_t kCalls = 1000;
    const auto size = static_cast<std::uint32_t>(state.range(0));
    for (auto _ : state) modules::call(instance.id, ask, {kCalls, size, 0, 0, 0}, nullptr);
    state.SetItemsProcessed(state.iterations() * kCalls);
}
BENCHMARK(request)->Arg(2)->Arg(1);

void direct_call(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(m2mb_os_getSysTickDuration_ms());
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(direct_call);

void event(benchmark::State& state) {
    M2MB_RM_IND_T payload{};
    payload.handle = timer;
    for (auto _ : state) {
        m2mb_rm_ind(M2MB_FAMILY_HWTMR, 0, &payload, sizeof payload, nullptr, 0, client);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(event);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const auto folder = std::filesystem::temp_directory_path() / "rm_bench";
    hw::flash_folder(folder);
    testing_kernel::run([] {
        testing_os::start();
        m2mb_os_register();
        m2mb_hwTmr_register();
        m2mb_rm_start();
        if (start_module()) benchmark::RunSpecifiedBenchmarks();
    });
    std::filesystem::remove_all(folder);
}
