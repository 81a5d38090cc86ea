// A module's read of the IMEI, beside the bare exchange of that message with the modem.
#include <benchmark/benchmark.h>

#include <fstream>

#include "core/kernel/module/module.h"
#include "core/mproc/pcx/client.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/dss/testing.h"
#include "platform/flash/files.h"
#include "platform/modem/idl/dms.h"

namespace {

constexpr int kBatch = 1000;
enum : std::uint32_t { kGo = 1, kDone = 2 };

kron_signal_t turn;
bool has_failed;

std::int32_t next_batch(const dxi::Request& request) {
    has_failed = request.words[0] != 0;
    kron_signal_set(&turn, kDone);
    kron_signal_wait(&turn, kGo, kSignalClear);
    return kBatch;
}

void by_a_module(benchmark::State& state) {
    while (state.KeepRunningBatch(kBatch)) {
        kron_signal_set(&turn, kGo);
        kron_signal_wait(&turn, kDone, kSignalClear);
    }
    if (has_failed) state.SkipWithError("a read has failed");
}
BENCHMARK(by_a_module);

void bare_exchange(benchmark::State& state) {
    pcx::Client dms;
    dms_serial_numbers_resp response;
    std::int32_t result = dms.open(kDmsService, 1000);
    for (auto _ : state) result |= dms.ask(kDmsGetSerialNumbers, &response, 10'000);
    if (result != kPcxOk) state.SkipWithError("no answer");
}
BENCHMARK(bare_exchange);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    modules::set_request_hook(kron_dxi_dispatch);
    testing_dss::run([] {
        kron_signal_init(&turn);
        kron_txm_module_manager();
        register_dxi_device_info_txm2();
        kron_dxi_register(dxi::kReservedIds, dxi::handler<next_batch>);
        std::ifstream file(READER_IMAGE, std::ios::binary);
        const std::vector<char> image(std::istreambuf_iterator<char>(file), {});
        static modules::Instance instance;
        ASSERT_EQ(flash::replace(flash::Path("/reader.bin"), image.data(), image.size(),
                                 {.missing = true}),
                  fs_error::kNone);
        ASSERT_EQ(modules::load(instance, "reader", "/reader.bin"), kernel::kSuccess);
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        kron_signal_wait(&turn, kDone, kSignalClear);
        benchmark::RunSpecifiedBenchmarks();
    });
}
