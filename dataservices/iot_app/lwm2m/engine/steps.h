// The connections, as the engine's step and the registration call them: with the engine's lock,
// which all four give up while they wait. While one is null, its step is left out.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

enum class CallKind : std::uint8_t { kBootstrap, kRegistration };
using OnlyServer = std::optional<std::uint16_t>;  // a short server id; none: all servers

struct Steps {
    int (*start_data_calls)(lwm2m_context* context, CallKind kind, OnlyServer only);
    void (*stop_data_calls)(lwm2m_context* context, CallKind kind, OnlyServer only,
                            bool keeps_shared);
    int (*connect_server)(lwm2m_server* server, lwm2m_context* context);
    void (*reconnect_server)(lwm2m_context* context, lwm2m_server* server);
};

extern Steps steps;

// Calls a hook unless it is null, and drops its result.
template <class Hook, class... Arguments>
void call(Hook* hook, Arguments... arguments) {
    if (hook != nullptr) hook(arguments...);
}

}  // namespace lwm2m_client
