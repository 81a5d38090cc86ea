// What the engine's step and the registration call and do not hold themselves. While one is null,
// its step is left out. All are called with the engine's lock.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

enum class CallKind : std::uint8_t { kBootstrap, kRegistration };
using OnlyServer = std::optional<std::uint16_t>;  // a short server id; none: all servers

struct Steps {
    // Connections. These four give the lock up while they wait.
    int (*start_data_calls)(lwm2m_context* context, CallKind kind, OnlyServer only, bool waits);
    void (*stop_data_calls)(lwm2m_context* context, CallKind kind, OnlyServer only,
                            bool keeps_shared);
    int (*connect_server)(lwm2m_server* server, lwm2m_context* context);
    void (*reconnect_server)(lwm2m_context* context, lwm2m_server* server);

    // Bootstrap.
    void (*bootstrap_start)(lwm2m_context* context);
    void (*bootstrap_step)(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);
    lwm2m_server_status (*bootstrap_status)(lwm2m_context* context);

    // Observation.
    void (*observe_step)(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);
    void (*remove_observed_for_server)(lwm2m_context* context, lwm2m_server* server);
    void (*delete_all_observations)(lwm2m_context* context);
    void (*free_observations)(lwm2m_context* context);  // and what is held back; in memory only

    // A value that has changed on the device, as a text.
    void (*set_resource_text)(lwm2m_context* context, const char* path, const char* text);

    // Power saving; called only while it is enabled.
    int (*psm_remove_server)(lwm2m_context* context, std::uint16_t short_id);
    void (*psm_expiry)(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);

    // The objects of applications, and the time that they are given to make them.
    bool (*is_in_window)();
    void (*stop_window)();
    void (*store_registered)(lwm2m_server* server, bool has_succeeded);
    void (*check_registered)(lwm2m_server* server);   // may ask for an update
    void (*forget_registered)(lwm2m_server* server);  // at every step of an unregistered server
    void (*free_object_lists)(lwm2m_server* server);  // both, in memory only
};

extern Steps steps;

// Calls a hook unless it is null, and drops its result.
template <class Hook, class... Arguments>
void call(Hook* hook, Arguments... arguments) {
    if (hook != nullptr) hook(arguments...);
}

inline bool is_in_window() { return steps.is_in_window != nullptr && steps.is_in_window(); }

}  // namespace lwm2m_client
