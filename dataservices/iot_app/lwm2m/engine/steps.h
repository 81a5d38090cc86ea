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
