/*
 * Serves the commands that switch the agent on and off, show its settings and state, acknowledge,
 * pick a server, watch objects and create instances. Each callback sorts out the command form,
 * checks the parameters and then puts a request to the agent through command.link.ask, whose
 * success decides the result. Nothing is remembered here between commands: settings, state and the
 * watched objects are asked for each time. Where a command names an agent, that agent must be
 * chosen on the handle before the request is made.
 */
#include <cstdio>
#include <cstring>
#include <iterator>

#include "m2m/at/lwm2m/commands.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atlwm2m", TC_LWM2M);

using namespace at_lwm2m;

namespace {

constexpr int kLastApnClass = 6, kLongestGuardSeconds = 100;
// 999 in place of a server's code means that a URL follows. Codes from 100 to 998 are refused.
constexpr std::uint32_t kOwnServer = 999, kLastServerCode = 99;
constexpr int kFirstOwnObject = 7;  // those below have no instances of the host's

// Both ends are left out: the disabled state and any number from M2MB_LWM2M_STATE_MAX up count as
// not enabled.
bool is_enabled(std::uint8_t state) {
    return state > M2MB_LWM2M_STATE_DISABLED && state < M2MB_LWM2M_STATE_MAX;
}

// Switching on and reading the settings share this request and its answer; the action inside the
// request tells them apart.
bool ask_enable(const Command& command, const M2MB_LWM2M_ENABLE_REQ_T& request,
                M2MB_LWM2M_ENABLE_RES_T& answer) {
    return command.link.ask(M2MB_LWM2M_ENABLE_RES, answer,
                            [&](auto* handle) { return m2mb_lwm2m_enable(handle, &request); });
}

// The first parameter that is empty ends them.
bool take_settings(const Command& command, M2MB_LWM2M_SETTINGS_T& settings) {
    // The rows refer to the caller's fields, so each accepted value is stored at once. After a
    // failure the earlier ones have already changed, and the caller must not use the settings.
    const struct {
        std::uint8_t& field;
        std::uint8_t least, most;
    } rows[] = {
        {settings.apn_class, 1, kLastApnClass},
        {settings.ack_mode, 0, 1},
        {settings.guard_request_seconds, 1, kLongestGuardSeconds},
        {settings.guard_release_seconds, 1, kLongestGuardSeconds},
    };
    // Parameter 0 is the switch itself, so the first row belongs to parameter 1.
    for (unsigned index = 1; index <= std::size(rows) && command.has(index); ++index) {
        const auto& row = rows[index - 1];
        const auto value = command.number(index, row.most);
        // A field whose limit is below ten must also pass as a single digit. The two guard times
        // need only lie between 1 and 100.
        if (!value || *value < row.least || (row.most < 10 && !command.digit(index))) return false;
        row.field = *value;
    }
    return true;
}

Outcome switch_agent(const Command& command) {
    if (command.count() < 1 || command.count() > 5) return kNotSupported;
    // A first parameter that is no digit equals neither 0 nor 1, so it passes this test and fails
    // at the one below. Switching off takes no further parameters.
    if (command.digit(0) == 0) {
        if (command.count() > 1) return kNotSupported;
        M2MB_LWM2M_STATE_RES_T answer;
        return ok_if(command.link.ask(M2MB_LWM2M_DISABLE_RES, answer, m2mb_lwm2m_disable));
    }
    // These are the defaults. take_settings writes only the fields that the host gives, so "1,3"
    // changes the first and leaves the other three.
    M2MB_LWM2M_ENABLE_REQ_T request{{0, 1, 5, 5}, M2MB_LWM2M_ENABLE};
    M2MB_LWM2M_ENABLE_RES_T answer;
    return ok_if(command.digit(0) == 1 && take_settings(command, request.settings) &&
                 ask_enable(command, request, answer));
}

Outcome tell_settings(const Command& command) {
    M2MB_LWM2M_ENABLE_RES_T answer;
    if (!ask_enable(command, {{}, M2MB_LWM2M_READ_ENABLE}, answer)) return kNotAllowed;
    // Without an enabled agent the settings mean nothing, so the line has only the 0.
    if (!is_enabled(answer.state)) return command.say("#LWM2MENA: 0");
    const M2MB_LWM2M_SETTINGS_T& now = answer.settings;
    return command.say("#LWM2MENA: %d,%d,%d,%d,%d,%s", 1, now.apn_class, now.ack_mode,
                       now.guard_request_seconds, now.guard_release_seconds, answer.state_text);
}

// What follows the agent.
bool take_server(const Command& command, M2MB_LWM2M_STS_REQ_T& request) {
    // The agent alone asks for a factory reset. An agent with an empty second parameter, as in
    // "0,", asks for the default server with code 0, which the caller's zeroed request already
    // holds.
    request.type =
        command.count() == 1 ? M2MB_LWM2M_STS_FACTORY_RESET : M2MB_LWM2M_STS_DEFAULT_SERVER;
    if (!command.has(1)) return true;
    const auto server = command.number(1, kOwnServer);
    // This is also true when the parameter is no valid number. Then value_or keeps the assignment
    // harmless, and the return below refuses the command.
    if (server != kOwnServer) {
        request.default_server = server.value_or(0);
        return server && *server <= kLastServerCode && command.count() == 2;
    }
    request.type = M2MB_LWM2M_STS_URL;
    request.url = command.unquoted(2);
    // The length is stored as part of the test, and an empty URL is refused. The text itself is
    // not copied here, so it has to last until the request has been made.
    if (request.url == nullptr || (request.url_size = std::strlen(request.url)) == 0) return false;
    if (!command.has(3)) return true;
    request.type = M2MB_LWM2M_STS_URL_AND_FLAG;
    request.is_bootstrap_server = command.digit(3).value_or(0);
    return command.digit(3).has_value();
}

bool ask_monitor(const Command& command, std::uint16_t object, M2MB_LWM2M_MON_REQ_T request,
                 M2MB_LWM2M_MON_RES_T& answer) {
    const m2mb_lwm2m_uri uri{0, object, 0, 0, 0};
    return command.link.ask(M2MB_LWM2M_MON_RES, answer,
                            [&](auto* handle) { return m2mb_lwm2m_mon(handle, &uri, &request); });
}

Outcome watch(const Command& command) {
    if (command.count() != 2) return kNotSupported;
    const auto action = command.digit(0);
    const auto object = command.number(1, UINT16_MAX);
    M2MB_LWM2M_MON_RES_T answer;
    // Object 0 cannot be watched: in the agent's list it marks the end. The tests run from left to
    // right, so each value is known to be there before it is used.
    return ok_if(action && *action <= 1 && object && *object != 0 &&
                 ask_monitor(command, *object, {M2MB_LWM2M_MON_SET, *action}, answer));
}

Outcome list_watched(const Command& command) {
    // Zeroed, so that the list is null if no answer fills it in.
    M2MB_LWM2M_MON_RES_T answer{};
    const bool is_answered = ask_monitor(command, 0, {M2MB_LWM2M_MON_LIST, 0}, answer);
    // Takes the list over before anything is checked, so that it is freed on each way out.
    const m2mb::Ptr<m2mb_lwm2m_uri[]> list(answer.list);
    if (!is_answered || list == nullptr) return kNotAllowed;
    // A line has at most 18 characters and a line feed. The sizeof counts 19, with the terminator,
    // so the line feed has its place and all entries fit.
    char lines[M2MB_LWM2M_MON_ENTRIES * sizeof "#LWM2MMON: \"65535\""];
    std::size_t used = 0;
    for (const m2mb_lwm2m_uri* entry = list.get(); entry->object != 0; ++entry) {
        used +=
            std::snprintf(lines + used, sizeof lines - used, "#LWM2MMON: \"%d\"\n", entry->object);
    }
    // The last line feed is left out. An empty list is a success without any line.
    return used == 0 ? kOk : command.say_bytes({lines, used - 1});
}

}  // namespace

