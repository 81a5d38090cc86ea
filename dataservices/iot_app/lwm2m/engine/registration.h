// Registration, update and de-registration. What sends may give the engine's lock up, as
// `lwm2m_client::send_request` does.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/context.h"

// Registers the server, or with null every one, that is not registered and not held back. The
// result is that of the last; 1 when it was not its turn.
std::uint8_t registration_start(lwm2m_context* context, lwm2m_server* server,
                                std::uint32_t* timeout_s);
// 0, or 5.03 when the data call of a changed APN does not come up.
std::uint8_t registration_step(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);

// Has the next step send an update to that server, or with 0 to all. 0; 4.00 for one that is not
// registered; 4.04.
std::uint8_t registration_update(lwm2m_context* context, std::uint16_t short_id, bool with_objects);
// Sends it now.
std::uint8_t lwm2m_update_registration_for_server(lwm2m_context* context, lwm2m_server* server,
                                                  bool with_objects);

// Both de-register every server, and wait for no reply. The first also ends the time that
// applications have to make their objects; the second also stores each status.
void registration_deregister(lwm2m_context* context);
void lwm2m_deregister(lwm2m_context* context);

// The status of the first server that is registered, else `STATE_REG_FAILED`.
lwm2m_server_status get_current_regstatus(const lwm2m_context* context);
// Of all together. Only a server whose failure means a new bootstrap makes it pending or failed.
lwm2m_server_status registration_getStatus(const lwm2m_context* context);

// The version that a server has accepted. 0 or 1; without a record `*version` stays.
int lwm2m_store_version(std::uint16_t short_id, float version);
int lwm2m_load_version(std::uint16_t short_id, float* version);

namespace lwm2m_client {

// A server stays registered without a connection: an update follows later. The record anew; null
// when it is gone.
lwm2m_server* connect_registered(lwm2m_context* context, lwm2m_server* server);
// The next attempt by the configured schedule; at its end the server has failed.
void retry_registration(lwm2m_server* server);

}  // namespace lwm2m_client
