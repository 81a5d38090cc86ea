// What the files of this folder share. It changes under the engine's lock.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/client/client.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"

// The thread's body.
void lwm2m_client_init(void*);
// Reads the configuration, and makes the objects and the context. Null on failure; either way
// `lwm2m_client::release` follows.
lwm2m_context* lwm2m_log_cfg();
// One wait of at most that long, and what its bits ask for.
void lwm2m_main_loop(lwm2m_context* context, std::uint32_t timeout_s);

namespace lwm2m_client {

inline constexpr std::uint8_t kStartByApplication = 1;  // a start-up mode

struct Run {
    bool exits;
    bool restarts;
    bool reboots;
    bool resets_to_factory;
    bool is_started;    // by an application's command
    bool has_given_up;  // it ends, and nobody has asked for that
    timer_type step_timer;
};
extern Run run;

void begin_factory_reset();            // it is carried out behind this pass of the main loop
void release(lwm2m_context* context);  // which may be null
void log_build_time();

// ---- Accounts. A start between these two forgets them, and takes those of the factory.

[[nodiscard]] bool begin_accounts();              // false when it cannot be noted
bool end_accounts(const lwm2m_context* context);  // false, and no end: a key cannot be stored

// ---- The network

void listen_to_device(std::uint8_t id);
// What has been told since the last call goes to the objects.
void take_device_news(lwm2m_context* context);
void await_home_network();  // at the start, if the module roams
void sit_out_roaming();     // after `NAS_IN_ROAMING_IND`

}  // namespace lwm2m_client
