// The packet-data service. Its callbacks run in the framework's thread and only post commands;
// their link object is there as long as their client is.
#include <cstring>

#include "dataservices/netmgr/calls/asking.h"
#include "dataservices/netmgr/calls/bearers.h"
#include "dataservices/netmgr/util/ds_util.h"

namespace netmgr {
namespace {

constexpr std::uint32_t kAllCounters = 0x3C3;
constexpr std::uint8_t kEmbeddedCall = 1;

bool is_watched;

void discard(std::uint32_t message, const Link& link, pcx_client_handle client) {
    MSG(kMsgHigh, "Discarding async response, msg[0x%x] link[%d] handle[%p]!\n", message, link.id,
        client);
}

void on_response(pcx_client_handle client, std::uint32_t message, void* response,
                 std::uint32_t size, void* data, std::int32_t error) {
    if (error != kPcxOk || response == nullptr || data == nullptr) {
        return MSG(kMsgError, "Discarding async response, msg[0x%x], handle[%p]", message, client);
    }
    Link& link = *static_cast<Link*>(data);
    if (message != kWdsStart && message != kWdsStop) return discard(message, link, client);
    Command command = new_message(netmgr_cmd::kResponse, link, client, message);
    if (command == nullptr) return;
    std::memcpy(&command->started, response, std::min(size, sizeof command->started));
    if (!post(std::move(command))) {
        MSG(kMsgError, "Posting async response, msg[0x%x] link[%d] handle[%p] failed!", message,
            link.id, client);
    }
}

// 0 for one that is not taken.
std::uint32_t indication_size(std::uint32_t message) {
    switch (message) {
        case kWdsEventReport:
            return sizeof(wds_event_report_ind);
        case kWdsPacketService:
            return sizeof(wds_packet_service_ind);
        case kWdsIgnored:
            return sizeof(wds_ignored_ind);
        case kWdsIgnoredToo:
            return sizeof(wds_ignored_too_ind);
        default:
            return 0;
    }
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void* data) {
    Link& link = *static_cast<Link*>(data);
    const std::uint32_t size = indication_size(message);
    if (size == 0) return discard(message, link, client);
    Command command = new_message(netmgr_cmd::kWdsIndication, link, client, message);
    if (command == nullptr) return;
    // The report is the largest member of the command's union.
    if (pcx_client_message_decode(client, kPcxIndication, message, buffer, length, &command->report,
                                  size) != kPcxOk) {
        return MSG(kMsgError, "Decoding WDS indication, msg[0x%x] link[%d] handle[%p] failed!\n",
                   message, link.id, client);
    }
    if (!post(std::move(command))) {
        MSG(kMsgError, "Posting WDS indication, msg[0x%x] link[%d] handle[%p] failed!", message,
            link.id, client);
    }
}

// The modem forgets the calls of its service when that restarts, and tells nobody of their end.
void on_service_gone(pcx_client_handle client, std::int32_t error, void* data) {
    Link& link = *static_cast<Link*>(data);
    MSG(kMsgError, "Service is gone with error[%d], ending the calls of link[%d] handle[%p]", error,
        link.id, client);
    if (!post(new_message(netmgr_cmd::kServiceGone, link, client, 0))) {
        MSG(kMsgError, "Posting service end, link[%d] handle[%p] failed!", link.id, client);
    }
}

// The notifier stays for good.
void watch_service(pcx_service_object service) {
    static pcx_os_params params;
    pcx_client_handle notifier = nullptr;
    if (pcx_client_notifier_init(service, &params, &notifier) != kPcxOk) return;
    pcx_client_register_notify_cb(
        notifier,
        [](pcx_client_handle, void*, std::uint32_t) {
            MSG(kMsgHigh, "Handling of WDS notify callback not supported");
        },
        nullptr);
}

std::int32_t bind_to_port(const pcx::Client& client, const char* port) {
    ds_device_address address;
    if (ds_get_device_address(port, &address) != 0) {
        MSG_TEXT(kMsgError, "Dev to conn_id translation failed: dev %s", port);
        return kPcxBadArgument;
    }
    wds_bind_mux_req request{};
    request.endpoint_present = request.mux_id_present = 1;
    request.endpoint = {address.endpoint_type, address.endpoint_interface};
    request.mux_id = address.mux_id;
    const Answer answer = ask(client, kWdsBindMux, request);
    return succeeded(answer, "bind the mux data port", address.mux_id - 1) ? kPcxOk : kPcxFailed;
}

void add_defaults(wds_start_req& request) {
    if (!request.call_type_present) {
        MSG(kMsgMedium,
            "Call type not set in the start network params, defaulting to EMBEDDED call type");
        request.call_type_present = 1;
        request.call_type = kEmbeddedCall;
    }
    if (!request.by_apn_present) {
        MSG(kMsgMedium, "Setting the Bring up call by APN");
        request.by_apn_present = request.by_apn = 1;
    }
    if (!request.endpoint_present) {
        MSG(kMsgMedium, "Setting the EP ID TLV");
        request.endpoint_present = 1;
        request.endpoint = kMultiplexer;
    }
}

template <class Request, class Response>
std::int32_t send_async(Link& link, const pcx::Client& wds, std::uint32_t message,
                        const Request& request, Response& response,
                        std::optional<std::uint32_t>& transaction) {
    constexpr std::uint32_t kNetworkMs = 180'000;  // it may have to be found first
    std::uint32_t id = 0;
    const std::int32_t status =
        wds.send(message, request, &response, on_response, &link, &id, kNetworkMs);
    if (status == kPcxOk) transaction = id;
    return status;
}

}  // namespace

bool open_wds_client(Link& link, Call& call) {
    const pcx_service_object service = kWdsService;
    pcx_client_handle client = nullptr;
    if (pcx_client_wds_init_instance(link.device_name(), service, kPcxAnyInstance, on_indication,
                                     &link, nullptr, kModemWaitMs, &client) != kPcxOk) {
        return false;
    }
    call.wds = pcx::Client(client);
    end_with_service(call.wds, link);
    if (!std::exchange(is_watched, true)) watch_service(service);
    return true;
}

void end_with_service(const pcx::Client& client, Link& link) {
    pcx_client_register_error_cb(client.handle(), on_service_gone, &link);
}

void close_client(pcx::Client& client, int link) {
    const pcx_client_handle handle = client.give_up();
    if (handle == nullptr) return;
    if (const std::int32_t status = pcx_client_release(handle); status != kPcxOk) {
        MSG(kMsgError, "Failed to release clnt_hndl[%p] on link[%d] with error[%d]", handle, link,
            status);
    }
}

bool send_start(Link& link, Call& call, wds_start_req& request) {
    add_defaults(request);
    const auto status =
        send_async(link, call.wds, kWdsStart, request, call.start_response, call.start);
    if (status == kPcxOk) return true;
    MSG(kMsgError,
        "Failed to start network interface for link info[%p] with error[%d] and response[%d/%d]",
        &link, status, 0, 0);
    return false;
}

bool send_stop(Link& link, Call& call) {
    const auto status = send_async(link, call.wds, kWdsStop, wds_stop_req{call.modem_handle},
                                   call.stop_response, call.stop);
    return succeeded({status, 0, 0}, "stop network interface", link.id);
}

void abort_start(Link& link, Call& call) {
    const wds_abort_req request{static_cast<std::uint16_t>(*call.start)};
    const auto status = call.wds.send(kWdsAbort, request, &call.stop_response, on_response, &link);
    succeeded({status, 0, 0}, "abort the start", link.id);
}

bool query_statistics(int link, const pcx::Client& wds, dss_statistics* out) {
    wds_get_statistics_resp response{};
    const Answer answer =
        ask(wds, kWdsGetStatistics, wds_get_statistics_req{kAllCounters}, response);
    *out = statistics_of(response);
    return succeeded(answer, "get packet statistics", link);
}

bool query_profile(const pcx::Client& wds, std::uint16_t index, wds_read_profile_resp* out) {
    constexpr std::uint8_t k3gpp = 0;
    const wds_read_profile_req request{{k3gpp, static_cast<std::uint8_t>(index)}};
    return succeeded(ask(wds, kWdsReadProfile, request, *out), "read the profile", kNoLink);
}

bool query_bearer(int link, const pcx::Client& wds, std::uint32_t* number) {
    wds_extended_bearer_resp extended{};
    if (succeeded(query(wds, kWdsGetExtendedBearer, extended),
                  "get extended data bearer technology", link) &&
        extended.bearer_present) {
        *number = bearer_number(extended.bearer);
        return true;
    }
    wds_current_bearer_resp plain{};
    if (!succeeded(query(wds, kWdsGetCurrentBearer, plain), "get data bearer technology", link)) {
        return false;
    }
    *number = bearer_number(plain.bearer);
    return true;
}

bool query_ipv6_address(const Link& link, const pcx::Client& wds,
                        std::optional<wds_ipv6_address>* first) {
    wds_ipv6_addresses_resp response{};
    const Asking asking(link, wds);
    if (!succeeded(query(asking.client, kWdsGetIpv6Addresses, response),
                   "get extended IPv6 address information", asking.link)) {
        return false;
    }
    if (response.addresses_count != 0) *first = response.addresses[0];
    return true;
}

bool send_transfer_status(int link, const pcx::Client& wds, unsigned status) {
    return succeeded(ask(wds, kWdsSetDataTransfer, wds_data_transfer_req{status}),
                     "set data transfer status", link);
}

}  // namespace netmgr

int netmgr_pcx_init() {
    MSG(kMsgHigh, "Net manager PCX module successfully initialized!");
    return 0;
}

std::int32_t pcx_client_wds_init_instance(const char* port, pcx_service_object service,
                                          std::uint32_t instance, pcx_client_ind_cb indication,
                                          void* data, pcx_os_params* params,
                                          std::uint32_t timeout_ms, pcx_client_handle* out) {
    MSG(kMsgMedium, "pcx_client_wds_init_instance(): Entry()");
    pcx_client_handle handle = nullptr;
    std::int32_t status =
        pcx_client_init_instance(service, instance, indication, data, params, timeout_ms, &handle);
    if (status != kPcxOk) return status;
    pcx::Client client(handle);
    status = netmgr::bind_to_port(client, port);
    if (status == kPcxOk) *out = client.give_up();
    return status;
}
