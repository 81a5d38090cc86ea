// The services that prepare the way for the links' data: the data port and the format on it.
#include "core/kernel/conditions.h"
#include "core/kernel/threads.h"
#include "dataservices/netmgr/calls/asking.h"
#include "platform/modem/idl/dpm.h"

namespace netmgr {
namespace {

constexpr std::uint32_t kMultiplexedAggregation = 5;

// ---- The data port

bool port_is_open;

struct PortWait {
    bool service_up;
    kron_thread_t thread;
    kron_mutex_t mutex;
    kron_cond_t condition;
};

void on_port_service(pcx_client_handle, void* data, std::uint32_t event) {
    auto& wait = *static_cast<PortWait*>(data);
    if (event != kPcxServiceUp) {
        return MSG(kMsgHigh, "DPM service event[%d] is not currently supported", event);
    }
    Lock lock(wait.mutex);
    if (std::exchange(wait.service_up, true)) {
        MSG(kMsgHigh, "DPM service is UP prior to setting the status in the notification callback");
    } else if (kron_thread_get_id() == wait.thread) {
        MSG(kMsgHigh, "DPM service is already up!");
    } else {
        kron_cond_signal(&wait.condition);
    }
}

bool open_port(const pcx::Client& client) {
    if (std::exchange(port_is_open, false)) {
        MSG(kMsgHigh, "Handling of DPM port close operation is not supported");
    }
    const Owner<dpm_open_req> request(make<dpm_open_req>());
    if (request == nullptr) return false;
    request->data_present = 1;
    request->data_count = 1;
    request->data[0] = kMultiplexer;
    const Answer answer = ask(client, kDpmOpenPorts, *request);
    port_is_open = answer.ok();
    if (!port_is_open) {
        MSG(kMsgError, "DPM port open request message failed with error[%d]",
            answer.status != kPcxOk ? answer.status : static_cast<int>(answer.error));
    }
    return port_is_open;
}

// The client that has opened the port stays for good.
bool try_port(pcx_service_object service) {
    pcx::Client client;
    const std::int32_t status = client.open(service, kModemWaitMs);
    if (status != kPcxOk) {
        MSG(kMsgError, "PCX DPM client initialization failed with error[%d]", status);
        MSG(kMsgError, "DPM client initialization failed!");
        return false;
    }
    if (!open_port(client)) {
        MSG(kMsgError, "DPM port open failed!");
        return false;
    }
    client.give_up();
    return true;
}

// ---- The format

// With a client of its own.
template <class Request, class Response>
bool exchange(std::uint32_t message, const Request& request, Response& response, const char* what) {
    pcx::Client client;
    const std::int32_t status = client.open(kWdaService, kModemWaitMs);
    return succeeded(
        status == kPcxOk ? ask(client, message, request, response) : Answer{status, 0, 0}, what, 0);
}

bool is_echo(const wda_set_data_format_req& sent, const wda_data_format_resp& got) {
    return got.qos_format_present && got.qos_format == sent.qos_format &&
           got.uplink_aggregation_present && got.uplink_aggregation == sent.uplink_aggregation &&
           got.downlink_aggregation_present &&
           got.downlink_aggregation == sent.downlink_aggregation && got.endpoint_present &&
           got.endpoint.type == sent.endpoint.type &&
           got.endpoint.interface == sent.endpoint.interface;
}

}  // namespace

bool set_data_format(const char* port) {
    wda_set_data_format_req request{};
    request.qos_format_present = request.endpoint_present = 1;
    request.uplink_aggregation_present = request.downlink_aggregation_present = 1;
    request.uplink_aggregation = request.downlink_aggregation = kMultiplexedAggregation;
    request.endpoint = kMultiplexer;
    wda_data_format_resp response{};
    if (!exchange(kWdaSetDataFormat, request, response, "set the data format")) return false;
    if (is_echo(request, response)) return true;
    MSG_TEXT(kMsgError,
             "Modem rejected data format and responded with : dev=%s, ll_prot=%d, qos=%d, ul=%d, "
             "dl=%d\n",
             port, response.link_protocol, response.qos_format, response.uplink_aggregation,
             response.downlink_aggregation);
    return false;
}

bool get_data_format(const char* port, const pcx_endpoint* endpoint, wda_limits* uplink) {
    const wda_get_data_format_req request{1, endpoint != nullptr ? *endpoint : kMultiplexer};
    wda_data_format_resp response{};
    if (!exchange(kWdaGetDataFormat, request, response, "get the data format")) return false;
    MSG_TEXT(kMsgHigh,
             "Modem responded with WDA data format : dev=%s, ll_prot=%d, qos=%d, ul=%d, dl=%d\n",
             port, response.link_protocol, response.qos_format, response.uplink_aggregation,
             response.downlink_aggregation);
    *uplink = response.uplink;
    return true;
}

bool set_aggregation(const char* port, std::optional<std::uint8_t> flow_control) {
    const wda_set_aggregation_req request{flow_control.has_value(), flow_control.value_or(0), 1,
                                          kMultiplexer};
    wda_aggregation_resp response{};
    if (!exchange(kWdaSetAggregation, request, response, "set the aggregation")) return false;
    if (!flow_control ||
        (response.flow_control_present && response.flow_control == *flow_control)) {
        return true;
    }
    MSG_TEXT(kMsgError, "Modem rejected MUXAG settings and responded with dev=%s, ibfc=%d", port,
             response.flow_control);
    return false;
}

}  // namespace netmgr

int netmgr_dpm_init() {
    using namespace netmgr;
    const pcx_service_object service = kDpmService;
    pcx_os_params params{};
    pcx_client_handle notifier = nullptr;
    if (pcx_client_notifier_init(service, &params, &notifier) != kPcxOk) {
        MSG(kMsgError, "Failed to get the DPM service object[%p]", service);
        return -1;
    }
    PortWait wait{};
    wait.thread = kron_thread_get_id();
    kron_pimutex_init(&wait.mutex);
    kron_cond_init(&wait.condition);
    pcx_client_register_notify_cb(notifier, on_port_service, &wait);
    {
        Lock lock(wait.mutex);
        while (!wait.service_up) kron_cond_wait(&wait.condition, &wait.mutex);
    }
    while (!try_port(service)) {
    }
    pcx_client_release(notifier);
    kron_cond_destroy(&wait.condition);
    kron_pimutex_destroy(&wait.mutex);
    MSG(kMsgHigh, "Net manager DPM module successfully initialized!");
    return 0;
}
