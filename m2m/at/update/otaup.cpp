// #OTAUP=<mode>[,<trace>]: checks the stored package, and starts the update.
#include "m2m/at/apps/call.h"
#include "m2m/at/update/update.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/power/power.h"

namespace {

using at_apps::Call;

enum Mode : std::uint32_t { kInstall, kCheckSource, kTellVersion, kCheckTarget };
enum class Outcome { kError, kOk, kOkAndRestart };

constexpr std::uint32_t kMostTrace = 3;
constexpr std::uint16_t kTraceSpeed = 3;
constexpr std::uint32_t kRestartDelayMs = 2000;

M2MB_FOTA_T* g_fota;

Outcome run(const Call& call, Mode mode, std::uint16_t trace) {
    const auto check = [&](M2MB_FOTA_ACTION action) {
        return m2mb_fota_update_package_check_setup_ext(g_fota, call.parser, call.instance, action,
                                                        trace);
    };
    const auto set_trace = [=] { return m2mb_fota_config_set(g_fota, trace, kTraceSpeed); };
    if (mode == kCheckSource || mode == kCheckTarget) {
        const bool passes =
            check(mode == kCheckSource ? M2MB_FOTA_CHECK_SOURCE : M2MB_FOTA_CHECK_TARGET);
        return passes ? Outcome::kOk : Outcome::kError;
    }
    const bool is_requested =
        mode == kInstall ? check(M2MB_FOTA_CHECK_SOURCE) && set_trace() && m2mb_fota_start(g_fota)
                         : set_trace() && m2mb_fota_state_set(g_fota, fota::kVersionRequested);
    return is_requested ? Outcome::kOkAndRestart : Outcome::kError;
}

Outcome serve(std::uint8_t type, const Call& call) {
    if (g_fota == nullptr && !m2mb_fota_init(&g_fota, nullptr, nullptr)) return Outcome::kError;
    if (type == M2MB_ATP_TEST) return Outcome::kOk;
    const auto& given = call.parameters;
    if (type != M2MB_ATP_SET || given.empty() || given.size() > 2) return Outcome::kError;
    const auto mode = at_apps::number(given[0], kCheckTarget);
    const bool has_trace = given.size() == 2 && given[1][0] != '\0';
    const auto trace = has_trace ? at_apps::number(given[1], kMostTrace) : 0;
    return mode && trace ? run(call, static_cast<Mode>(*mode), *trace) : Outcome::kError;
}

void AppOTAUPCallback(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_apps::input_of(parser, instance, "#OTAUP");
    if (input == nullptr) return;
    const Outcome outcome =
        serve(input->type, {parser, instance, {input->parameters, input->count}});
    at_apps::finish(parser, instance, outcome != Outcome::kError);
    if (outcome != Outcome::kOkAndRestart) return;
    at_apps::sleep_ms(kRestartDelayMs);
    m2mb_power_reboot(nullptr);
}

}  // namespace

int register_OTAUP(M2MB_ATP_T* parser, const atptask_ctx* group, std::uint32_t flags) {
    return atptask_cmd_register(parser, "#OTAUP", flags | M2MB_ATP_HIDDEN, AppOTAUPCallback,
                                nullptr, group);
}
