// The object layer: finds the object and instance of a request, checks the current server's rights,
// decodes the payload and calls the object.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/context.h"
#include "dataservices/iot_app/lwm2m/engine/kinds.h"
#include "dataservices/iot_app/lwm2m/values/values.h"

struct lwm2m_data;

namespace lwm2m_client {

// Some values are the modem's, and everybody waits while they are read.
inline constexpr std::uint32_t kModemPatienceMs = 2000;

// In place of a resource instance: the path names none.
inline constexpr std::uint16_t kWholeResource = kNoId;

// Walks a list whose nodes are `Node`s: `for (server_instance& server : object->all<...>())`.
template <class Node>
struct Nodes {
    Nodes begin() const { return *this; }
    Nodes end() const { return {nullptr}; }
    bool operator==(const Nodes&) const = default;
    Node& operator*() const { return *node; }
    void operator++() { node = static_cast<Node*>(node->next); }

    Node* node;
};

template <class Node>
Nodes<Node> each(Node* head) {
    return {head};
}

}  // namespace lwm2m_client

// An object's own record derives from this.
struct lwm2m_instance {
    lwm2m_instance* next;
    std::uint16_t id;
};

// A count of 0 asks for all resources, in a new array; else for those whose ids are set. The caller
// frees the array, also after a failure. `server` may be null.
using lwm2m_read_callback = std::uint8_t(std::uint16_t instance_id, int* count,
                                         lwm2m_value** values, lwm2m_object* object,
                                         std::uint16_t resource_instance, lwm2m_server* server);
using lwm2m_discover_callback = std::uint8_t(std::uint16_t instance_id, int* count,
                                             lwm2m_value** values, lwm2m_object* object,
                                             lwm2m_server* server);
// `method` is `coap::kPut`, which replaces, or `coap::kPost`.
using lwm2m_write_callback = std::uint8_t(std::uint16_t instance_id, int count, lwm2m_value* values,
                                          lwm2m_object* object, std::uint16_t resource_instance,
                                          std::uint8_t method, bool is_bootstrap);
using lwm2m_execute_callback = std::uint8_t(std::uint16_t instance_id, std::uint16_t resource_id,
                                            const std::uint8_t* argument, std::size_t length,
                                            lwm2m_object* object);
using lwm2m_create_callback = std::uint8_t(std::uint16_t instance_id, int count,
                                           lwm2m_value* values, lwm2m_object* object,
                                           bool is_bootstrap);
using lwm2m_delete_callback = std::uint8_t(std::uint16_t instance_id, lwm2m_object* object);
using lwm2m_notify_check_callback = std::uint8_t(std::uint16_t instance_id, lwm2m_object* object,
                                                 bool* is_enabled);
// Sets the first resource of the first instance. 1 is success.
using lwm2m_app_set_callback = int(const lwm2m_data* request, lwm2m_object* object);
// See `lwm2m_client::get_for_application`. 0 is success.
using lwm2m_app_get_callback = int(std::uint8_t flags, std::uint32_t ids, lwm2m_data* result,
                                   lwm2m_object* object);

// An operation whose callback is null answers 4.05.
struct lwm2m_object {
    template <class Instance = lwm2m_instance>
    Instance* find(std::uint16_t instance_id) const {
        return static_cast<Instance*>(lwm2m_idlist_find(instances, instance_id));
    }
    template <class Instance = lwm2m_instance>
    lwm2m_client::Nodes<Instance> all() const {
        return {static_cast<Instance*>(instances)};
    }

    // A zeroed instance, already in the list; null without memory.
    template <class Instance>
    Instance* add(std::uint16_t instance_id) {
        auto* instance = static_cast<Instance*>(lwm2m_calloc(1, sizeof(Instance)));
        if (instance == nullptr) return nullptr;
        instance->id = instance_id;
        instances = lwm2m_idlist_add<lwm2m_instance>(instances, instance);
        return instance;
    }
    // Out of the list, not freed; null when it is not there.
    template <class Instance = lwm2m_instance>
    Instance* take(std::uint16_t instance_id) {
        lwm2m_instance* instance = nullptr;
        instances = lwm2m_idlist_remove(instances, instance_id, &instance);
        return static_cast<Instance*>(instance);
    }

    lwm2m_object* next;
    std::uint16_t id;
    lwm2m_instance* instances;
    lwm2m_read_callback* read;
    lwm2m_write_callback* write;
    lwm2m_execute_callback* execute;
    lwm2m_create_callback* create;
    lwm2m_delete_callback* remove;
    lwm2m_discover_callback* discover;  // a multiple resource has its count and no array
    lwm2m_notify_check_callback* notify_check;
    lwm2m_app_set_callback* app_set;
    lwm2m_app_get_callback* app_get;
    // Takes a value that has changed on the device, and that no server may write. 2.04 or why not.
    std::uint8_t (*change)(const lwm2m_value* value, lwm2m_object* object);
    int (*store)(lwm2m_instance* instance);  // after the engine has changed it; 0 or -1
    void (*clean)(lwm2m_object* object);     // frees the instances; flash stays as it is
};

// ---- Requests. What they hand out is the caller's, for `lwm2m_free` and `value_array_free`.