Outcome atlwm2mENACallback(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return switch_agent(command);
        case M2MB_ATP_READ:
            return tell_settings(command);
        case M2MB_ATP_TEST:
            return command.say("#LWM2MENA: (0,1),(%d-%d),(0,%d),(%d-%d),(%d-%d)", 1, kLastApnClass,
                               1, 1, kLongestGuardSeconds, 1, kLongestGuardSeconds);
        default:
            return command.unserved();
    }
}

Outcome atlwm2mACKCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) return command.say("#LWM2MACK: (1)");
    if (command.input.type != M2MB_ATP_SET) return command.unserved();
    // 0 and a wrong count give kNotSupported; any other value that is not the action fails at the
    // comparison below.
    if (command.count() != 1 || command.digit(0) == 0) return kNotSupported;
    const M2MB_LWM2M_ACK_REQ_T request{M2MB_LWM2M_ACKNOWLEDGE};
    M2MB_LWM2M_STATE_RES_T answer;
    return ok_if(command.digit(0) == request.action &&
                 command.link.ask(M2MB_LWM2M_ACK_RES, answer,
                                  [&](auto* handle) { return m2mb_lwm2m_ack(handle, &request); }));
}

Outcome atlwm2mSTATCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) return kOk;
    if (command.input.type != M2MB_ATP_EXECUTE) return command.unserved();
    M2MB_LWM2M_GET_STAT_RES_T answer;
    if (!command.link.ask(M2MB_LWM2M_GET_STAT_RES, answer, m2mb_lwm2m_get_stat)) return kNotAllowed;
    TRACE(DEBUG, "state %d, client state %d", answer.state, answer.client_state);
    // Such a state is beyond the known ones, so it is reported as 0 alone, before a text is looked
    // up for it.
    if (answer.state >= M2MB_LWM2M_STATE_MAX) return command.say("#LWM2MGETSTAT: 0");
    return command.say("#LWM2MGETSTAT: %d,%s", is_enabled(answer.state),
                       m2mb_lwm2m_state_text(answer.state));
}

