#include <algorithm>
#include <iterator>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/session/machine.h"

TRACE_SOURCE("lwm2m_state_machine", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::session_events;

namespace {

constexpr const char* kKindNames[] = {"CONN REQ", "END SESSION", "INFO",   "SERVER STATUS",
                                      "MONITOR",  "ERROR",       "EVT_MAX"};

constexpr int kNotTold = -1;
// By `ServerEvent`.
constexpr struct {
    const char* name;
    int told_as;
} kServerEvents[] = {
    {"NONE", kNotTold},
    {"BOOTSTRAPPING", M2MB_LWM2M_CLIENT_BOOTSTRAPPING},
    {"BOOTSTRAPPED", M2MB_LWM2M_CLIENT_BOOTSTRAPPED},
    {"REGISTERING", M2MB_LWM2M_CLIENT_REGISTERING},
    {"REGISTERED", M2MB_LWM2M_CLIENT_REGISTERED},
    {"DEREGISTERING", kNotTold},
    {"DEREGISTERED", M2MB_LWM2M_CLIENT_DISABLED},
    {"SUSPENDING", kNotTold},
    {"SUSPENDED", M2MB_LWM2M_CLIENT_SUSPENDED},
    {"REREG", kNotTold},
    {"SRV_EVT_MAX", kNotTold},
};

template <typename Record>
void tell(M2MB_LWM2M_EVENT event, const Record& record) {
    broadcast(event, &record, sizeof record);
}

m2mb_lwm2m_uri uri_of(std::uint8_t level, const ResourcePath& path) {
    return {level, path.object, path.instance, path.resource, path.resource_instance};
}

void tell_info(const InfoNotice* notice) {
    M2MB_LWM2M_INFO_IND_T info{};
    m2mb_lwm2m_uri uri{};
    if (notice == nullptr) {
        AGENT_TRACE(ERROR, "Event Notification request without the event Info payload!");
    } else if (notice->kind == M2MB_LWM2M_INFO_EXECUTED) {
        uri = uri_of(M2MB_LWM2M_RESOURCE_INSTANCE, notice->path);
        info = {notice->kind, &uri, sizeof uri};
    } else if (notice->kind <= M2MB_LWM2M_INFO_DEVICE_REBOOT) {
        info = {notice->kind, &notice->value, sizeof notice->value};
    } else {
        info.type = notice->kind;
    }
    tell(M2MB_LWM2M_INFO_IND, info);
}

void tell_server_status(const ServerNotice& notice) {
    const auto& row =
        kServerEvents[std::min<std::size_t>(notice.event, std::size(kServerEvents) - 1)];
    if (row.told_as == kNotTold) {
        AGENT_TRACE(LOG, "  SRV Info w/o cbk: %s", row.name);
        return;
    }
    tell(M2MB_LWM2M_SRV_INFO_IND,
         M2MB_LWM2M_SRV_INFO_IND_T{std::uint8_t(row.told_as), notice.short_server_id, {}});
}

}  // namespace

void brant_lwm2m_state_machine_ring(StateMachine& machine, M2MB_LWM2M_RING type) {
    AGENT_TRACE(LOG, "EVENT: RING of type %d", type);
    if (machine.has_rung) return;
    // What an SMS asks for is due at once; all else is announced ahead.
    const bool is_ahead = type != M2MB_LWM2M_RING_SMS && type != M2MB_LWM2M_RING_BOOTSTRAP;
    machine.ring_ms = is_ahead ? Lwm2mCore_GetTickCountMs() : 0;
    AGENT_TRACE(LOG, "Ring sent at timestamp=%d", int(machine.ring_ms / 1000));
    tell(M2MB_LWM2M_RING_IND, M2MB_LWM2M_RING_IND_T{type, machine.settings.apn_class, {}});
    machine.has_rung = true;
    machine.last_ring = type;
    machine.last_ring_ms = Lwm2mCore_GetTickCountMs();
}

void brant_lwm2m_state_machine_event(const StateMachine& machine, Kind kind, std::uint8_t value,
                                     const void* record) {
    AGENT_TRACE(LOG, "EVENT: %s", kKindNames[kind]);
    // A server has its answer for what it has executed or written: that is told in any case.
    if (machine.has_rung && kind != kInfo && kind != kMonitor) return;
    if (kind == kEndSession) {
        tell(M2MB_LWM2M_SESSION_END_IND, M2MB_LWM2M_SESSION_END_IND_T{value, machine.state});
    } else if (kind == kInfo) {
        tell_info(static_cast<const InfoNotice*>(record));
    } else if (kind == kServerStatus && record != nullptr) {
        tell_server_status(*static_cast<const ServerNotice*>(record));
    } else if (kind == kMonitor && record != nullptr) {
        tell(M2MB_LWM2M_MON_INFO_IND, uri_of(value, *static_cast<const ResourcePath*>(record)));
    }
}
