// Synchronous requests to a modem that answers at once, against the plain datagrams under them; and
// to a service as the modem has them, with its gap between messages.
#include <benchmark/benchmark.h>

#include <cstring>

// The benchmarks run in a thread of the kernel.
#include "core/kernel/bench/main.cpp"
#include "core/kernel/dxi/dxi.h"
#include "core/mproc/ipc_router/nsocket.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/client.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/node/service.h"

namespace {

constexpr std::uint32_t kService = 2;

// Says yes to everything.
struct Modem : modem::Port {
    Modem() { announce({kService, 0}); }
    void received(ipc::Address from, std::span<const std::uint8_t> request) override {
        std::uint8_t answer[] = {1, 0, 0, 0, 0, 11, 0, 2, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        std::memcpy(answer + 1, request.data() + 1, 4);  // transaction and message
        send(from, answer);
    }
};

void start() {
    static bool started = [] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        return ipc_router_init() == 0 && pcx_fw_init() == 0;
    }();
    benchmark::DoNotOptimize(started);
}

void requests(benchmark::State& state) {
    start();
    Modem modem;
    pcx_client_handle client = nullptr;
    pcx_client_init_instance(kDmsService, kPcxAnyInstance, nullptr, nullptr, nullptr, 1000,
                             &client);
    dms_enter_psm_req request{1, 600, 1, 1};
    pcx_result_resp response;
    for (auto _ : state) {
        if (pcx_client_send_msg_sync(client, kDmsEnterPsm, &request, sizeof request, &response,
                                     sizeof response, 1000) != kPcxOk) {
            state.SkipWithError("no answer");
        }
    }
    state.SetItemsProcessed(state.iterations());
    pcx_client_release(client);
}
BENCHMARK(requests);

void datagrams(benchmark::State& state) {
    start();
    Modem modem;
    testing_kernel::sleep_ms(10);
    const int socket = nsocket(kFamilyIpc, kSocketDatagram);
    ipc_socket_address server;
    ngetaddrinfo(kService, 0, &server);
    nconnect(socket, &server, sizeof server);
    std::uint8_t bytes[18] = {};
    for (auto _ : state) {
        nsend(socket, bytes, sizeof bytes, 0);
        if (nrecv(socket, bytes, sizeof bytes, 0) != sizeof bytes) state.SkipWithError("no answer");
    }
    state.SetItemsProcessed(state.iterations());
    nclose(socket);
}
BENCHMARK(datagrams);

struct Dms : modem::Service {
    Dms() : Service(kDmsService) {
        on(kDmsGetOperatingMode, [](dms_get_operating_mode_resp& out) { out.mode = kDmsOnline; });
        up();
    }
};

void requests_to_a_service(benchmark::State& state) {
    hw::clock_mode(hw::ClockMode::kHost);
    start();
    Dms service;
    pcx::Client client;
    if (client.open(kDmsService, 1000) != kPcxOk) return state.SkipWithError("no service");
    dms_get_operating_mode_resp response;
    for (auto _ : state) {
        if (client.ask(kDmsGetOperatingMode, &response, 1000) != kPcxOk) {
            state.SkipWithError("no answer");
        }
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(requests_to_a_service)->UseRealTime();

}  // namespace
