// What the manager's requests to all five services have in common.
#pragma once

#include "core/mproc/pcx/client.h"
#include "dataservices/netmgr/calls/exec.h"

namespace netmgr {

inline constexpr std::uint32_t kModemWaitMs = 10'000;
inline constexpr pcx_endpoint kMultiplexer{5, 0};

struct Answer {
    std::int32_t status;  // the framework's
    std::uint32_t result, error;
    bool ok() const { return status == kPcxOk && result == 0; }
};

template <class Request, class Response = pcx_result_resp>
Answer ask(const pcx::Client& client, std::uint32_t message, const Request& request,
           Response&& response = {}) {
    const std::int32_t status = client.ask(message, request, &response, kModemWaitMs);
    return {status, response.result, response.error};
}

// With a request that has no elements.
template <class Response = pcx_result_resp>
Answer query(const pcx::Client& client, std::uint32_t message, Response&& response = {}) {
    const std::int32_t status = client.ask(message, &response, kModemWaitMs);
    return {status, response.result, response.error};
}

// `what` completes "Failed to ...".
inline bool succeeded(const Answer& answer, const char* what, int link) {
    if (answer.ok()) return true;
    MSG_TEXT(kMsgError, "Failed to %s for link[%d] with error[%d] and response[%d/%d]", what, link,
             answer.status, answer.result, answer.error);
    return false;
}

template <class Request>
void address_to(Request& request, int link) {
    request.endpoint_present = request.mux_id_present = 1;
    request.endpoint = kMultiplexer;
    request.mux_id = link + 1;
}

}  // namespace netmgr
