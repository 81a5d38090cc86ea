#include "m2m/lwm2m/session/session.h"

#include <cstdio>
#include <cstring>
#include <optional>

#include "m2m/fota/api/awake.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/lwm2m/services/radio.h"
#include "m2m/lwm2m/services/urc.h"
#include "m2m/lwm2m/session/machine.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_state_machine", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::session_events;

namespace {

constexpr M2MB_LWM2M_STATE kDisabled = M2MB_LWM2M_STATE_DISABLED,
                           kAckWait = M2MB_LWM2M_STATE_ACK_WAIT, kActive = M2MB_LWM2M_STATE_ACTIVE,
                           kIdle = M2MB_LWM2M_STATE_IDLE, kDeregWait = M2MB_LWM2M_STATE_DEREG_WAIT,
                           kDeregistering = M2MB_LWM2M_STATE_DEREGISTERING;

constexpr const char* kStateNames[] = {"NONE", "DISABLED",   "ACK_WAIT",      "ACTIVE",
                                       "IDLE", "DEREG_WAIT", "DEREGISTERING", "STATE_MAX"};
constexpr const char* kClientStateNames[] = {"DISABLED",    "BOOTSTRAPPING", "BOOTSTRAPPED",
                                             "REGISTERING", "REGISTERED",    "DEREGISTERING",
                                             "SUSPENDED",   "CL_STATE_MAX"};

constexpr std::uint8_t kUsualGuardSeconds = 5, kLongestGuardSeconds = 100;
constexpr std::uint8_t kDefer = 2;  // an acknowledgement's action

bool g_is_disabled_by_host = false;

StateMachine* own_machine() { return brant_lwm2m_get_task_state_machine(); }

void go_to(StateMachine& machine, M2MB_LWM2M_STATE state) {
    AGENT_TRACE(LOG, "STATE: %s -> %s", kStateNames[machine.state], kStateNames[state]);
    machine.state = state;
    machine.has_rung = false;
}

void go_to(StateMachine& machine, M2MB_LWM2M_CLIENT_STATE state) {
    AGENT_TRACE(LOG, "Client STATE: %s -> %s", kClientStateNames[machine.client_state],
                kClientStateNames[state]);
    machine.client_state = state;
    machine.has_rung = false;
    if (state == M2MB_LWM2M_CLIENT_DISABLED) brant_lwm2m_utils_urc("CLIENT_DISABLED");
}

void restart_idle_time(StateMachine& machine) {
    machine.idle_start_ms = machine.last_traffic_ms = Lwm2mCore_GetTickCountMs();
}

void end_session(const StateMachine& machine) {
    Lwm2mCore_EndSession(TarnStaticClient_GetCore(machine.client));
    brant_lwm2m_state_machine_event(machine, kEndSession, 0, nullptr);
}

void tell_server_status(const StateMachine& machine, const void* notice) {
    brant_lwm2m_state_machine_event(machine, kServerStatus, 0, notice);
}

void wake(StateMachine& machine, M2MB_LWM2M_RING type) {
    if (machine.state != kIdle) return;
    go_to(machine, kAckWait);
    brant_lwm2m_state_machine_ring(machine, type);
}

void begin_deregistering(StateMachine& machine) {
    go_to(machine, kDeregistering);
    go_to(machine, M2MB_LWM2M_CLIENT_DEREGISTERING);
}

bool is_package_under_way() {
    std::uint8_t has_unchecked_one = 0;
    getTaskLwm2mDeltaPending(nullptr, &has_unchecked_one);
    return has_unchecked_one != 0 || fota::is_busy();
}

// A host may switch the module off as soon as the session has ended.
void let_time_pass(StateMachine& machine) {
    constexpr std::uint64_t kRingAgainMs = 60'000, kLongestAnswerMs = 60'000;
    machine.has_rung = false;
    const bool awaits_host = machine.state == kAckWait || machine.state == kDeregWait;
    if (awaits_host && Lwm2mCore_GetTickCountMs() >= machine.last_ring_ms + kRingAgainMs) {
        return brant_lwm2m_state_machine_ring(machine, machine.last_ring);
    }
    if (machine.state != kActive || !machine.settings.ack_mode) return;
    const std::uint64_t now = Lwm2mCore_GetTickCountMs();
    if (now < machine.ring_ms + 1000 * machine.settings.guard_request_seconds ||
        is_package_under_way()) {
        restart_idle_time(machine);
    } else if (now < machine.last_traffic_ms + kLongestAnswerMs && transport().coap_IsWaiting()) {
        machine.idle_start_ms = now;
    } else if (now >= machine.idle_start_ms + 1000 * machine.settings.guard_release_seconds) {
        go_to(machine, kIdle);
        end_session(machine);
    }
}

// ---- The host's requests

std::uint8_t guard_time(std::uint8_t seconds) {
    return seconds >= 1 && seconds <= kLongestGuardSeconds ? seconds : kUsualGuardSeconds;
}

bool note_enabled(const M2MB_LWM2M_SETTINGS_T& settings) {
    char text[sizeof "255,255,255,255"];
    const int length =
        std::snprintf(text, sizeof text, "%d,%d,%d,%d", settings.apn_class, settings.ack_mode,
                      settings.guard_request_seconds, settings.guard_release_seconds);
    if (replace_file(kEnabledFile, text, length)) return true;
    AGENT_TRACE(ERROR, "%s cannot be written", kEnabledFile);
    return false;
}

void enable(StateMachine& machine, const EnableRequest& request) {
    const auto respond = [&](M2MB_LWM2M_RESULT result) {
        brant_lwm2m_appconfig_set_sm_cmd_available(true);
        answer(request.asker, M2MB_LWM2M_ENABLE_RES,
               M2MB_LWM2M_ENABLE_RES_T{result, machine.state, {}, ""});
    };
    if (machine.is_autonomous || machine.state != kDisabled) return respond(M2MB_LWM2M_NOT_ALLOWED);

    const M2MB_LWM2M_SETTINGS_T settings{request.settings.ack_mode != 0, request.settings.apn_class,
                                         guard_time(request.settings.guard_request_seconds),
                                         guard_time(request.settings.guard_release_seconds)};
    AGENT_TRACE(LOG, "apnclass=%d ackMode=%d expiration=%d release=%d", settings.apn_class,
                settings.ack_mode, settings.guard_request_seconds, settings.guard_release_seconds);
    // Without the file the agent would not go on after power saving. By itself it does just that.
    if (request.asker != Asker::kNobody && !note_enabled(settings)) {
        return respond(M2MB_LWM2M_FAILED);
    }
    machine.settings = settings;
    g_is_disabled_by_host = false;
    go_to(machine, settings.ack_mode ? kAckWait : kActive);
    if (!settings.ack_mode) go_to(machine, M2MB_LWM2M_CLIENT_REGISTERING);
    TarnStaticClient_Register(machine.client);
    respond(M2MB_LWM2M_DONE);
    if (settings.ack_mode) brant_lwm2m_state_machine_ring(machine, M2MB_LWM2M_RING_REGISTER);
}

void tell_settings(StateMachine& machine, const EnableRequest& request) {
    M2MB_LWM2M_ENABLE_RES_T out{M2MB_LWM2M_DONE, machine.state, machine.settings, ""};
    std::strcpy(out.state_text, m2mb_lwm2m_state_text(machine.state));
    answer(request.asker, M2MB_LWM2M_ENABLE_RES, out);
}

void disable(StateMachine& machine, const ShortRequest& request) {
    const bool must_ask =
        machine.state == kAckWait || machine.state == kIdle || machine.state == kDeregWait;
    if (must_ask) {
        AGENT_TRACE(LOG, "State machine, disable request %d", request.value);
        go_to(machine, kDeregWait);
    } else if (machine.state == kActive) {
        begin_deregistering(machine);
    }
    if (!machine.is_autonomous) {
        brant_lwm2m_utils_files_removeFileFromEfs(kEnabledFile);
        g_is_disabled_by_host = request.asker != Asker::kNobody;
    }
    brant_lwm2m_appconfig_set_sm_cmd_available(true);
    answer(request.asker, M2MB_LWM2M_DISABLE_RES,
           M2MB_LWM2M_STATE_RES_T{machine.is_autonomous ? M2MB_LWM2M_NOT_ALLOWED : M2MB_LWM2M_DONE,
                                  machine.state});
    if (must_ask) brant_lwm2m_state_machine_ring(machine, M2MB_LWM2M_RING_DEREGISTER);
}

M2MB_LWM2M_RESULT take_acknowledgement(StateMachine& machine, std::uint8_t action) {
    if (machine.state != kAckWait && machine.state != kDeregWait) return M2MB_LWM2M_NOT_ALLOWED;
    if (action != M2MB_LWM2M_ACKNOWLEDGE) {
        AGENT_TRACE(ERROR, action == kDefer ? "Unexpected defer" : "unexpected ack action");
        return M2MB_LWM2M_REJECTED;
    }
    machine.state == kDeregWait ? begin_deregistering(machine) : go_to(machine, kActive);
    restart_idle_time(machine);
    return M2MB_LWM2M_DONE;
}

void acknowledge(StateMachine& machine, const ShortRequest& request) {
    const M2MB_LWM2M_RESULT result = take_acknowledgement(machine, request.value);
    answer(request.asker, M2MB_LWM2M_ACK_RES, M2MB_LWM2M_STATE_RES_T{result, machine.state});
}

void tell_state(StateMachine& machine, const ShortRequest& request) {
    answer(request.asker, M2MB_LWM2M_GET_STAT_RES,
           M2MB_LWM2M_GET_STAT_RES_T{M2MB_LWM2M_DONE, machine.state, machine.client_state, {}});
}

// ---- What the agent's own layers report

bool is_in_session(const StateMachine& machine) {
    return machine.state == kActive || machine.state == kIdle || machine.is_autonomous;
}

void on_traffic(StateMachine& machine, M2MB_LWM2M_RING type) {
    if (!is_in_session(machine)) return;
    wake(machine, type);
    restart_idle_time(machine);
}

void on_update(StateMachine& machine, const std::uint8_t* record) {
    if (!is_in_session(machine)) return;
    if (machine.state == kIdle || (record != nullptr && *record == 0)) {
        on_traffic(machine, M2MB_LWM2M_RING_UPDATE);
    }
    const char *name = brant_lwm2m_primitive_name(kUpdateRegInd),
               *state = kStateNames[machine.state];
    record != nullptr ? AGENT_TRACE(LOG, "%s (%s)!!! (%d)", name, state, *record)
                      : AGENT_TRACE(LOG, "%s (%s)!!!", name, state);
}

void on_deregistered(StateMachine& machine, const void* notice) {
    tell_server_status(machine, notice);
    if (machine.state == kActive) {
        if (machine.settings.ack_mode) {
            go_to(machine, kIdle);
            end_session(machine);
        }
        go_to(machine, M2MB_LWM2M_CLIENT_DISABLED);
    } else if (machine.state == kDeregistering) {
        go_to(machine, kDisabled);
        go_to(machine, M2MB_LWM2M_CLIENT_DISABLED);
        if (machine.settings.ack_mode) end_session(machine);
    } else if (!machine.is_autonomous) {
        AGENT_TRACE(WARNING, "Unexpected DEREGISTERED event");
    }
    machine.is_dereg_forced = false;
}

std::optional<M2MB_LWM2M_RING> ring_for(int server_event) {
    switch (server_event) {
        case kBootstrappingEvent:
        case kRegisteringEvent:
            return M2MB_LWM2M_RING_REGISTER;
        case kDeregisteringEvent:
        case kSuspendingEvent:
            return M2MB_LWM2M_RING_DEREGISTER;
        case kReregisterEvent:
            return M2MB_LWM2M_RING_REGISTER_AGAIN;
        case kUpdateDueEvent:
            return M2MB_LWM2M_RING_UPDATE;
        default:
            return std::nullopt;
    }
}

void on_server_info(StateMachine& machine, const ServerNotice& notice) {
    if (notice.event >= kBootstrappingEvent && notice.event <= kDeregisteringEvent) {
        go_to(machine, static_cast<M2MB_LWM2M_CLIENT_STATE>(notice.event));
    } else if (notice.event == kSuspendedEvent) {
        go_to(machine, M2MB_LWM2M_CLIENT_SUSPENDED);
    }
    const bool is_asleep = machine.state == kIdle && machine.settings.ack_mode;
    const auto ring = is_asleep ? ring_for(notice.event) : std::nullopt;
    if (ring) go_to(machine, kAckWait);
    tell_server_status(machine, &notice);
    if (ring) brant_lwm2m_state_machine_ring(machine, *ring);
    if (is_asleep && notice.event == kSuspendedEvent) end_session(machine);
}

int on_watched_change(const StateMachine& machine, const void* path) {
    if (path == nullptr) {
        AGENT_TRACE(ERROR, "%s@%d: invalid inMsg!", __func__, __LINE__);
        return kFailed;
    }
    // The host also hears of what servers write while the agent leaves them: they have been
    // answered.
    if (!machine.is_autonomous) {
        AGENT_TRACE(LOG, "%s@%d: client BRN active; propagate the URC", __func__, __LINE__);
        brant_lwm2m_state_machine_event(machine, kMonitor, M2MB_LWM2M_RESOURCE_INSTANCE, path);
    } else {
        AGENT_TRACE(LOG, "%s@%d: client not active!", __func__, __LINE__);
    }
    return 0;
}

// ---- The primitives

bool is_resource_request(Primitive code) { return code >= kReadReq && code <= kGetTypeReq; }

bool needs_record(Primitive code) {
    return (code >= kEnableReq && code <= kGetStatReq) || is_resource_request(code) ||
           code == kSrvInfoInd;
}

template <typename Record>
void with(void (*handle)(StateMachine&, const Record&), StateMachine& machine, const void* record) {
    handle(machine, *static_cast<const Record*>(record));
}

int transit(StateMachine& machine, Primitive code, const void* record) {
    switch (code) {
        case kMsgNone:
            let_time_pass(machine);
            break;
        case kEnableReq:
            with(enable, machine, record);
            break;
        case kDisableReq:
            with(disable, machine, record);
            break;
        case kEnableReadReq:
            with(tell_settings, machine, record);
            break;
        case kAckReq:
            with(acknowledge, machine, record);
            break;
        case kGetStatReq:
            with(tell_state, machine, record);
            break;
        case kRegisteringInd:
            go_to(machine, M2MB_LWM2M_CLIENT_REGISTERING);
            tell_server_status(machine, record);
            wake(machine, M2MB_LWM2M_RING_REGISTER);
            break;
        case kRegisteredInd:
            restart_idle_time(machine);
            go_to(machine, M2MB_LWM2M_CLIENT_REGISTERED);
            tell_server_status(machine, record);
            break;
        case kUpdateRegInd:
            on_update(machine, static_cast<const std::uint8_t*>(record));
            break;
        case kSmsPushInd:
            on_traffic(machine, M2MB_LWM2M_RING_SMS);
            break;
        case kNotifyInd:
            on_traffic(machine, M2MB_LWM2M_RING_NOTIFY);
            break;
        case kDeregisteredInd:
            on_deregistered(machine, record);
            break;
        case kResetToutInd:
            if (machine.state == kActive || machine.is_autonomous) restart_idle_time(machine);
            break;
        case kInfoInd:
            brant_lwm2m_state_machine_event(machine, kInfo, 0, record);
            break;
        case kSrvInfoInd:
            with(on_server_info, machine, record);
            break;
        case kMonitorInd:
            return on_watched_change(machine, record);
        case kErrorInd:
            go_to(machine, kDisabled);
            break;
        default:
            break;
    }
    return 0;
}

// The operators' agents share their queue.
StateMachine& machine_for(Primitive code, const ResourceRequest& request, StateMachine& own) {
    StateMachine* named = code == kWriteReq && request.agent != kAgentBrn
                              ? brant_lwm2m_get_agent_state_machine(request.agent)
                              : nullptr;
    return named != nullptr ? *named : own;
}

int refuse(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

}  // namespace

void lwm2m::register_state_machine() {
    register_session({brant_lwm2m_sm_exists, brant_lwm2m_sm_may_run, brant_lwm2m_sm_dereg_pending,
                      brant_lwm2m_sm_can_transmit, brant_lwm2m_sm_get_param,
                      brant_lwm2m_send_srv_info});
}

int brant_lwm2m_state_machine_init(TarnStaticClient* client, bool is_autonomous) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (config == nullptr) return refuse("Impossible to retrieve client configurations structure");
    if (!is_agent(config->agent_id)) {
        AGENT_TRACE(ERROR, "STATE MACHINE incorrect init: invalid agent ID (%d)", config->agent_id);
        return kFailed;
    }
    auto machine = m2mb::make<StateMachine>();
    if (machine == nullptr || brant_lwm2m_set_task_state_machine(machine.get()) != 0) {
        AGENT_TRACE(ERROR, "STATE MACHINE ERROR Init %d", kFailed);
        return kFailed;
    }
    machine->agent = static_cast<AgentId>(config->agent_id);
    machine->client = client;
    machine->is_autonomous = is_autonomous;
    AGENT_TRACE(LOG, "Initialized agentId: %d", machine->agent);
    go_to(*machine, kDisabled);
    AGENT_TRACE(LOG, "STATE MACHINE Correct Init (ctx=%08X)", word(machine.release()));
    return 0;
}

