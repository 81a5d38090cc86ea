// Inside `server`: the requests of a registration, and what their answers and the step both do.
#pragma once

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"

namespace lwm2m {

using State = Lwm2mRegistrationState;

// Each takes the place of a request that this server has not answered yet. The first and the last
// set the state that follows.
void send_register(Lwm2mCoreContext* context, Server& server);
void send_update(Lwm2mCoreContext* context, Server& server);
void send_deregister(Lwm2mCoreContext* context, Server& server);

// What the new state will send has not been announced yet.
inline void enter(Server& server, State state) {
    server.state = state;
    server.is_event_announced = false;
}
// The pause behind a refusal begins with it, and no new data call cuts it short.
void enter_retry(Server& server, bool has_refused = false);

void tell_host(const char* text, const Server& server);
// The operator VZW's servers read in their Server instance whether the agent is registered.
void set_registration_field(Lwm2mCoreContext* context, const Server& server, bool is_registered);

inline bool is_for(Customization customization) {
    return brant_lwm2m_appconfig_get_operator_profile() == customization;
}

}  // namespace lwm2m
