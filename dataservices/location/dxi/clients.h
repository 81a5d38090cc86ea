// The service's clients.
//
// Requests take turns by the service mutex. Reports do not take it, since a request may wait for
// them. For them the table has a lock of its own, masked interrupts, which also a module's callback
// thread may hold: that thread can be ended wherever it waits. What a report has found is good
// until its next kernel call.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "dataservices/location/api/api.h"
#include "dataservices/location/dxi/dxi_location.h"
#include "dataservices/location/dxi/mailbox.h"

struct dxi_loc_client : loc::Allocated {
    std::uint32_t id = 0;
    LocationAPI* api = nullptr;
    // A module's are what queues a call for it, and take five words.
    dxi_loc_firmware_callbacks callbacks;
    std::uint8_t* pUserSpaceBuffer = nullptr;
    std::uint32_t buffer_length = 0;

    std::uint32_t module = 0;  // 0: of the firmware
    std::uint32_t serial = 0;  // unlike the id, it is never given again
    dxi_loc::Mailbox mailbox;
    dxi_loc_client* next = nullptr;
};

namespace dxi_loc {

kron_mutex_t& service_mutex();

dxi_loc_client* first_client();  // the oldest
template <typename Matches>
dxi_loc_client* find_client(Matches matches) {
    dxi_loc_client* client = first_client();
    while (client != nullptr && !matches(*client)) client = client->next;
    return client;
}

dxi_loc_error add_client(std::uint32_t module, const dxi_loc_firmware_callbacks& callbacks,
                         std::uint32_t* id);
// The caller does not hold the service mutex.
dxi_loc_error remove_client(std::uint32_t module, std::uint32_t id);

// reports.cpp: what the engine calls for a client with these callbacks.
LocationCallbacks engine_callbacks(const dxi_loc_firmware_callbacks& wanted);

}  // namespace dxi_loc