int brant_lwm2m_state_machine_deinit() {
    const m2mb::Ptr<StateMachine> machine(own_machine());
    if (machine == nullptr) return 0;
    m2mb_os_free(machine->last_write);
    m2mb_os_free(machine->last_set);
    return brant_lwm2m_set_task_state_machine(nullptr);
}

int brant_lwm2m_state_machine_update(Primitive code, void* record) {
    m2mb::Ptr<void> owner(record);
    StateMachine* machine = own_machine();
    const char* name = brant_lwm2m_primitive_name(code);
    if (machine == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_state_machine_update: bad ctx! Got %s primitive", name);
        return kFailed;
    }
    if (record == nullptr && needs_record(code)) {
        AGENT_TRACE(ERROR, "brant_lwm2m_state_machine_update: bad parameters! Got %s primitive",
                    name);
        return kFailed;
    }
    if (code != kMsgNone) {
        AGENT_TRACE(LOG, "State Machine: got %s primitive in state %s (time=%d)(msg=%08X)", name,
                    kStateNames[machine->state], int(Lwm2mCore_GetTickCountMs() / 1000),
                    word(record));
    }
    if (!is_resource_request(code)) return transit(*machine, code, record);
    auto* request = static_cast<ResourceRequest*>(owner.release());
    serve_resource_request(machine_for(code, *request, *machine), code, request);
    return 0;
}

