// The platform's LwM2M client: one thread that makes the context and the objects, steps the engine
// and waits for the bits of `lwm2m_client_sig`. It runs when "/datatx/lwm2m_app_autostart" exists.
//
// cycle.cpp is one life of the client, from its start conditions to its shutdown; setup.cpp makes
// and releases what it needs, and main_loop.cpp is one wait with what follows from it.
// network.cpp hears of the modem. receive.h is the way of a server's requests, sms.h that of
// wake-up messages; positions.h gets fixes, and power.h joins power saving.
// docs/lwm2m-client.md tells how to use it.
#pragma once

#include <cstdint>

#include "core/kernel/threads.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"

int lwm2m_client_start();  // init function

namespace lwm2m_client {

inline constexpr char kEnableFile[] = "/datatx/lwm2m_app_autostart";

kron_thread_t thread();  // null when it has ended

// With the engine's lock.
lwm2m_client_state engine_state();  // `STATE_INITIAL` without a context
apn_cfg* active_apns();
bool is_ready();  // for applications: it is initialised, and no end has been ordered
std::uint8_t battery_level_threshold();

// What the client's thread calls, with the engine's lock, and does not hold itself. While one is
// null, its step is left out. What waits for long gives the lock up itself.
struct ClientHooks {
    void (*claim_requests)();  // once, from `lwm2m_client_start`, without the lock
    int (*load_rebootstrap_request)(bool* is_requested);  // 0 is success
};
extern ClientHooks client_hooks;

}  // namespace lwm2m_client
