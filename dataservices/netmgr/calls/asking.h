// What the manager's requests to all five services have in common.
#pragma once

#include <type_traits>

#include "core/mproc/pcx/client.h"
#include "dataservices/netmgr/calls/exec.h"

namespace netmgr {

inline constexpr std::uint32_t kModemWaitMs = 10'000;
inline constexpr pcx_endpoint kMultiplexer{5, 0};

struct NoRequest {};

struct Answer {
    std::int32_t status;  // the framework's
    std::uint32_t result, error;
    bool ok() const { return status == kPcxOk && result == 0; }
};

template <class Request, class Response = pcx_result_resp>
Answer ask(pcx_client_handle client, std::uint32_t message, const Request& request,
           Response&& response = {}) {
    constexpr bool kEmpty = std::is_empty_v<Request>;
    const std::int32_t status = pcx_client_send_msg_sync(
        client, message, kEmpty ? nullptr : &request, kEmpty ? 0 : sizeof request, &response,
        sizeof response, kModemWaitMs);
    return {status, response.result, response.error};
}

// `what` completes "Failed to ...".
inline bool succeeded(const Answer& answer, const char* what, int link) {
    if (answer.ok()) return true;
    MSG_TEXT(kMsgError, "Failed to %s for link[%d] with error[%d] and response[%d/%d]", what, link,
             answer.status, answer.result, answer.error);
    return false;
}

inline pcx_client_handle open_client(pcx_service_object service, pcx_client_ind_cb indication,
                                     void* data) {
    pcx_client_handle client = nullptr;
    pcx_client_init_instance(service, kPcxAnyInstance, indication, data, nullptr, kModemWaitMs,
                             &client);
    return client;
}

template <class Request>
void address_to(Request& request, int link) {
    request.endpoint_present = request.mux_id_present = 1;
    request.endpoint = kMultiplexer;
    request.mux_id = link + 1;
}

}  // namespace netmgr
