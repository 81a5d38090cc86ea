// Reads the JSON format of OMA LwM2M 1.0, in which the bootstrap information is kept:
//
//     {"bn":"/0/1/","e":[{"n":"0","sv":"coap://10.0.2.2"},{"n":"1","bv":false}]}
//
// It is no general parser: it refuses exponents and unknown members, leaves escapes as they stand,
// and ends an entry at the first closing brace.
#pragma once

#include <cstddef>

#include "dataservices/iot_app/lwm2m/values/values.h"

// The number of objects in the new tree; 0 without the member "e"; -1 on any error.
int json_decode(const void* text, std::size_t length, lwm2m_value** out);
