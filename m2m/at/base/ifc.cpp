// +IFC: flow control as two numbers, one for each direction. Both must be the same here.
#include <cstdio>

#include "m2m/at/base/base.h"
#include "m2m/at/base/group.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atplus", TC_ATI);

namespace {

constexpr int kNone = 0, kHardware = 2;

bool is_digit(const char* text) {
    return at_param_is_present(text) && at_param_is_digit_or_empty(text);
}

// kNone or kHardware; -1: refused.
int read_value(const M2MB_ATP_PARAM_T& input) {
    if (input.count != 2) {
        TRACE(WARNING, "atplusIFCCallback: parameter number mismatch: (%d)", input.count);
        return -1;
    }
    if (!is_digit(input.parameters[0]) || !is_digit(input.parameters[1])) {
        TRACE(WARNING, "atplusIFCCallback: parameters values not supported");
        return -1;
    }
    const int by_module = input.parameters[0][0] - '0', by_host = input.parameters[1][0] - '0';
    if (by_module == by_host && (by_host == kNone || by_host == kHardware)) return by_host;
    TRACE(WARNING, "atplusIFCCallback: parameters values not supported: (%d,%d)", by_module,
          by_host);
    return -1;
}

bool set(M2MB_ATP_T* parser, std::uint16_t instance, const M2MB_ATP_PARAM_T& input) {
    const int value = read_value(input);
    if (value == -1) return false;
    const bool on = value == kHardware;
    if (m2mb_atp_at_command_conf(parser, instance, on ? "&K1" : "&K0", 0, nullptr) != m2mb::kDone) {
        TRACE(WARNING, "atplusIFCCallback: m2mb_atp_at_command_conf failure");
        return false;
    }
    const std::uint8_t stored = on ? at_base::kFlowOn : at_base::kFlowOff;
    if (m2mb_atp_profile_param_set(parser, instance, at_base::kFlowParameter, &stored,
                                   sizeof stored) != m2mb::kDone) {
        TRACE(WARNING, "atplusIFCCallback: m2mb_atp_profile_param_set failure");
        return false;
    }
    TRACE(DEBUG, "atplusIFCCallback: successfull FLOW CTRL configuration");
    return true;
}

bool read(M2MB_ATP_T* parser, std::uint16_t instance) {
    std::uint8_t on = 0;
    if (m2mb_atp_get_flow_ctrl(parser, instance, &on) != m2mb::kDone) return false;
    const int value = on != 0 ? kHardware : kNone;
    char answer[16];
    std::snprintf(answer, sizeof answer, "+IFC: %d,%d", value, value);
    m2mb_atp_msgout(parser, instance, answer);
    return true;
}

bool run(M2MB_ATP_T* parser, std::uint16_t instance, const M2MB_ATP_PARAM_T& input) {
    switch (input.type) {
        case M2MB_ATP_SET:
            return set(parser, instance, input);
        case M2MB_ATP_READ:
            return read(parser, instance);
        case M2MB_ATP_TEST:
            m2mb_atp_msgout(parser, instance, "+IFC: (0,2),(0,2)");
            return true;
        default:
            return false;
    }
}

void on_ifc(M2MB_ATP_T* parser, std::uint16_t instance) {
    const M2MB_ATP_PARAM_T* input = at_base::input_of(parser, instance);
    if (input == nullptr) return;
    TRACE(DEBUG, "atplusIFCCallback %d %d", input->type, input->count);
    at_base::finish(parser, instance, run(parser, instance, *input));
}

}  // namespace

void app_init_atplus(M2MB_ATP_T* parser) { at_base::start_group(parser, "+IFC", on_ifc); }
