#include <algorithm>
#include <cstring>
#include <utility>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/engine/client.h"
#include "dataservices/location/task/log.h"
#include "dataservices/location/task/os.h"
#include "platform/modem/idl/loc.h"

IOTAPP_LOG_SOURCE("loc_api_sync_req");

namespace {

using enum LocClientStatus;

// On the stack of the thread that waits.
struct Waiting {
    const LocClient* client;
    std::uint32_t id;
    void* indication;
    bool has_arrived = false;
    LocCondition arrived = {};
};

struct {
    StaticMutex mutex;
    Waiting* slots[8] = {};
} g;

Waiting** take_slot(Waiting& waiting) {
    const Lock lock(g.mutex);
    Waiting** slot = std::ranges::find(g.slots, nullptr);
    if (slot == std::end(g.slots)) return nullptr;
    *slot = &waiting;
    return slot;
}

}  // namespace

LocClientStatus loc_sync_send_req(LocClient& client, std::uint32_t id, const void* payload,
                                  std::uint32_t timeout_ms, void* indication) {
    Waiting waiting{&client, id, indication};
    Waiting** slot = take_slot(waiting);
    if (slot == nullptr) {
        LOC_LOG(ERROR, "buffer full for this synchronous req %s", "req_id");
        return kNoFreeSlot;
    }
    LocClientStatus status = client.sendRequest(id, payload);
    const Lock lock(g.mutex);
    if (status == kSuccess && !waiting.has_arrived && !waiting.arrived.wait(g.mutex, timeout_ms) &&
        !waiting.has_arrived) {
        status = kTimeout;
        LOC_LOG(ERROR, "loc_api_wait_for_ind failed, err %d, select id %d, status %s", int(status),
                int(slot - g.slots), "timeout");
    }
    *slot = nullptr;
    return status;
}

bool loc_sync_process_ind(LocClient& client, std::uint32_t id, const void* payload) {
    bool is_awaited = false;
    const Lock lock(g.mutex);
    for (Waiting* waiting : g.slots) {
        if (waiting == nullptr || waiting->client != &client || waiting->id != id ||
            std::exchange(waiting->has_arrived, true)) {
            continue;
        }
        std::memcpy(waiting->indication, payload, kLocService->find(kPcxIndication, id)->size);
        waiting->arrived.signal();
        is_awaited = true;
    }
    return is_awaited;
}
