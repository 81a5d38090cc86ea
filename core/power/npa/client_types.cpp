// Clients that turn from required to suppressible and back.
#include "core/power/npa/processing.h"

using namespace npa;

namespace {

struct Change {
    std::uint32_t from;
    std::uint32_t to;
};
constexpr Change kToRequired[] = {
    {NPA_CLIENT_SUPPRESSIBLE, NPA_CLIENT_REQUIRED},
    {NPA_CLIENT_SUPPRESSIBLE_VECTOR, NPA_CLIENT_VECTOR},
};
constexpr Change kToSuppressible[] = {
    {NPA_CLIENT_REQUIRED, NPA_CLIENT_SUPPRESSIBLE},
    {NPA_CLIENT_VECTOR, NPA_CLIENT_SUPPRESSIBLE_VECTOR},
};

bool may_become(const npa_client& client, std::uint32_t type) {
    const npa_resource& resource = *client.resource;
    if (!npa_resource_has_attributes(&resource, kNpaTypeChange)) return false;
    if ((resource.plugin->types & type) == 0) return false;
    return !npa_resource_has_attributes(&resource, kNpaSingleClient) ||
           !has_client_of_type(resource, type);
}

void change(npa_client* client, std::span<const Change> changes) {
    npa_resource& resource = *client->resource;
    {
        CoreLock lock(resource.node_lock);
        std::uint32_t type = 0;
        for (const Change& known : changes) {
            if (client->type == known.from) type = known.to;
        }
        if (type == 0 || !may_become(*client, type)) {
            ERR_FATAL("npa_client.c", __LINE__, client, client->type, type);
        }
        client->type = type;
        client->attributes |= kNpaTypeChanged;
        npa_resource_set_attributes(&resource, kNpaForceDriver);
        const Vote vote{client, client->current()};
        process(resource, {&vote, 1});
    }
    complete(*client);
}

}  // namespace

void npa_set_client_type_required(npa_client* client) {
    if (client == nullptr) ERR_FATAL("npa_client.c", __LINE__, 0, 0, 0);
    log(client->log,
        "npa_set_client_type_required (client: 0x%08x) (client_name: \"%s\") "
        "(resource_name: \"%s\")",
        client, client->name, client->resource_name);
    change(client, kToRequired);
}

void npa_set_client_type_suppressible(npa_client* client) {
    if (client == nullptr) ERR_FATAL("npa_client.c", __LINE__, 0, 0, 0);
    log(client->log,
        "npa_set_client_type_suppressible (client: 0x%08x) (client_name: \"%s\") "
        "(resource_name: \"%s\")",
        client, client->name, client->resource_name);
    change(client, kToSuppressible);
}
