// The LwM2M client's service for applications. dxi_lwm2m.h has their calls.
//
//     registry.cpp     who has registered, and the client's messages to them
//     instances.cpp    their instances; values.cpp, get and set; observe.cpp, changes
//     payloads.cpp     encoding and decoding; messages.cpp, what they send to servers
//     servers.cpp      periods, lifetimes, wake-up and start; files.cpp, what outlasts a restart
//     requests.cpp     the way in for customer modules, whose input copier.h checks and copies
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/service/dxi_lwm2m.h"

// Before `lwm2m_client_start`: gives the client and its engine their calls to this service.
void lwm2m_service_connect();

// Among the client's own objects, or those of any application.
bool lwm2m_instance_exists(std::uint16_t object_id, std::uint16_t instance_id);