bool brant_lwm2m_sm_exists() { return own_machine() != nullptr; }

bool brant_lwm2m_sm_may_run() {
    const StateMachine* machine = own_machine();
    return machine == nullptr || machine->is_autonomous || machine->state > kDisabled;
}

bool brant_lwm2m_sm_dereg_pending() {
    const StateMachine* machine = own_machine();
    return machine != nullptr && !machine->is_autonomous && machine->state >= kDeregWait;
}

bool brant_lwm2m_sm_disabled_by_host() { return g_is_disabled_by_host; }

bool brant_lwm2m_sm_can_transmit() {
    const StateMachine* machine = own_machine();
    if (machine == nullptr) return true;
    return (machine->is_autonomous || machine->state == kActive ||
            machine->state == kDeregistering) &&
           brant_lwm2m_utils_check_disable_radio_state() != kRadioDisabled;
}

bool brant_lwm2m_sm_force_dereg() {
    StateMachine* machine = own_machine();
    if (machine == nullptr || machine->state != kDeregistering || machine->is_dereg_forced) {
        return false;
    }
    machine->is_dereg_forced = true;
    AGENT_TRACE(LOG, "dereg to be forced");
    return true;
}

int brant_lwm2m_sm_get_param(int parameter, int* out) {
    const StateMachine* machine = own_machine();
    if (machine == nullptr || out == nullptr) return kFailed;
    const M2MB_LWM2M_SETTINGS_T& settings = machine->settings;
    if (parameter == kSessionApnClass) {
        *out = settings.apn_class;
    } else if (parameter == kSessionLeadSeconds) {
        *out = settings.ack_mode ? settings.guard_request_seconds : 0;
    } else {
        return kFailed;
    }
    return 0;
}

int brant_lwm2m_send_srv_info(const Server* server, ServerEvent event) {
    const AgentId agent = peek_agent_id();
    if (!brant_lwm2m_primitive_queue_ready(agent)) {
        return refuse("Error sending SRV-INFO primitive. NotReady");
    }
    if (!brant_lwm2m_sm_exists()) return refuse("Error sending SRV-INFO primitive. SM-ERR");
    const auto id = static_cast<std::uint16_t>(server != nullptr ? server->short_server_id : 0);
    const bool is_sent = send_copy(agent, kSrvInfoInd, ServerNotice{event, id}) == 0;
    return is_sent ? 0 : refuse("Error sending SRV-INFO primitive");
}
