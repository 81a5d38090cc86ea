// E and &K: one digit switches a setting of the instance on or off.
#include "m2m/at/base/base.h"
#include "m2m/at/base/group.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"

TRACE_SOURCE("atbase", TC_ATI);

namespace {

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
bool read_value(const M2MB_ATP_PARAM_T& input, std::uint8_t* out) {
    if (input.type != M2MB_ATP_EXECUTE || input.count > 1) return false;
    const char* text = input.count == 1 ? input.parameters[0] : "";
    if (!at_param_is_digit_or_empty(text)) return false;
    *out = at_param_is_present(text) ? static_cast<std::uint8_t>(text[0] - '0') : 0;
    return true;
}

bool change(const Setting& setting, M2MB_ATP_T* parser, std::uint16_t instance,
            const M2MB_ATP_PARAM_T& input) {
    std::uint8_t value;
    if (!read_value(input, &value) || (value != 0 && value != setting.on)) return false;
    return setting.apply(parser, instance, value != 0) &&
           m2mb_atp_profile_param_set(parser, instance, setting.parameter, &value, sizeof value) ==
               m2mb::kDone;
}

void on_echo(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_base::input_of(parser, instance);
    if (input == nullptr) return;
    TRACE(DEBUG, "atbaseECallback %d %d", input->type, input->count);
    const bool changed = change(kEcho, parser, instance, *input);
    if (changed) TRACE(DEBUG, "atbaseECallback successful ECHO configuration");
    at_base::finish(parser, instance, changed);
}

namespace amp {

TRACE_SOURCE("atamp", TC_ATI);

void on_flow_control(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_base::input_of(parser, instance);
    if (input == nullptr) return;
    TRACE(DEBUG, "atampKCallback %d %d", input->type, input->count);
    const bool changed = change(kFlow, parser, instance, *input);
    if (changed) TRACE(DEBUG, "atampKCallback successfull FLOW CTRL configuration");
    at_base::finish(parser, instance, changed);
}

}  // namespace amp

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

}  // namespace

void app_init_atbase(M2MB_ATP_T* parser) {
    at_base::start_group(parser, "E", on_echo);
    restore(kEcho, parser);
}

void app_init_atamp(M2MB_ATP_T* parser) {
    at_base::start_group(parser, "&K", amp::on_flow_control);
    restore(kFlow, parser);
}
