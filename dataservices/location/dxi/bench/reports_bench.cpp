// From the modem's position report to a module's tracking callback, beside the same indication to a
// bare client of the modem that decodes it.
#include <benchmark/benchmark.h>

#include <chrono>

#include "core/mproc/pcx/client.h"
#include "dataservices/location/dxi/testing_module.h"

namespace {

using namespace testing_location;
using Clock = std::chrono::steady_clock;

Clock::time_point last_arrival;
int arrivals;

void arrived() {
    last_arrival = Clock::now();
    ++arrivals;
}

// Reading the script's step is no part of the time.
void measure(benchmark::State& state, int receivers) {
    loc_position_ind report{};
    report.latitude_present = report.longitude_present = report.accuracy_present =
        report.utc_ms_present = 1;
    sleep_ms(1000);
    for (auto _ : state) {
        arrivals = 0;
        send(kLocPosition, report);
        const auto start = Clock::now();
        sleep_ms(20);
        if (arrivals != receivers || last_arrival < start)
            return state.SkipWithError("not delivered");
        state.SetIterationTime(std::chrono::duration<double>(last_arrival - start).count());
    }
}

void bare_client(benchmark::State& state) {
    const auto decode = [](pcx_client_handle from, std::uint32_t id, void* bytes,
                           std::uint32_t length, void*) {
        loc_position_ind report;
        if (pcx::decode(from, id, bytes, length, &report) == kPcxOk) arrived();
    };
    pcx::Client client;
    pcx_result_resp response;
    if (client.open(kLocService, 1000, decode) != kPcxOk ||
        client.ask(kLocRegisterEvents, loc_register_events_req{}, &response, 1000) != kPcxOk) {
        return state.SkipWithError("no modem");
    }
    measure(state, 1);
}
BENCHMARK(bare_client)->UseManualTime()->Iterations(3000)->Unit(benchmark::kMicrosecond);

void module_clients(benchmark::State& state) {
    constexpr std::uint32_t kNeverMs = 100'000'000;
    Module module;
    module.on_call = [&] {
        arrived();
        module.calls.clear();
    };
    for (int i = 0; i < state.range(0); ++i) {
        if (module.init(48, Module::kTracking) + module.set_buffer() + module.track(kNeverMs) !=
            0) {
            return state.SkipWithError("no session");
        }
    }
    measure(state, state.range(0));
}
BENCHMARK(module_clients)
    ->Arg(1)
    ->Arg(20)
    ->UseManualTime()
    ->Iterations(3000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    const testing_flash::Folder folder;
    if (!modem::start()) return 1;
    testing_kernel::run([] {
        start_for_modules();
        benchmark::RunSpecifiedBenchmarks();
    });
}