// `values` and `count` may be null; otherwise they get what was read.
std::uint8_t object_read(lwm2m_context* context, lwm2m_uri* path, std::uint16_t* format,
                         std::uint8_t** payload, std::size_t* length, lwm2m_value** values,
                         int* count, lwm2m_server* server);
// Hands out nothing when it fails.
std::uint8_t object_readData(lwm2m_context* context, const lwm2m_uri* path, int* count,
                             lwm2m_value** values, lwm2m_server* server);
// The second half of `object_read`.
std::uint8_t object_serialize(lwm2m_uri* path, int count, lwm2m_value* values,
                              std::uint16_t* format, std::uint8_t** payload, std::size_t* length);
// Of `request`, which may be null, only the block options count. A bootstrap write needs no right,
// and creates the instance that is not there.
std::uint8_t object_write(lwm2m_context* context, const lwm2m_uri* path, std::uint16_t format,
                          const coap_message* request, const void* payload, std::size_t length,
                          std::uint8_t method, bool is_bootstrap);
std::uint8_t object_execute(lwm2m_context* context, const lwm2m_uri* path,
                            const std::uint8_t* argument, std::size_t length);
// The path gets the new instance. A bootstrap server's instance is the one that the path names.
std::uint8_t object_create(lwm2m_context* context, lwm2m_uri* path, std::uint16_t format,
                           const void* payload, std::size_t length, bool is_bootstrap = false);
// From a decoded instance, without an access check, under the lowest free id. A bootstrap server's
// keeps its own id, and is written (2.04) when it exists.
std::uint8_t object_createInstance(lwm2m_context* context, lwm2m_uri* path,
                                   const lwm2m_value* instance, bool is_bootstrap = false);
std::uint8_t object_delete(lwm2m_context* context, const lwm2m_uri* path);
// No access check. A Security instance takes its Server instance with it.
std::uint8_t object_delete_bootstrap(lwm2m_context* context, const lwm2m_uri* path);
std::uint8_t object_discover(lwm2m_context* context, lwm2m_uri* path, std::uint8_t** payload,
                             std::size_t* length, lwm2m_server* server);
// 2.05 when attributes may be written to the path.
std::uint8_t object_checkReadable(lwm2m_context* context, const lwm2m_uri* path,
                                  lwm2m_server* server);
std::uint8_t object_checkNumeric(lwm2m_context* context, const lwm2m_uri* path,
                                 lwm2m_server* server);
bool object_isInstanceNew(lwm2m_context* context, std::uint16_t object_id,
                          std::uint16_t instance_id);

// ---- Rights of the current server

std::uint8_t checkAuthForRead(lwm2m_context* context, const lwm2m_uri* path);  // 2.04 or 4.01
// For an application's object: 0, 4.01, or 4.00 for an `lwm2m_message_type` without a right.
std::uint8_t validate_ex_object_permissions(lwm2m_context* context, const lwm2m_uri* path,
                                            std::uint8_t operation);

// ---- Lists of links

inline constexpr std::size_t kLwm2mLinkListSize = 1024;

// The length of the terminated text; 0 when it does not fit.
int object_getRegisterPayload(lwm2m_context* context, lwm2m_server* server, char* buffer,
                              std::size_t size);
// `object_id` may be `kNoId`, for all. 0 when the list is too long.
std::uint8_t object_bs_discover(lwm2m_context* context, std::uint16_t object_id,
                                std::uint8_t** payload, std::size_t* length);

// ---- Server records. These answer 0 or -1.

// Makes one for each Security instance that has none.
int object_update_lifetime(lwm2m_context* context);
// After a write or execute on the Server object: the record takes the instance's values and the
// pending changes.
int object_UpdateServerList(lwm2m_context* context, std::uint16_t short_id);

lwm2m_instance* prv_findServerInstance(lwm2m_object* servers, std::uint16_t short_id);
int prv_getMandatoryInfo(lwm2m_object* servers, std::uint16_t instance_id, lwm2m_server* server);
int prv_getDefMinMaxPeriod(lwm2m_object* servers, std::uint16_t instance_id, lwm2m_server* server);

namespace lwm2m_client {

// Among the objects of the running client; null also while it does not run.
lwm2m_object* find_object(std::uint16_t id);

// Only the object's own delete: no check, and nobody is told.
std::uint8_t delete_instance(lwm2m_context* context, std::uint16_t object_id,
                             std::uint16_t instance_id);

// A resource has changed on the device.
void report_change(std::uint16_t object_id, std::uint16_t instance_id, std::uint16_t resource_id);

// Its instances and the record, in memory only. Null is ignored.
void free_object(lwm2m_object* object);

constexpr lwm2m_uri path_of(std::uint16_t object) { return {LWM2M_URI_OBJECT, object, 0, 0, 0}; }
constexpr lwm2m_uri path_of(std::uint16_t object, std::uint16_t instance) {
    return {LWM2M_URI_OBJECT | LWM2M_URI_INSTANCE, object, instance, 0, 0};
}
constexpr lwm2m_uri path_of(std::uint16_t object, std::uint16_t instance, std::uint16_t resource) {
    return {LWM2M_URI_OBJECT | LWM2M_URI_INSTANCE | LWM2M_URI_RESOURCE, object, instance, resource,
            0};
}

// "/3/0/1", for a log line: `PathText(path).text`.
struct PathText {
    explicit PathText(const lwm2m_uri* path);
    char text[28];
};

}  // namespace lwm2m_client
