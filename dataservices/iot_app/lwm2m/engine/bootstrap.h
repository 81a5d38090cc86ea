// The client's side of a bootstrap: bootstrap.cpp asks for it, and bootstrap_commands.cpp carries
// out what the bootstrap server then says.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/management.h"

void bootstrap_start(lwm2m_context* context);
// May give the engine's lock up.
void bootstrap_step(lwm2m_context* context, std::uint32_t now, std::uint32_t* timeout_s);
// Of all together: `STATE_BS_PENDING`, `STATE_BS_FINISHED` or `STATE_BS_FAILED`.
lwm2m_server_status bootstrap_getStatus(lwm2m_context* context);

// ---- Commands. They answer like `dm_handleRequest`.

std::uint8_t bootstrap_handleCommand(lwm2m_context* context, lwm2m_uri* path, lwm2m_server* server,
                                     const coap_message* request, coap_message* response);
std::uint8_t bootstrap_handleDeleteAll(lwm2m_context* context, coap_session_id session);
std::uint8_t bootstrap_handleFinish(lwm2m_context* context, coap_session_id session);

// 0 when the server may give commands; one that was asked to has then begun. Else `kNoAnswer`.
std::uint8_t prv_checkServerStatus(lwm2m_server* server);

namespace lwm2m_client {

// Each command gives the server another exchange lifetime.
void acknowledge(lwm2m_server* server);

// Of one object, or with `kNoId` of all.
std::uint8_t bootstrap_discover(lwm2m_context* context, std::uint16_t object_id,
                                coap_message* response);

}  // namespace lwm2m_client
