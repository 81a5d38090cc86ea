// The services for filters and for non-IP data.
#include <algorithm>
#include <cstddef>

#include "dataservices/netmgr/calls/asking.h"
#include "platform/modem/idl/dfs.h"

namespace netmgr {
namespace {

// The clients' records are the modem's messages, so they are sent as they are. The link may be gone
// afterwards.
template <class Request, class Response = pcx_result_resp>
bool pass_on(const char* what, Link& link, Call& call, std::uint32_t message,
             const Request& request, Response&& response = {}) {
    // The log line at the end needs the id even when the link is gone by then, so it is copied
    // before the first send.
    const int id = link.id;
    // The call must be an element of `link.calls`: its position there picks the entry of
    // `kVersions`, and so the family that a new client is bound to. Worked out before the first
    // send, while both references are sure to hold.
    const std::uint32_t version = kVersions[&call - link.calls.begin()];
    // The serial is captured by value before anything is sent, so a later check asks about the
    // link as it was at the start. The order of the two tests matters: `call` is part of the link
    // and may be read only once `is_alive` has agreed.
    const auto is_up = [&, serial = link.serial] {
        return is_alive(&link, serial) && call.is_settled();
    };
    // Each send has an `Asking` of its own, which ends with the return. The checks and the
    // reopening between two sends thus run outside it, and the second send picks up the client
    // that `open_dfs_client` has put into `call.dfs`.
    const auto send = [&] {
        const Asking asking(link, call.dfs);
        return pcx_client_send_msg_sync(asking.client.handle(), message, &request, sizeof request,
                                        &response, sizeof response, kModemWaitMs);
    };
    std::int32_t status = send();
    // After a restart of the service a new client is needed. Nobody waits for it here.
    if (status == kPcxNoServer && is_up() && open_dfs_client(link, call, 1) &&
        bind_dfs(link, call, version) && is_up()) {
        // The request goes out twice at most. `bind_dfs` waits for the modem as well, hence the
        // second `is_up()` before the call is used again. When a step of the way fails, `status`
        // still holds `kPcxNoServer` and is reported as the outcome.
        status = send();
    }
    return succeeded({status, response.result, response.error}, what, id);
}
// `pass_on` hands the clients' records to the modem byte for byte. A field that moves in one of
// the two layouts stops the build here, where it would otherwise shift the data in the message.
static_assert(offsetof(dss_add_filters, filters) == offsetof(dfs_add_filters_req, filters));
static_assert(offsetof(dss_remove_filters, filters) == offsetof(dfs_remove_filters_req, filters));
static_assert(offsetof(dss_added_filters, accepted) == offsetof(dfs_add_filters_resp, accepted));

// `data` is the link that `open_dfs_client` has given. The indication is only logged; no command
// comes of it.
void on_dfs_indication(pcx_client_handle, std::uint32_t, void*, std::uint32_t, void* data) {
    MSG(kMsgHigh, "Received DFS indication callback on link[%d]\n", static_cast<Link*>(data)->id);
    MSG(kMsgHigh, "Handling of DFS indication callback not supported");
}

// Turns downlink data into a command for the manager's thread: decode, check the room, copy the
// payload, post. If any of these steps fails, the data is dropped.
void on_nipd_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                        std::uint32_t length, void* data) {
    Link& link = *static_cast<Link*>(data);
    if (message != kNipdDownlink) {
        return MSG(kMsgHigh, "Ignoring NIPD indication[%d] received for link info[%p]", message,
                   data);
    }
    Command command = new_message(netmgr_cmd::kNipdIndication, link, client, message);
    if (command == nullptr) return;
    const Owner<nipd_downlink_ind> decoded(make<nipd_downlink_ind>());
    if (decoded == nullptr) {
        return MSG(kMsgError,
                   "Net manager NIPD allocating memory for decoding the DL data failed[%p]",
                   decoded.get());
    }
    if (pcx::decode(client, message, buffer, length, decoded.get()) != kPcxOk) {
        return MSG(kMsgError, "Decoding NIPD indication, msg[0x%x] handle[%p] failed!", message,
                   client);
    }
    // The size is known only after decoding, and the room is checked before the payload is
    // allocated, so data that is turned away costs no further memory.
    if (!make_room_for_downlink(*command, decoded->data_count)) {
        return MSG(kMsgError, "Too much NIPD DL data waits, dropping some for link id[%d]",
                   link.id);
    }
    // Only the data waits in the queue: a burst of whole messages would take the heap.
    command->downlink = {static_cast<std::uint8_t*>(allocate(decoded->data_count)),
                         decoded->data_count};
    if (command->downlink.data == nullptr) {
        return MSG(kMsgError, "Net manager NIPD DL data allocation failed for link id[%d]",
                   link.id);
    }
    std::copy_n(decoded->data, decoded->data_count, command->downlink.data);
    // The command is moved from here on, so the message for a failure uses only the callback's
    // arguments.
    if (!post(std::move(command))) {
        MSG(kMsgError, "Posting NIPD indication, msg[0x%x] link info[%p] handle[%p] failed!",
            message, data, client);
    }
}

}  // namespace

