// +IFC: flow control as two numbers, one for each direction. Both must be the same here.
#include "m2m/at/base/base.h"
#include "m2m/at/base/flow.h"
#include "m2m/at/task/command.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atplus", TC_ATI);

using namespace at_task;

namespace {

constexpr int kNone = 0, kHardware = 2;

bool set(const Command& command) {
    const auto by_module = command.digit(0), by_host = command.digit(1);
    if (command.count() != 2 || !by_module || by_module != by_host ||
        (by_host != kNone && by_host != kHardware)) {
        TRACE(WARNING, "atplusIFCCallback: parameters values not supported");
        return false;
    }
    const bool on = by_host == kHardware;
    if (m2mb_atp_at_command_conf(command.parser, command.instance, on ? "&K1" : "&K0", 0,
                                 nullptr) != m2mb::kDone) {
        TRACE(WARNING, "atplusIFCCallback: m2mb_atp_at_command_conf failure");
        return false;
    }
    const std::uint8_t stored = on ? at_base::kFlowOn : at_base::kFlowOff;
    if (m2mb_atp_profile_param_set(command.parser, command.instance, at_base::kFlowParameter,
                                   &stored, sizeof stored) != m2mb::kDone) {
        TRACE(WARNING, "atplusIFCCallback: m2mb_atp_profile_param_set failure");
        return false;
    }
    TRACE(DEBUG, "atplusIFCCallback: successfull FLOW CTRL configuration");
    return true;
}

bool read(const Command& command) {
    std::uint8_t on = 0;
    if (m2mb_atp_get_flow_ctrl(command.parser, command.instance, &on) != m2mb::kDone) return false;
    const int value = on != 0 ? kHardware : kNone;
    return command.say("+IFC: %d,%d", value, value);
}

bool flow_control(const Command& command) {
    TRACE(DEBUG, "atplusIFCCallback %d %d", command.input.type, command.count());
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return set(command);
        case M2MB_ATP_READ:
            return read(command);
        case M2MB_ATP_TEST:
            return command.say("+IFC: (0,2),(0,2)");
        default:
            return false;
    }
}

constexpr easy_at_cmd kCommands[] = {{"+IFC", kAlways, serve<flow_control, kNotSupported>}};

}  // namespace

void app_init_atplus(M2MB_ATP_T* parser) { start_group(parser, kCommands); }
