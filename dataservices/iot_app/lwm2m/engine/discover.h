// The answer to a discover: links, with the attributes that the asking server has written.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/applications.h"

// Both answer the length of a new text without terminator, or -1 beyond 1024 bytes.

// A resource's path becomes that of its instance.
int discover_serialize(lwm2m_context* context, lwm2m_uri* path, int count,
                       const lwm2m_value* records, std::uint8_t** out);
// For an object without instances.
int discover_object_link(lwm2m_context* context, lwm2m_uri* path, std::uint8_t** out);
