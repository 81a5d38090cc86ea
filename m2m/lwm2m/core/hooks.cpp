#include "m2m/lwm2m/core/hooks.h"

#include "m2m/lwm2m/base/primitives.h"
#include "m2m/lwm2m/base/tasks.h"

namespace lwm2m {

namespace {

TransportHooks g_transport;
ServerHooks g_servers;
SessionHooks g_session;
KeyHooks g_keys;

}  // namespace

void register_transport(const TransportHooks& hooks) { g_transport = hooks; }
void register_servers(const ServerHooks& hooks) { g_servers = hooks; }
void register_session(const SessionHooks& hooks) { g_session = hooks; }
void register_keys(const KeyHooks& hooks) { g_keys = hooks; }

const TransportHooks& transport() { return g_transport; }
const ServerHooks& servers() { return g_servers; }
const SessionHooks& session() { return g_session; }
const KeyHooks& keys() { return g_keys; }

bool tell_session(std::uint8_t primitive) {
    const AgentId agent = peek_agent_id();
    return g_session.brant_lwm2m_sm_exists() && brant_lwm2m_primitive_queue_ready(agent) &&
           brant_lwm2m_primitive_send(agent, static_cast<Primitive>(primitive), nullptr) == 0;
}

}  // namespace lwm2m