Outcome atlwm2mSTSCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_READ || command.input.type == M2MB_ATP_TEST) return kOk;
    if (command.input.type != M2MB_ATP_SET) return command.unserved();
    if (command.count() < 1 || command.count() > 4) return kNotSupported;
    // Any single figure passes here, and the agent's configuration has the last word. No valid
    // number gives kNotAllowed, a refused agent gives kNotSupported.
    const auto agent = command.number(0, 9);
    if (!agent) return kNotAllowed;
    if (m2mb_lwm2m_agent_config(command.link.handle(), *agent) != m2mb::kDone) return kNotSupported;
    // Zeroed, as take_server fills in only the fields that its kind of request needs.
    M2MB_LWM2M_STS_REQ_T request{};
    M2MB_LWM2M_STS_RES_T answer;
    return ok_if(take_server(command, request) &&
                 command.link.ask(M2MB_LWM2M_STS_RES, answer,
                                  [&](auto* handle) { return m2mb_lwm2m_sts(handle, &request); }));
}

Outcome atlwm2mMONCallback(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return watch(command);
        case M2MB_ATP_READ:
            return list_watched(command);
        case M2MB_ATP_TEST:
            return command.say("#LWM2MMON: (0,1),(1-65535)");
        default:
            return command.unserved();
    }
}

Outcome atlwm2mNEWINSTCallback(const Command& command) {
    if (command.input.type == M2MB_ATP_READ) return kOk;
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say("#LWM2MNEWINST: (0),(%d-%d),(0-%d)", kFirstOwnObject, UINT16_MAX,
                           UINT16_MAX);
    }
    if (command.input.type != M2MB_ATP_SET) return command.unserved();
    if (command.count() != 3) return kNotSupported;
    // Serves three times: as the upper limit of the first parameter, so that only 0 passes, as the
    // agent to choose, and as the value whose address the request takes.
    const std::uint16_t agent = 0;
    const auto object = command.number(1, UINT16_MAX), instance = command.number(2, UINT16_MAX);
    if (!command.number(0, agent) || !object || *object < kFirstOwnObject || !instance) {
        return kNotAllowed;
    }
    // Comes after all checks, so that a command with bad parameters does not change which agent is
    // chosen.
    if (m2mb_lwm2m_agent_config(command.link.handle(), agent) != m2mb::kDone) return kNotSupported;
    const m2mb_lwm2m_uri uri{0, std::uint16_t(*object), std::uint16_t(*instance), 0, 0};
    M2MB_LWM2M_NEW_INST_RES_T answer;
    return ok_if(command.link.ask(M2MB_LWM2M_NEW_INST_RES, answer, [&](auto* handle) {
        return m2mb_lwm2m_newinst(handle, &uri, &agent);
    }));
}
