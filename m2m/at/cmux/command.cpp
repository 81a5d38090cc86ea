// +CMUX=<mode>[,<subset>[,<port_speed>[,<N1>]]]
#include <string_view>

#include "m2m/at/cmux/engine.h"
#include "m2m/at/task/command.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("atcmux", TC_ATI);

using namespace at_task;

namespace {

constexpr std::uint32_t kUsualFrameSize = 127;

// 0: the parameters are refused. The speed changes nothing.
std::uint32_t read_frame_size(const Command& command) {
    enum { kMode, kSubset, kSpeed, kFrameSize, kParameters };
    constexpr std::uint32_t kHighestSpeed = 6;
    if (command.count() > kParameters || command.number(kMode) != 0) return 0;
    if (command.count() > kSubset && command.number(kSubset) != 0) return 0;
    if (command.has(kSpeed) && command.number(kSpeed, kHighestSpeed).value_or(0) == 0) return 0;
    if (command.count() <= kFrameSize) return kUsualFrameSize;
    return command.number(kFrameSize, kCmuxLargestFrame).value_or(0);
}

Answer start(const Command& command) {
    const std::uint32_t user_port = m2mb_atp_get_user_port(command.instance);
    TRACE(DEBUG, "Instance Value [%d]\r\n", command.instance);
    TRACE(DEBUG, "Virtual port Value [%d]\r\n", int(user_port));
    if (Cmux_Active() != 0) return kNotAllowed;
    if (CMux_SetFrameSize(read_frame_size(command)) != 0) return kNotSupported;
    if (CmuxInit(0, HW_ASC_FLOW_KEEP, user_port) == 0) return kNotAllowed;
    TRACE(DEBUG, "atcmuxCallback successful ");

    // The OK is the last text on the port. The parser would write it later, and unsolicited lines
    // behind it, so it is written here; the port's queue keeps it ahead of the frames.
    constexpr std::string_view kLastText = "\r\nOK\r\n";
    VSD_Tx(user_port, kLastText.data(), kLastText.size());
    cmux::detach_starter();
    return {M2MB_ATP_NO_RESULT, 0};
}

Answer multiplex(const Command& command) {
    constexpr int kReportedSpeed = 11;
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return start(command);
        case M2MB_ATP_READ:
            return command.say("+CMUX: 0,0,%d,%d", kReportedSpeed, CMux_GetFrameSize());
        case M2MB_ATP_TEST:
            return command.say("+CMUX: (0),(0),(2-5),(1-%d)", int(kCmuxLargestFrame));
        default:
            return kNotSupported;
    }
}

constexpr easy_at_cmd kCommands[] = {{"+CMUX", kAlways, serve<multiplex>}};

}  // namespace

void atcmux_app_init() {
    constexpr std::uint8_t kDisabled = 0;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_get_atp_handle(&parser) != m2mb::kDone) {
        TRACE(ERROR, "atcmux_app_init");
        return;
    }
    cmux::register_carrier();
    start_group(parser, kCommands);
    m2mb_atp_profile_param_register(parser, "cmuxena", 0, &kDisabled, sizeof kDisabled);
}
