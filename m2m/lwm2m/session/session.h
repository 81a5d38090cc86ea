// An agent's state machine: when it may talk to its servers, and what it tells the host.
//
//     DISABLED --enable--> ACK_WAIT --ack--> ACTIVE --silence--> IDLE --ring--> ACK_WAIT
//     ACTIVE --disable--> DEREGISTERING --deregistered--> DISABLED
//     ACK_WAIT, IDLE --disable, ring--> DEREG_WAIT --ack--> DEREGISTERING
//
// Without acknowledgement an enable leads straight to ACTIVE, and it stays there. An autonomous
// machine stays in DISABLED and allows everything.
//
// session.cpp has the transitions, events.cpp what all handles hear, and answers.cpp the requests
// that change no state. All calls mean the calling task's machine, and answer 0 or -1 unless they
// say otherwise.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/primitives.h"
#include "m2m/lwm2m/core/hooks.h"

namespace lwm2m {

// There while the agent is enabled, so that it can go on after power saving.
inline constexpr char kEnabledFile[] = "lwm2m_enabled";

void register_state_machine();  // with the core, once before agents run

}  // namespace lwm2m

int brant_lwm2m_state_machine_init(TarnStaticClient* client, bool is_autonomous);
int brant_lwm2m_state_machine_deinit();
// Takes the record. `kMsgNone`, for a turn without a primitive, lets the time pass.
int brant_lwm2m_state_machine_update(lwm2m::Primitive code, void* record);

bool brant_lwm2m_sm_exists();
bool brant_lwm2m_sm_may_run();
bool brant_lwm2m_sm_dereg_pending();
bool brant_lwm2m_sm_disabled_by_host();  // since the last enable; the module maker's agent
bool brant_lwm2m_sm_can_transmit();
bool brant_lwm2m_sm_force_dereg();                      // true once in each DEREGISTERING
int brant_lwm2m_sm_get_param(int parameter, int* out);  // a `SessionParameter`
constexpr std::uint32_t brant_lwm2m_sm_loop_period() { return 500; }  // milliseconds

// Posts `kSrvInfoInd` to the calling agent. `server` may be null.
int brant_lwm2m_send_srv_info(const lwm2m::Server* server, lwm2m::ServerEvent event);

// Forgets the server that `m2mb_lwm2m_sts` chose. 0, 254 for no agent, or 255.
int brant_lwm2m_sts_factory_reset(int agent);
