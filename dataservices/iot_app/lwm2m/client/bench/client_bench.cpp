// A server's read, beside that of a bare CoAP session which answers from its callback; and the step
// over 20 and 200 observed resources.
#include <benchmark/benchmark.h>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"

namespace {

using namespace lwm2m_client;
using testing_coap::Peer;

// Times reads over the simulated network and the engine's step in memory. The main function makes
// a peer the client's server, starts the client under the host's clock and runs the benchmarks in
// there, so that all of them find a registered client and its context. Both read benchmarks share
// one timing loop, which makes their results comparable; the second brings a peer and a session of
// its own.
constexpr int kBatch = 1000;
constexpr std::uint16_t kCounters = 99;  // an object with as many resources as are asked for

Peer* manager;

// Sends a whole batch at once and then one read of another resource, whose answer 101 cannot be
// taken for the lifetime 86400. When that one arrives the batch is through. A round thus has 1001
// reads, of which 1000 are counted.
void time_reads(benchmark::State& state, Peer& peer) {
    std::string commands;
    for (int i = 0; i < kBatch; ++i) commands += "get /1/0/1\n";
    while (state.KeepRunningBatch(kBatch)) {
        peer.say(commands + "get /1/0/0");
        if (peer.next_line("answer 2.05 101").empty()) state.SkipWithError("no answer");
        peer.take_lines();
    }
}

void read_of_the_client(benchmark::State& state) { time_reads(state, *manager); }
BENCHMARK(read_of_the_client)->UseRealTime()->MinTime(2);

// Tells the two paths apart by their third segment, so a request needs at least three: /1/0/0
// gives 101, which ends a batch, and the others give 86400. The acknowledgement carries the
// answer, and so needs the request's number and token. Both messages are freed here.
std::uint8_t answer_at_once(coap_session_id session, coap_message* request, void*) {
    const std::string_view value = request->uri_path->next->next->view() == "0" ? "101" : "86400";
    coap_message* response = nullptr;
    dxi_Coap_Init_Message(session, &response, coap::kAcknowledgement, coap::kContent);
    response->id = request->id;
    coap_set_token(response, request->token.bytes, request->token.length);
    dxi_Coap_Set_Payload(session, response, value.data(), value.size());
    const coap_send_parameters parameters{};
    dxi_Coap_Send_Message(session, response, &parameters);
    dxi_Coap_Free_Message(session, response);
    return dxi_Coap_Free_Message(session, request);
}

void read_of_a_bare_session(benchmark::State& state) {
    Peer peer;
    peer.pause = manager->pause;
    coap_session_id session = 0;
    const coap_session_config config{nullptr, 4, 2, 1.5, 100, 60, answer_at_once};
    dxi_Coap_Create_Session(&session, &config);
    coap_connection_request connection{};
    connection.family = sock::kInet;
    connection.local_address = "10.0.2.15";
    connection.peer_address = "10.0.2.2";
    connection.peer_port = peer.port();
    dxi_Coap_Create_Connection(session, &connection);
    coap_message* hello = nullptr;
    dxi_Coap_Init_Message(session, &hello, coap::kConfirmable, coap::kPost);
    coap_set_uri_path(hello, "/rd");
    const coap_send_parameters parameters{};
    dxi_Coap_Send_Message(session, hello, &parameters);
    // One answered read before the clock runs keeps the setting up of the session out of the
    // result.
    peer.ask("get /1/0/1");
    time_reads(state, peer);
    dxi_Coap_Destroy_Session(session);
}
BENCHMARK(read_of_a_bare_session)->UseRealTime()->MinTime(2);

void step_over_resources(benchmark::State& state) {
    // The client's own thread uses the same context, so the lock is held until the object is out
    // of it again.
    const EngineLock lock;
    lwm2m_instance instance{};
    lwm2m_object object{};
    object.id = kCounters;
    object.instances = &instance;
    object.read = [](std::uint16_t, int*, lwm2m_value** values, lwm2m_object*, std::uint16_t,
                     lwm2m_server*) -> std::uint8_t {
        value_set_int(0, *values);
        return coap::kContent;
    };
    context()->objects = lwm2m_idlist_add(context()->objects, &object);
    for (int resource = 0; resource < state.range(0); ++resource) {
        const lwm2m_uri path = path_of(kCounters, 0, resource);
        prv_getWatcher(context(), &path, context()->servers)->is_active = true;
    }
    for (auto _ : state) {
        std::uint32_t timeout_s = 5;
        observe_step(context(), lwm2m_gettime(), &timeout_s);
    }
    // The instance and the object live on this stack. They have to leave the context before the
    // function ends, and the next run, with 200 resources, adds the same number 99 anew.
    delete_all_observations(context());
    context()->objects = lwm2m_idlist_remove(context()->objects, kCounters, nullptr);
}
BENCHMARK(step_over_resources)->Arg(20)->Arg(200);

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    Peer peer;
    peer.pause = [] { testing_kernel::sleep_ms(10); };
    manager = &peer;
    testing_client::run(
        [] {
            testing_msg::capture(nullptr);
            testing_client::start({.config = "ACK_TIMEOUT=3600;",
                                   .uri = "coap://10.0.2.2:" + std::to_string(manager->port()),
                                   .lifetime = 86400});
            // The benchmarks wait until the peer knows the device and has had an answer, so that
            // the client's start is not timed.
            manager->next_line("device");
            manager->ask("get /1/0/1");
            benchmark::RunSpecifiedBenchmarks();
        },
        hw::ClockMode::kHost);
}
