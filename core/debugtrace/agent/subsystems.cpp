// This processor's trace is set here; that of the others by the modem's trace-control service.
#include <algorithm>

#include "core/debugtrace/agent/agent.h"
#include "core/debugtrace/agent/parser.h"
#include "core/debugtrace/control/control.h"
#include "core/debugtrace/tracer/tracer.h"
#include "core/mproc/pcx/lasting.h"
#include "core/services/msg/msg.h"
#include "platform/modem/idl/trace.h"

namespace debug_agent {
namespace {

constexpr std::uint32_t kServiceWaitMs = 100;
constexpr std::uint32_t kAnswerWaitMs = 1000;

struct Subsystem {
    std::uint32_t number;
    const char* text;
    std::array<std::string_view, 3> names;
    const char* funnel_port = nullptr;
};
constexpr Subsystem kSubsystems[] = {
    {kApps, "APPS  ", {"apss", "apps"}},
    {2, "MODEM ", {"modem", "mpss"}, "port_mpss"},
    {3, "WCNSS ", {"wcnss", "wcn", "dozuro"}, "port_dozuro"},
    {kRpm, "RPM   ", {"rpm"}, "port_rpm"},
    {5, "ADSP  ", {"adsp"}, "port_adsp"},
    {6, "ZEVAR ", {"video", "zevar"}},
    {7, "GNSS  ", {"gnss"}},
    {8, "SENSOR", {"sensor"}},
    {9, "AUDIO ", {"audio"}},
    {10, "VPU   ", {"vpu"}},
    {kAllSubsystems, "ALL   ", {"all"}},
};

pcx::LastingClient* service = nullptr;

// Waits for it once: a script may have many lines for a modem that is away.
bool is_there() {
    static bool is_away = false;
    is_away = !(is_away ? service->is_up() : service->wait_until_up(kServiceWaitMs));
    return !is_away;
}

// False: no answer.
template <typename Request, typename Response>
bool ask(trace_message_id message, const Request& request, Response* response) {
    return service != nullptr && is_there() &&
           service->ask(message, request, response, kAnswerWaitMs) == kPcxOk;
}

// A modem that is not ready yet gets the setting later: it must not end a start-up script. One that
// restarts gets it again. The key is what the message sets.
template <typename Request>
bool tell(trace_message_id message, const Request& request, std::uint32_t key) {
    if (service == nullptr) return false;
    service->forget(message, key);
    pcx_result_resp response{};
    const bool is_answered = ask(message, request, &response) &&
                             !pcx::is_refused_for_now(response.result, response.error);
    if (is_answered && response.result != 0) return false;
    service->remember(message, request, key, is_answered);
    return true;
}

template <typename Request>
std::optional<std::uint32_t> read(trace_message_id message, const Request& request) {
    trace_get_resp response{};
    if (!ask(message, request, &response) || response.result != 0 || !response.setting_present) {
        return std::nullopt;
    }
    return response.setting;
}

constexpr std::uint32_t key_of(std::uint32_t subsystem, std::uint32_t number) {
    return subsystem << 24 ^ number;
}

// Does what concerns this processor, and what concerns the others.
template <typename Here, typename There>
bool set(std::uint32_t subsystem, Here here, There there) {
    if ((subsystem == kApps || subsystem == kAllSubsystems) && !here()) return false;
    return subsystem == kApps || there();
}

bool is_done(tracer_result result) { return result <= kTracerNotActive; }

bool set_funnel_ports(std::uint32_t subsystem, bool on) {
    return std::ranges::all_of(kSubsystems, [=](const Subsystem& each) {
        const bool is_meant = each.number == subsystem || subsystem == kAllSubsystems;
        return !is_meant || each.funnel_port == nullptr ||
               dbgss_control_set_funnel_port(each.funnel_port, on) == kDbgssDone;
    });
}

bool hwe_set_here(std::uint32_t operation, std::uint32_t address, std::uint32_t value) {
    constexpr std::uint32_t kDetectRegister = 0x06038000, kTriggerRegister = 0x06038004;
    if (operation <= kTraceEnable) return dbgss_control_set_hw_events(operation) == kDbgssDone;
    if (operation == kTraceDetectMask) address = kDetectRegister;
    if (operation == kTraceTriggerMask) address = kTriggerRegister;
    return dbgss_hwevent_set_reg(address, value) == kDbgssDone;
}

}  // namespace

std::optional<std::uint32_t> subsystem_named(std::string_view name) {
    for (const Subsystem& each : kSubsystems) {
        if (!name.empty() && std::ranges::count(each.names, name) != 0) return each.number;
    }
    return std::nullopt;
}

const char* subsystem_text(std::uint32_t subsystem) {
    const auto found = std::ranges::find(kSubsystems, subsystem, &Subsystem::number);
    return found == std::end(kSubsystems) ? "Unknown" : found->text;
}

// A processor has one setting: 0 is off, and anything else its configuration.
bool etm_set_config(std::uint32_t subsystem, std::uint32_t config) {
    return set(
        subsystem, [=] { return dbgss_control_set_etm(config != 0) == kDbgssDone; },
        [=] {
            return tell(kTraceSetProcessor, trace_set_req{subsystem, config}, subsystem) &&
                   set_funnel_ports(subsystem, config != 0);
        });
}
std::optional<std::uint32_t> etm_get_config(std::uint32_t subsystem) {
    if (subsystem == kApps) return dbgss_control_get_etm();
    return read(kTraceGetProcessor, trace_get_req{subsystem});
}

bool etm_set(std::uint32_t subsystem, bool on) { return etm_set_config(subsystem, on); }
std::optional<std::uint32_t> etm_get(std::uint32_t subsystem) {
    const auto config = etm_get_config(subsystem);
    return config ? std::optional<std::uint32_t>(*config != 0) : std::nullopt;
}

bool swt_set(std::uint32_t subsystem, bool on) {
    return set(
        subsystem, [=] { return is_done(tracer_set_output(on)); },
        [=] {
            return tell(kTraceSetSoftware, trace_set_req{subsystem, on}, subsystem);
        });
}
std::optional<std::uint32_t> swt_get(std::uint32_t subsystem) {
    if (subsystem == kApps) return tracer_output_is_on();
    return read(kTraceGetSoftware, trace_get_req{subsystem});
}

bool entity_set(std::uint32_t subsystem, std::uint8_t entity, bool on) {
    return set(
        subsystem, [=] { return is_done(tracer_set_entity(entity, on)); },
        [=] {
            return tell(kTraceSetEntity, trace_numbered_req{subsystem, {entity, on}},
                        key_of(subsystem, entity));
        });
}
std::optional<std::uint32_t> entity_get(std::uint32_t subsystem, std::uint8_t entity) {
    if (subsystem == kApps) return tracer_entity_is_on(entity);
    return read(kTraceGetEntity, trace_numbered_req{subsystem, {entity, 0}});
}

bool swe_set(std::uint32_t subsystem, std::uint32_t event, std::uint32_t setting) {
    return set(
        subsystem, [=] { return is_done(tracer_set_swevent(event, setting != 0)); },
        [=] {
            return tell(kTraceSetEvent, trace_numbered_req{subsystem, {event, setting}},
                        key_of(subsystem, event));
        });
}

bool hwe_set(std::uint32_t subsystem, std::uint32_t operation, std::uint32_t address,
             std::uint32_t value) {
    return set(
        subsystem, [=] { return hwe_set_here(operation, address, value); },
        [=] {
            return tell(kTraceSetHardwareEvents,
                        trace_hardware_req{subsystem, {operation, address, value}},
                        key_of(subsystem, operation << 20 ^ address));
        });
}

// The service cannot be asked for it.
std::optional<std::uint32_t> hwe_get(std::uint32_t subsystem) {
    std::uint8_t on;
    if (subsystem != kApps || dbgss_control_get_hw_event_state(&on) != kDbgssDone) return {};
    return on;
}

}  // namespace debug_agent

void dbgss_pcx_ctrl_client() {
    using debug_agent::service;
    if (service != nullptr) return;
    service = new pcx::LastingClient;
    if (service->open(kTraceService, {}) != kPcxOk) MSG_ERROR("no client of the trace service");
}
