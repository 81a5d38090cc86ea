// Inside `session`: the machine's record.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/api/requests.h"
#include "m2m/lwm2m/session/session.h"

namespace lwm2m {

struct StateMachine {
    AgentId agent;
    M2MB_LWM2M_STATE state = M2MB_LWM2M_STATE_NONE;
    M2MB_LWM2M_CLIENT_STATE client_state = M2MB_LWM2M_CLIENT_DISABLED;
    M2MB_LWM2M_SETTINGS_T settings;
    TarnStaticClient* client;
    bool is_autonomous;
    bool has_rung;  // no further ring or end until a state changes or a turn is idle
    bool is_dereg_forced;
    std::uint64_t idle_start_ms;
    std::uint64_t last_traffic_ms;  // the idle time may begin later, while an answer is awaited
    std::uint64_t ring_ms;
    M2MB_LWM2M_RING last_ring;  // and when, for a host that has not heard it
    std::uint64_t last_ring_ms;
    // Owned: the answers to the last of each point into them.
    ResourceRequest* last_write;
    ResourceRequest* last_set;

    bool is_enabled() const {
        return state >= M2MB_LWM2M_STATE_ACK_WAIT && state <= M2MB_LWM2M_STATE_IDLE;
    }
};

namespace session_events {

enum Kind : std::uint8_t {
    kConnectionRequest = 0,
    kEndSession = 1,
    kInfo = 2,          // record: InfoNotice
    kServerStatus = 3,  // ServerNotice
    kMonitor = 4,       // ResourcePath
    kError = 5,
};

}  // namespace session_events

template <typename Record>
bool answer(Asker asker, M2MB_LWM2M_EVENT event, const Record& record) {
    return answer(asker, event, &record, sizeof record);
}

// For `kReadReq` to `kGetTypeReq`. Takes the request.
void serve_resource_request(StateMachine& machine, Primitive code, ResourceRequest* request);

}  // namespace lwm2m

void brant_lwm2m_state_machine_ring(lwm2m::StateMachine& machine, M2MB_LWM2M_RING type);
void brant_lwm2m_state_machine_event(const lwm2m::StateMachine& machine,
                                     lwm2m::session_events::Kind kind, std::uint8_t value,
                                     const void* record);
