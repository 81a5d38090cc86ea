// For tests of a family: sends requests from firmware code, the way that a module's library does.
// And for those of what modules leave behind.
#pragma once

#include <cstring>
#include <vector>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/clients.h"
#include "m2m/m2mb/rm/places.h"
#include "m2m/m2mb/rm/rm.h"

namespace testing_rm {

struct Client {
    std::uint32_t context = 1;
    M2MB_RM_RECEIVER_T receiver{};

    std::int32_t send(std::uint32_t family, std::uint32_t subfunction, void* request,
                      void* response) {
        m2mb_data record{};
        record.size = sizeof record;
        record.client = context;
        record.target = context == 1 ? 3 : 0;
        record.family = static_cast<std::uint16_t>(family);
        record.subfunction = static_cast<std::uint16_t>(subfunction);
        record.request = request;
        record.response = response;
        return m2mb_rm_entry(M2MB_REQUEST, reinterpret_cast<std::uint32_t>(&receiver),
                             reinterpret_cast<std::uint32_t>(&record));
    }
    // With a record of the size that it says; gives the response.
    template <typename Request>
    M2MB_RESPONSE_T ask(std::uint32_t family, std::uint32_t subfunction, Request& request,
                        std::int32_t result = M2MB_RESULT_SUCCESS) {
        M2MB_RESPONSE_T response{};
        response.size = sizeof response;
        const std::int32_t got = send(family, subfunction, &request, &response);
        if (got != result) response.word = 0xBAD00000 | static_cast<std::uint16_t>(got);
        return response;
    }
};

// After `m2mb_rm_start`.
inline Client new_client() {
    Client client;
    std::uint16_t request = sizeof request;
    client.context = client.ask(M2MB_FAMILY_RM, M2MB_RM_REGISTER, request).word;
    return client;
}

// Gives back all that the client holds, as its end does.
inline void release_all(const Client& client) {
    m2mb_rm_handle_destroyAll(*reinterpret_cast<M2MB_RM_CLIENT_T*>(client.context));
}

// How many more events can be on their way to modules now. Takes their places and gives them back,
// while no other task runs.
inline std::size_t free_places() {
    std::vector<rm::Place*> taken;  // each for an owner that there is not
    while (rm::Place* place = rm::try_place(~taken.size(), rm::Lane::kEvents)) {
        taken.push_back(place);
    }
    for (rm::Place* place : taken) rm::give_back(*place);
    return taken.size();
}

}  // namespace testing_rm
