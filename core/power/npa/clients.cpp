#include <iterator>

#include "core/kernel/atomics.h"
#include "core/memory/heap.h"
#include "core/power/npa/names.h"
#include "core/power/npa/processing.h"

using namespace npa;

namespace {

// By bit.
constexpr const char* kTypeNames[] = {
    "NPA_CLIENT_RESERVED1",
    "NPA_CLIENT_RESERVED2",
    "NPA_CLIENT_CUSTOM1",
    "NPA_CLIENT_CUSTOM2",
    "NPA_CLIENT_CUSTOM3",
    "NPA_CLIENT_CUSTOM4",
    "NPA_CLIENT_REQUIRED",
    "NPA_CLIENT_ISOCHRONOUS",
    "NPA_CLIENT_IMPULSE",
    "NPA_CLIENT_LIMIT_MAX",
    "NPA_CLIENT_VECTOR",
    "NPA_CLIENT_SUPPRESSIBLE",
    "NPA_CLIENT_SUPPRESSIBLE_VECTOR",
    "NPA_CLIENT_CUSTOM5",
    "NPA_CLIENT_CUSTOM6",
    "NPA_CLIENT_SUPPRESSIBLE2",
    "NPA_CLIENT_SUPPRESSIBLE2_VECTOR",
};

// What the caller wants.
struct Wish {
    const char* resource;
    const char* name;
    std::uint32_t type;
    std::uint32_t value;
    void* pointer;
};

// Under the node lock. False when the resource refuses.
bool join(npa_resource& resource, npa_client& client, void* pointer) {
    if (npa_resource_has_attributes(&resource, kNpaSingleClient) &&
        has_client_of_type(resource, client.type)) {
        log(resource.log,
            "\tFAILED npa_new_client \"%s\": resource \"%s\" only supports a SINGLE client of each "
            "type and already has one of type %s",
            client.name, client.resource_name, npa_client_type_name(client.type));
        return false;
    }
    const npa_plugin& plugin = *resource.plugin;
    if (plugin.create_with_data != nullptr) {
        const int error = plugin.create_with_data(&client, client.create_value, pointer);
        if (error != 0) {
            log(resource.log,
                "\tFAILED npa_new_client \"%s\": resource \"%s\" failed client create (error: %d)",
                client.name, client.resource_name, error);
            return false;
        }
    } else if (plugin.create != nullptr) {
        plugin.create(&client);
    }
    client.following = resource.clients;
    if (resource.clients != nullptr) resource.clients->previous = &client;
    resource.clients = &client;
    return true;
}

void leave(npa_resource& resource, npa_client& client) {
    if (client.previous != nullptr) {
        client.previous->following = client.following;
    } else if (resource.clients == &client) {
        resource.clients = client.following;
    } else {
        ERR_FATAL("npa_client.c", __LINE__, &client, &resource, 0);
    }
    if (client.following != nullptr) client.following->previous = client.previous;
}

npa_client* npa_new_client(const Wish& wish, npa_async* async) {
    npa_resource* resource = find_created(wish.resource);
    if (resource == nullptr) {
        log(framework.log, "\tFAILED npa_new_client \"%s\": resource \"%s\" does not exist",
            wish.name, wish.resource);
        return nullptr;
    }
    if ((resource->plugin->types & wish.type) == 0) {
        log(framework.log,
            "\tFAILED npa_new_client \"%s\": resource %s does not support client type %s",
            wish.name, wish.resource, npa_client_type_name(wish.type));
        return nullptr;
    }
    npa_client* client = make(framework.clients, npa_client{});
    client->name = wish.name;
    client->resource_name = wish.resource;
    client->resource = resource;
    client->type = wish.type;
    client->async = async;
    client->log = resource->log;
    client->issue = async != nullptr ? issue_later : issue_now;
    client->fresh = true;
    client->create_value = wish.value;

    CoreLock lock(resource->node_lock);
    if (join(*resource, *client, wish.pointer)) return client;
    core_pool_free(&framework.clients, client);
    return nullptr;
}

npa_client* create(const char* kind, const Wish& wish, npa_async* async) {
    if (wish.name == nullptr || length(wish.name) >= kNameSize) {
        ERR_FATAL("npa_client.c", __LINE__, wish.name, 0, 0);
    }
    const char* type = npa_client_type_name(wish.type);
    if (type == nullptr) return nullptr;
    log(framework.log,
        "npa_create_%s_client (resource_name: \"%s\") (client_name: \"%s\") (client_type: %s)",
        kind, wish.resource, wish.name, type);
    npa_client* client = npa_new_client(wish, async);
    if (client != nullptr) {
        log(framework.log,
            "\tend npa_create_%s_client (client: 0x%08x) (resource_name: \"%s\") (client_name: "
            "\"%s\") (client_type: %s)",
            kind, client, wish.resource, wish.name, type);
    } else {
        log(framework.log,
            "\tFAILED npa_create_%s_client (resource_name: \"%s\") (client_name: \"%s\") "
            "(client_type: %s)",
            kind, wish.resource, wish.name, type);
    }
    return client;
}

}  // namespace

const char* npa_client_type_name(std::uint32_t type) {
    for (std::uint32_t bit = 0; bit < std::size(kTypeNames); ++bit) {
        if (type == 1u << bit) return kTypeNames[bit];
    }
    return nullptr;
}

npa_client* npa_create_sync_client(const char* resource, const char* client, std::uint32_t type,
                                   std::uint32_t value, void* pointer) {
    return create("sync", {resource, client, type, value, pointer}, nullptr);
}

npa_client* npa_create_async_client(const char* resource, const char* client, std::uint32_t type,
                                    npa_callback callback, void* context, std::uint32_t value,
                                    void* pointer) {
    void* block = heap::malloc(sizeof(npa_async));
    if (block == nullptr) ERR_FATAL("npa_client.c", __LINE__, 0, 0, 0);
    heap::Ptr<npa_async> async(new (block) npa_async{callback, context, 0, 0, false});
    npa_client* made = create("async", {resource, client, type, value, pointer}, async.get());
    if (made != nullptr) async.release();
    return made;
}

void npa_destroy_client(npa_client* client) {
    if (client == nullptr) return;
    const npa_client gone = *client;
    log(gone.log,
        "npa_destroy_client (client: 0x%08x) (client_name: \"%s\") (resource_name: \"%s\")", client,
        gone.name, gone.resource_name);
    if (gone.async != nullptr) {
        kron_atomic_inc(&gone.async->posted);
        gone.async->destroyed = true;
        client->issue = issue_last;
    }
    npa_complete_request(client);
    {
        CoreLock lock(gone.resource->node_lock);
        leave(*gone.resource, *client);
        if (gone.resource->plugin->destroy != nullptr) gone.resource->plugin->destroy(client);
    }
    if (gone.async == nullptr || kron_atomic_dec_return(&gone.async->posted) == 0) {
        release_client(client);
    }
    log(gone.log,
        "\tend npa_destroy_client (client: 0x%08x) (client_name: \"%s\") (resource_name: \"%s\")",
        client, gone.name, gone.resource_name);
}

bool npa::has_client_of_type(const npa_resource& resource, std::uint32_t type) {
    const npa_client* client = resource.clients;
    while (client != nullptr && client->type != type) client = client->following;
    return client != nullptr;
}

void npa::release_client(npa_client* client) {
    heap::free(client->async);
    *client = {};
    core_pool_free(&framework.clients, client);
}
