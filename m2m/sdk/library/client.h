// Requests to the firmware's module API, and the events that come back.
#pragma once

#include <cstdint>

#include "m2m/m2mb/rm/records.h"

namespace module {

M2MB_REQIND_RESULT request(M2MB_FAMILY family, std::uint32_t subfunction, void* request,
                           M2MB_RESPONSE_T& response);

// Gives the response; its word stays `if_refused` when the firmware has not served the request.
// `size` is the record's, where it is not that of its type.
template <typename Request>
M2MB_RESPONSE_T ask(M2MB_FAMILY family, std::uint32_t subfunction, Request record,
                    std::uint32_t if_refused, std::uint16_t size = sizeof(Request)) {
    reinterpret_cast<std::uint16_t&>(record) = size;
    M2MB_RESPONSE_T response{};
    response.word = if_refused;
    request(family, subfunction, &record, response);
    return response;
}

inline M2MB_REQUEST_T about(const void* object) {
    return {0, 0, reinterpret_cast<std::uint32_t>(object)};
}

// Part of an object that gets events; `handle` is what the firmware knows it by. The call runs in
// the library's one task for events, which goes on when it returns.
struct Listener {
    void (*event)(std::uint32_t handle, const M2MB_RM_IND_T& event);
    std::uint32_t handle;
    Listener* next;
};
void listen(Listener& listener);
void ignore(Listener& listener);

}  // namespace module
