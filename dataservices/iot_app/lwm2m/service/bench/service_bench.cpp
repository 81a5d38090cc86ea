// A block of a package, for an application that takes it, beside a read; and the list of a
// registration with few and with many objects of applications.
#include <benchmark/benchmark.h>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/service/service.h"

namespace {

using namespace lwm2m_client;

testing_client::Manager* server;

void read_lifetime(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(server->ask("get /1/0/1"));
}
BENCHMARK(read_lifetime)->Iterations(500);

void write_block(benchmark::State& state) {
    const std::string command = "put /5/0/0 42 " + std::string(512, 'x');
    int number = 0;
    const auto next = [&](coap_message& message) {
        coap_set_block1(&message, number++, true, 512);
    };
    lwm2m_handle handle;
    dxi_Net_LWM2M_Register_App(&handle);
    const lwm2m_id_info package{nullptr, 7, 5, 0, 0};
    const lwm2m_observe_info taken{1, &package};
    const auto take = [](lwm2m_handle, const lwm2m_data*, int*) {};
    dxi_Net_LWM2M_Observe_new(handle, take, &taken);
    for (auto _ : state) {
        if (!server->ask(command, next).starts_with("2.31")) state.SkipWithError("refused");
    }
    dxi_Net_LWM2M_DeRegister_App(handle);
}
BENCHMARK(write_block)->Iterations(500);

void list_objects(benchmark::State& state) {
    const EngineLock lock;
    lwm2m_handle handle;
    dxi_Net_LWM2M_Register_App(&handle);
    for (std::uint16_t id = 3300; id < 3300 + state.range(); ++id) {
        lwm2m_instance_info instance{};
        const lwm2m_data data{nullptr, id, 1, &instance};
        if (dxi_Net_LWM2M_Create_Object_Instance_new(handle, &data) != 0)
            state.SkipWithError("refused");
    }
    char text[kLwm2mLinkListSize];
    for (auto _ : state)
        object_getRegisterPayload(context(), context()->servers, text, sizeof text);
    dxi_Net_LWM2M_DeRegister_App(handle);
}
BENCHMARK(list_objects)->Arg(6)->Arg(60);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    lwm2m_service_connect();
    const auto measure = [](testing_client::Manager& running) {
        server = &running;
        benchmark::RunSpecifiedBenchmarks();
    };
    testing_client::run_managed(measure, {.config = "ACK_TIMEOUT=3000;"});
}
