// Fixes for the Location object: for reads, which wait for one, and shortly before an observation
// falls due, for which a thread watches. All of this is called with the engine's lock.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/engine.h"

// After their bits of the client's signal. The last two may give the lock up.
void lwm2m_location_interval();
void lwm2m_location_fetch();
void lwm2m_location_pending_read();

void lwm2m_location_thread_start();
void lwm2m_location_thread_stop();  // waits for its end; also when it was not started

// In the location task, without the lock: that resource has a new value.
void lwm2m_location_cb(const char* path);

namespace lwm2m_client {

void open_positions();          // the queue of reads, and what the location service is lent
void close_positions();         // and the service; reads that still wait are dropped
void start_location_service();  // unless it runs

void take_position_news(lwm2m_context* context);  // tells the observers what the callback has heard

}  // namespace lwm2m_client
