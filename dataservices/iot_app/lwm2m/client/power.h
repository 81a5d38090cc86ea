// The client at the service for power saving. With the engine's lock.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

// Unless it has, or is not to take part. From then on the module stays on until the client votes.
void join_power_saving();
void leave_power_saving();
// A pause between two lives of the client. The module may go off, and then for `asleep_s`.
void rest(std::uint32_t seconds, std::uint32_t asleep_s);

}  // namespace lwm2m_client