// The link's address goes along as the callback's data, so the link must stay in place as long as
// the client is open. A new client still has to be bound with `bind_dfs`.
bool open_dfs_client(Link& link, Call& call, std::uint32_t wait_ms) {
    return call.dfs.open(kDfsService, wait_ms, on_dfs_indication, &link) == kPcxOk;
}

bool open_nipd_client(Link& link) {
    if (link.nipd.open(kNipdService, kModemWaitMs, on_nipd_indication, &link) != kPcxOk) {
        return false;
    }
    // Needs the client that `open` has just made, so it follows only a success. DFS clients get no
    // such call, since `pass_on` opens them anew.
    end_with_service(link.nipd, link);
    return true;
}

// The handle is taken out of the client first, so a release that fails is logged and not tried
// again. A client without a handle is left alone.
void close_dfs_client(pcx::Client& client, int link) {
    const pcx_client_handle handle = client.give_up();
    if (handle == nullptr) return;
    if (const std::int32_t status = pcx_client_release(handle); status != kPcxOk) {
        MSG(kMsgError, "Failed to release DFS clnt_hndl[%p] on link[%d] with error[%d]", handle,
            link, status);
    }
}

// A binding belongs to one client, so it is repeated for each new one, as in `pass_on`. The log
// takes its id from `asking.link`, since the link itself may be gone after the answer.
bool bind_dfs(const Link& link, const Call& call, std::uint32_t version) {
    dfs_bind_req request{};
    request.family_present = 1;
    request.family = version;
    address_to(request, link.id);
    const Asking asking(link, call.dfs);
    return succeeded(ask(asking.client, kDfsBind, request), "bind the DFS client", asking.link);
}

bool add_filters(Link& link, Call& call, const dss_add_filters& request,
                 dss_added_filters* response) {
    // The answer is written straight into the client's record, its result and error included, so
    // `response` must not be null.
    return pass_on("add filters", link, call, kDfsAddFilters, request, *response);
}

bool remove_filters(Link& link, Call& call, const dss_remove_filters& request) {
    return pass_on("remove filters", link, call, kDfsRemoveFilters, request);
}

// No `Asking` stands around this request, and `link.id` is read after the answer: the link has to
// last through the wait.
bool register_for_downlink(const Link& link) {
    return succeeded(ask(link.nipd, kNipdRegisterIndications, nipd_indication_register_req{1, 1}),
                     "register for downlink data", link.id);
}

bool bind_nipd(const Link& link) {
    nipd_bind_req request{};
    address_to(request, link.id);
    const Asking asking(link, link.nipd);
    return succeeded(ask(asking.client, kNipdBind, request), "bind the NIPD client", asking.link);
}

// Gives the modem's size, cut to the data array of an uplink request. When the query fails or the
// answer names no size, the whole array counts as the limit.
std::uint32_t query_non_ip_size(const Link& link) {
    constexpr std::uint32_t kMost = sizeof nipd_uplink_req::data;
    nipd_capability_resp response{};
    const Asking asking(link, link.nipd);
    const bool told = succeeded(query(asking.client, kNipdGetCapability, response),
                                "get the NIPD capability", asking.link);
    return told && response.interconnect_size_present ? std::min(response.interconnect_size, kMost)
                                                      : kMost;
}

// The data must fit the request's array, as the copy has no check of its own;
// `netmgr_service_nipd_send` compares the length with the MTU first.
int send_uplink(int link, const pcx::Client& nipd, std::span<const std::uint8_t> data,
                bool is_exception) {
    const Owner<nipd_uplink_req> request(make<nipd_uplink_req>());
    if (request == nullptr) return -1;
    request->data_count = data.size();
    std::ranges::copy(data, request->data);
    // One flag fills both fields: exception data sends the field with 1, and for ordinary data it
    // is absent, not sent as 0.
    request->mo_exception_present = request->mo_exception = is_exception;
    const Answer answer = ask(nipd, kNipdUplink, *request);
    if (succeeded(answer, "send non-IP data", link)) return 0;
    // A suspended flow answers -2 and any other failure -1, so the client can tell them apart.
    return answer.error == kPcxErrorFlowSuspended ? kNetmgrFlowSuspended : -1;
}

}  // namespace netmgr
