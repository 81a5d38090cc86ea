// The four requests of the registration interface; messages.cpp also handles their replies. Any of
// them may give the engine's lock up, and the record may be gone afterwards.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

// Connects if it must. 0; 5.00; 5.03 without a connection, and the retry is then scheduled.
std::uint8_t send_registration(lwm2m_context* context, lwm2m_server* server);
// `changes` says what it tells: lifetime and binding, or else the objects. 0, also when it could
// not be sent; 5.00 when it could not be made.
std::uint8_t send_update(lwm2m_context* context, lwm2m_server* server, std::uint8_t changes);
void send_deregistration(lwm2m_context* context, lwm2m_server* server);

// Without an answer, or a connection. A server that has registered the client hears an update
// later; when its lifetime is over, the next registration follows by the configured schedule.
void outlast_silence(lwm2m_server* server);

}  // namespace lwm2m_client
