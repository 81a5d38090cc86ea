// E and &K: one digit switches a setting of the instance on or off.
#include "m2m/at/base/base.h"
#include "m2m/at/base/flow.h"
#include "m2m/at/task/command.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("atbase", TC_ATI);

using namespace at_task;

namespace {

constexpr std::uint8_t kNoValue = 0xFF;
constexpr std::uint32_t kRestoredInstances = 3;

struct Setting {
    const char* parameter;  // where the value is stored
    std::uint8_t initially;
    std::uint8_t on;         // the value that a host gives; 0 is off
    bool any_is_on;          // whether another stored value means "on", or is ignored
    const char* switch_off;  // for `m2mb_atp_at_command_conf`, here and in the next
    const char* switch_on;

    bool apply(M2MB_ATP_T* parser, std::uint32_t instance, bool to_on) const {
        return m2mb_atp_at_command_conf(parser, instance, to_on ? switch_on : switch_off, 0,
                                        nullptr) == m2mb::kDone;
    }
};
constexpr Setting kEcho = {"Eset", 1, 1, true, "E0", "E1"};
constexpr Setting kFlow = {
    at_base::kFlowParameter, at_base::kFlowOff, at_base::kFlowOn, false, "&K0", "&K1"};

// No digit is a 0.
template <const Setting& kSetting>
bool change(const Command& command) {
    TRACE(DEBUG, "%s: %d %d", kSetting.parameter, command.input.type, command.count());
    if (command.input.type != M2MB_ATP_EXECUTE || command.count() > 1) return false;
    const std::uint8_t value = command.has(0) ? command.digit(0).value_or(kNoValue) : 0;
    return (value == 0 || value == kSetting.on) &&
           kSetting.apply(command.parser, command.instance, value != 0) &&
           m2mb_atp_profile_param_set(command.parser, command.instance, kSetting.parameter, &value,
                                      sizeof value) == m2mb::kDone;
}

void restore(const Setting& setting, M2MB_ATP_T* parser) {
    m2mb_atp_profile_param_register(parser, setting.parameter, M2MB_ATP_PARAM_PER_INSTANCE,
                                    &setting.initially, sizeof setting.initially);
    for (std::uint32_t instance = 0; instance < kRestoredInstances; ++instance) {
        if (VSD_GetLowerPort(m2mb_atp_get_user_port(instance)) == HW_ASC_NULL) continue;
        std::uint8_t value;
        if (m2mb_atp_profile_param_get(parser, instance, setting.parameter, &value, sizeof value) !=
            m2mb::kDone) {
            continue;
        }
        // Customer modules may have stored anything.
        if (value == 0 || value == setting.on || setting.any_is_on) {
            setting.apply(parser, instance, value != 0);
        }
    }
}

constexpr easy_at_cmd kEchoCommand[] = {{"E", kAlways, serve<change<kEcho>, kNotSupported>}};
constexpr easy_at_cmd kFlowCommand[] = {{"&K", kAlways, serve<change<kFlow>, kNotSupported>}};

}  // namespace

void app_init_atbase(M2MB_ATP_T* parser) {
    start_group(parser, kEchoCommand);
    restore(kEcho, parser);
}

void app_init_atamp(M2MB_ATP_T* parser) {
    start_group(parser, kFlowCommand);
    restore(kFlow, parser);
}
