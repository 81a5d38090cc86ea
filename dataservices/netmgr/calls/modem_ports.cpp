// The services that prepare the way for the links' data: the data port and the format on it.
#include "core/kernel/dxi/waits.h"
#include "core/mproc/pcx/lasting.h"
#include "dataservices/netmgr/calls/asking.h"
#include "platform/modem/idl/dpm.h"
#include "platform/modem/idl/wda.h"

namespace netmgr {
namespace {

constexpr std::uint32_t kMultiplexedAggregation = 5;

// ---- The data port and the format on it. A service that has restarted knows neither any more.

struct {
    // Made with `new` and not deleted, so no destructor runs at exit while a callback could still
    // use the clients.
    pcx::LastingClient& dpm = *new pcx::LastingClient;
    pcx::LastingClient& wda = *new pcx::LastingClient;
    // The answers set these, the `gone` handlers of `netmgr_dpm_init` clear them, and
    // `await_ports` polls them.
    bool port_is_open = false, format_is_set = false;
} g;

bool on_port_answered(void*, const pcx_result_resp& response) {
    g.port_is_open = response.result == 0;
    if (!g.port_is_open) {
        MSG(kMsgError, "DPM port open request message failed with error[%d]", response.error);
    }
    return g.port_is_open;
}

void open_port(void*) {
    const Owner<dpm_open_req> request(make<dpm_open_req>());
    // Without memory nothing is sent, and the port counts as closed until a later opening
    // succeeds.
    if (request == nullptr) return;
    request->data_present = 1;
    request->data_count = 1;
    request->data[0] = kMultiplexer;
    g.dpm.insist(kDpmOpenPorts, *request, on_port_answered);
}

// Built anew for the request and again for the check of its answer, so it must give the same
// values each time.
wda_set_data_format_req data_format() {
    wda_set_data_format_req request{};
    request.qos_format_present = request.endpoint_present = 1;
    request.uplink_aggregation_present = request.downlink_aggregation_present = 1;
    request.uplink_aggregation = request.downlink_aggregation = kMultiplexedAggregation;
    request.endpoint = kMultiplexer;
    return request;
}

// A result of 0 is not enough, as the modem may name other values than those asked for. Each field
// must be present and equal: `qos_format` was sent as 0, so an answer that leaves it out fails
// too.
bool is_echo(const wda_set_data_format_req& sent, const wda_data_format_resp& got) {
    return got.qos_format_present && got.qos_format == sent.qos_format &&
           got.uplink_aggregation_present && got.uplink_aggregation == sent.uplink_aggregation &&
           got.downlink_aggregation_present &&
           got.downlink_aggregation == sent.downlink_aggregation && got.endpoint_present &&
           got.endpoint.type == sent.endpoint.type &&
           got.endpoint.interface == sent.endpoint.interface;
}

bool on_format_answered(void*, const wda_data_format_resp& response) {
    g.format_is_set = response.result == 0 && is_echo(data_format(), response);
    if (!g.format_is_set) {
        MSG_TEXT(kMsgError,
                 "Modem rejected data format and responded with : dev=%s, ll_prot=%d, qos=%d, "
                 "ul=%d, dl=%d\n",
                 kDeviceNames[0], response.link_protocol, response.qos_format,
                 response.uplink_aggregation, response.downlink_aggregation);
    }
    return g.format_is_set;
}

void set_format(void*) {
    g.wda.insist<wda_data_format_resp>(kWdaSetDataFormat, data_format(), on_format_answered);
}

}  // namespace

bool await_ports(std::uint32_t timeout_ms) {
    constexpr std::uint32_t kPauseMs = 50;
    // Looks before it pauses, so a timeout of 0 is a single look. The wait is rounded up to whole
    // pauses: with 120 ms it gives up after the third, at 150.
    for (std::uint32_t waited_ms = 0; !g.port_is_open || !g.format_is_set; waited_ms += kPauseMs) {
        if (waited_ms >= timeout_ms || !dxi::pause_ms(kPauseMs)) return false;
    }
    return true;
}

}  // namespace netmgr

int netmgr_dpm_init() {
    using namespace netmgr;
    // WDA is opened only once DPM is. Success means that both clients are open; the port and the
    // format follow through the `opened` handlers, which is why a start needs `await_ports`.
    const bool is_open =
        g.dpm.open(kDpmService, {.opened = open_port,
                                 .gone = [](void*) { g.port_is_open = false; }}) == kPcxOk &&
        g.wda.open(kWdaService, {.opened = set_format,
                                 .gone = [](void*) { g.format_is_set = false; }}) == kPcxOk;
    if (is_open) MSG(kMsgHigh, "Net manager DPM module successfully initialized!");
    return is_open ? 0 : -1;
}
