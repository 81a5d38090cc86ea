#include "dataservices/location/dxi/clients.h"

#include <memory>

#include "core/kernel/static_mutex.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("dxi_location");

namespace dxi_loc {
namespace {

constexpr std::uint32_t kMostClientsOfAModule = 32;

struct {
    StaticMutex mutex;
    dxi_loc_client* first = nullptr;
    std::uint32_t highest_id = 0;
    std::uint32_t last_serial = 0;
} g;

// The last one is given out first. It has room for every id, so that a removal cannot fail.
loc::List<std::uint32_t>& free_ids() {
    static auto& ids = *new loc::List<std::uint32_t>;
    return ids;
}

std::uint32_t take_id() {
    loc::List<std::uint32_t>& ids = free_ids();
    if (ids.empty()) return ++g.highest_id;
    const std::uint32_t id = ids.end()[-1];
    ids.erase(ids.end() - 1);
    return id;
}

// The link that leads to that client, or the null link at the end.
dxi_loc_client*& link_to(const dxi_loc_client* client) {
    dxi_loc_client** link = &g.first;
    while (*link != client) link = &(*link)->next;
    return *link;
}

bool has_room(std::uint32_t module) {
    std::uint32_t count = 0;
    for (const dxi_loc_client* one = g.first; one != nullptr; one = one->next)
        count += one->module == module;
    return (module == 0 || count < kMostClientsOfAModule) && free_ids().reserve(g.highest_id + 1);
}

std::unique_ptr<dxi_loc_client> take_client(std::uint32_t module, std::uint32_t id) {
    const Lock lock(g.mutex);
    const kernel::InterruptLock masked;
    dxi_loc_client* client =
        find_client([=](const auto& one) { return one.id == id && one.module == module; });
    if (client == nullptr) return nullptr;
    link_to(client) = client->next;
    free_ids().add_reserved(id);
    return std::unique_ptr<dxi_loc_client>(client);
}

}  // namespace

kron_mutex_t& service_mutex() { return g.mutex; }

dxi_loc_client* first_client() { return g.first; }

dxi_loc_error add_client(std::uint32_t module, const dxi_loc_firmware_callbacks& callbacks,
                         std::uint32_t* id) {
    if (!callbacks.capabilities || !callbacks.response || !callbacks.collective_response) {
        LOC_LOG(ERROR, "A required callback is missing");
        return DXI_LOCATION_ERROR_CALLBACK_MISSING;
    }
    const Lock lock(g.mutex);
    std::unique_ptr<dxi_loc_client> client(has_room(module) ? new dxi_loc_client : nullptr);
    if (client == nullptr) {
        LOC_LOG(ERROR, "No room for another client");
        return DXI_LOCATION_ERROR_GENERAL_FAILURE;
    }
    LocationCallbacks of_engine = engine_callbacks(callbacks);
    of_engine.isOfModule = module != 0;
    client->api = LocationAPI::createInstance(of_engine);
    if (client->api == nullptr) {
        LOC_LOG(ERROR, "Failed to create the location client");
        return DXI_LOCATION_ERROR_NOT_SUPPORTED;
    }
    *id = client->id = take_id();
    client->callbacks = callbacks;
    client->module = module;
    client->serial = ++g.last_serial;
    const kernel::InterruptLock masked;
    link_to(nullptr) = client.release();
    return DXI_LOCATION_ERROR_SUCCESS;
}

dxi_loc_error remove_client(std::uint32_t module, std::uint32_t id) {
    const std::unique_ptr<dxi_loc_client> client = take_client(module, id);
    if (client == nullptr) {
        LOC_LOG(ERROR, "Client %u not found", id);
        return DXI_LOCATION_ERROR_ID_UNKNOWN;
    }
    client->api->destroy();
    return DXI_LOCATION_ERROR_SUCCESS;
}

}  // namespace dxi_loc
