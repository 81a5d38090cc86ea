// The client at the service for power saving. With the engine's lock.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/context.h"

namespace lwm2m_client {

void join_power_saving(lwm2m_context* context);  // unless it has; before every step
void end_power_saving(lwm2m_context* context);   // also when it has not begun

}  // namespace lwm2m_client
