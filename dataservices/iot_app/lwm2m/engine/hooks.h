// The calls of the engine and the objects to what stands above them. While one is null, its step is
// left out.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "dataservices/iot_app/lwm2m/engine/instances.h"

namespace lwm2m_client {

// For each instance; and once, with `kNoId`, for an object that has none.
using InstanceVisitor = void (*)(void* user, std::uint16_t object_id, std::uint16_t instance_id);

struct Hooks {
    // Connections.
    int (*store_credentials)(security_instance* instance, std::uint16_t short_id);  // 0 or -1
    bool (*has_profile_changed)(std::uint16_t short_id);

    // What a discover shows for an application's object; null for nothing.
    const lwm2m_attributes* (*find_application_attributes)(const lwm2m_uri* path);

    // The applications that observe a resource of objects 5, 9 and 15. 1 when one has taken it.
    int (*tell_observers)(std::uint8_t mask, std::uint16_t object_id, std::uint16_t instance_id,
                          std::uint16_t resource_id, const lwm2m_data* data);

    void (*on_update_answered)();  // also when the server has refused it
    // A server's record has gone, or leads to another one: what it has observed is over.
    void (*on_server_gone)(std::uint16_t short_id);
    void (*on_step)();

    // Applications. The second is called under `application_mutex`.
    int (*send_to_applications)(lwm2m_info* message);  // 0 is success
    void (*list_application_objects)(InstanceVisitor visit, void* user);
};

extern Hooks hooks;

}  // namespace lwm2m_client
