#include "m2m/at/lwm2m/commands.h"
#include "m2m/m2mb/parser_service/parser_service.h"

namespace at_lwm2m {
namespace {

// The service's other commands wait meanwhile. A full queue of the agent's takes 13 s.
constexpr std::uint32_t kAnswerWaitMs = 30000;

Link g_link;

// The session's state, then the client's.
bool tell_status(std::span<std::uint8_t> out) {
    M2MB_LWM2M_GET_STAT_RES_T answer;
    if (!g_link.ask(M2MB_LWM2M_GET_STAT_RES, answer, m2mb_lwm2m_get_stat)) return false;
    out[0] = answer.state;
    out[1] = answer.client_state;
    return true;
}

bool set_value(const at_parser::Resource& to, std::span<const std::uint8_t> value) {
    const m2mb_lwm2m_uri uri{M2MB_LWM2M_RESOURCE_INSTANCE, to.object, to.instance, to.resource,
                             to.resource_instance};
    M2MB_LWM2M_SET_RES_T answer;
    return g_link.ask(M2MB_LWM2M_SET_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_set(handle, &uri, value.data(), value.size());
    });
}

}  // namespace

void serve_modem_commands() {
    if (g_link.open(m2mb_os_ms2ticks(kAnswerWaitMs))) at_parser::agent = {tell_status, set_value};
}

}  // namespace at_lwm2m
