// The queue of notifications that are held back while their server cannot be reached.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/observe.h"

namespace lwm2m_client {

// Takes the payload, and the watcher's next number. A watcher that holds as many as the
// configuration allows loses its oldest. False without memory.
bool hold(lwm2m_context* context, lwm2m_watcher& watcher, Reading& reading);

void remove_held(lwm2m_pending_notify** link);                   // and frees it
void drop_held(lwm2m_context* context, lwm2m_watcher* watcher);  // all of that one

}  // namespace lwm2m_client
