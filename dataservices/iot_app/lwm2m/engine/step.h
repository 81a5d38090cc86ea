// The life of a context, and the step that takes the client through bootstrap and registration.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "dataservices/iot_app/lwm2m/engine/context.h"

// Null without user data or memory. The caller's thread is the one that steps and closes it.
lwm2m_context* lwm2m_init(void* user_data);
// The objects stay the caller's; 0, 1 and 3 must be among them. 0, 4.00 or 5.00.
std::uint8_t lwm2m_configure(lwm2m_context* context, const char* alternate_path,
                             std::uint16_t count, lwm2m_object* const* objects);
// These two tell the servers of a client that is ready.
std::uint8_t lwm2m_add_object(lwm2m_context* context, lwm2m_object* object);
std::uint8_t lwm2m_remove_object(lwm2m_context* context, std::uint16_t object_id);
// Frees all but the objects and the two lists of APNs. Nobody is de-registered.
void lwm2m_close(lwm2m_context* context);

// Does what is due, and lowers `*timeout_s` to what is due next. It may wait, without the engine's
// lock, for data calls, names and handshakes. With 5.03 the client cannot go on.
std::uint8_t lwm2m_step(lwm2m_context* context, std::uint32_t* timeout_s);

// A new text, or null. Kind 7 has the subscriber number beside the IMEI, 8 and 9 have the IMSI.
char* lwm2m_build_endpoint_name(lwm2m_context* context, std::uint8_t kind);

namespace lwm2m_client {

inline constexpr char kBootstrapWaitFile[] = "/datatx/lwm2m/m2m_bststus";

// The next initial state reads the subscriber number and makes the endpoint names anew.
void forget_names();

// A registration tells the SIM's number, and perhaps its name. With another SIM than before, those
// are made anew and so is every registration.
void take_sim(lwm2m_context* context);

const char* state_name(std::uint8_t state);
void set_state(lwm2m_context* context, lwm2m_client_state state);  // and logs it

bool is_stepping_thread();

}  // namespace lwm2m_client
