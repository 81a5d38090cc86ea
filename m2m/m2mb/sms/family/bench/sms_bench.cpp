// Messages that are passed through and acknowledged: by a module, and by a plain client of the
// modem.
#include <benchmark/benchmark.h>

#include "core/kernel/signals.h"
#include "core/mproc/pcx/client.h"
#include "m2m/m2mb/sms/family/family.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/modem/idl/wms.h"

namespace {

constexpr std::uint32_t kAcknowledged = 0x10000;  // index of the module's report
kron_signal_t acknowledged;
pcx::Client* plain;

std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
    return index == kAcknowledged ? kron_signal_set(&acknowledged, 1)
                                  : dxi_module_request_hook(index, p0, p1, p2);
}

void receive(benchmark::State& state) {
    for (auto _ : state) {
        testing_m2mb::script("sms 123 hello");
        kron_signal_wait(&acknowledged, 1, kSignalClear);
    }
}

void by_module(benchmark::State& state) {
    const testing_m2mb::Module module(RECEIVER_IMAGE);
    testing_kernel::sleep_ms(100);
    receive(state);
}
BENCHMARK(by_module)->Iterations(1000);

void acknowledge(pcx_client_handle client, std::uint32_t message, void* buffer,
                 std::uint32_t length, void*) {
    static wms_acknowledge_resp response;
    wms_event_report_ind report{};
    if (pcx::decode(client, message, buffer, length, &report) != kPcxOk) return;
    wms_acknowledge_req request{};
    request.acknowledgement = {report.passed.transaction, kWmsMode3gpp, 1};
    const auto done = [](auto...) { kron_signal_set(&acknowledged, 1); };
    if (plain->send(kWmsAcknowledge, request, &response, done, nullptr) != kPcxOk) std::abort();
}

void by_plain_client(benchmark::State& state) {
    pcx::Client client;
    plain = &client;
    pcx_result_resp response;
    if (client.open(kWmsService, 1000, acknowledge) != kPcxOk ||
        client.ask(kWmsEventReport, wms_event_report_req{1, 1, 0, 0, 0, 0}, &response, 1000) != 0) {
        return state.SkipWithError("no service");
    }
    receive(state);
}
BENCHMARK(by_plain_client)->Iterations(1000);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    testing_m2mb::run({.modem = true, .starts = {m2mb_sms_register}}, [] {
        kron_signal_init(&acknowledged);
        modules::set_request_hook(serve);
        testing_m2mb::script("set sms passed");
        benchmark::RunSpecifiedBenchmarks();
    });
}
