// #OTAUP=<mode>[,<trace>]: checks the stored package, and starts the update.
#include "m2m/at/apps/apps.h"
#include "m2m/at/update/update.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/power/power.h"

namespace {

using at_task::Answer, at_task::Command;

enum Mode : std::uint32_t { kInstall, kCheckSource, kTellVersion, kCheckTarget };

constexpr std::uint32_t kMostTrace = 3;
constexpr std::uint16_t kTraceSpeed = 3;
constexpr std::uint32_t kRestartDelayMs = 2000;

M2MB_FOTA_T* g_fota;

Answer run(const Command& command, Mode mode, std::uint16_t trace) {
    const auto check = [&](M2MB_FOTA_ACTION action) {
        return m2mb_fota_update_package_check_setup_ext(g_fota, command.parser, command.instance,
                                                        action, trace) != 0;
    };
    const auto check_source = [&] {
        if (!check(M2MB_FOTA_CHECK_SOURCE)) return false;
        if (!at_update::is_sent_package_replaced()) return true;
        m2mb_atp_msgout(command.parser, command.instance, "#OTAUP: error 10");
        return false;
    };
    const auto set_trace = [=] { return m2mb_fota_config_set(g_fota, trace, kTraceSpeed); };
    if (mode == kCheckSource) return check_source();
    if (mode == kCheckTarget) return check(M2MB_FOTA_CHECK_TARGET);
    const bool is_requested =
        mode == kInstall ? check_source() && set_trace() && m2mb_fota_start(g_fota)
                         : set_trace() && m2mb_fota_state_set(g_fota, fota::kVersionRequested);
    return is_requested ? at_apps::end_and_restart(command, kRestartDelayMs) : at_task::kError;
}

Answer AppOTAUPCallback(const Command& command) {
    if (g_fota == nullptr && !m2mb_fota_init(&g_fota, nullptr, nullptr)) return false;
    if (command.input.type == M2MB_ATP_TEST) return true;
    if (command.input.type != M2MB_ATP_SET || command.count() > 2) return false;
    const auto mode = command.number(0, kCheckTarget);
    const auto trace = command.has(1) ? command.number(1, kMostTrace) : 0;
    return mode && trace ? run(command, static_cast<Mode>(*mode), *trace) : at_task::kError;
}

}  // namespace

// In a group of its own: a check may take a minute.
int register_OTAUP(M2MB_ATP_T* parser, const atptask_ctx*, std::uint32_t flags) {
    const easy_at_cmd command[] = {
        {"#OTAUP", std::uint16_t(flags | M2MB_ATP_HIDDEN), at_task::serve<AppOTAUPCallback>}};
    return at_task::start_group(parser, command) != nullptr;
}
