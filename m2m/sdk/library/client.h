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

// Part of an object that gets events. The call, with `handle`, runs in a task of the library's,
// which goes on when it returns.
struct Listener {
    void (*event)(std::uint32_t handle, const M2MB_RM_IND_T& event);
    std::uint32_t handle;
    Listener* next;
    std::uint32_t number = 0;  // by which the firmware knows the object; 0: by the handle
};
void listen(Listener& listener);
// After this no call is under way, unless it is the caller itself.
void ignore(Listener& listener);
// 0 for null, and a number that the firmware does not know for an object that has gone.
std::uint32_t number_of(const Listener* listener);

}  // namespace module
