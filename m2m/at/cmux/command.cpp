// +CMUX=<mode>[,<subset>[,<port_speed>[,<N1>]]]
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "m2m/at/cmux/engine.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/atptask.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/serial/hw_asc.h"

TRACE_SOURCE("atcmux", TC_ATI);

namespace {

constexpr std::int32_t kNotAllowed = 3, kNotSupported = 4;
constexpr std::uint32_t kUsualFrameSize = 127;

bool read_number(const char* text, std::int32_t lowest, std::int32_t highest, std::int32_t* out) {
    if (!at_param_is_decimal(text, false)) return false;
    const auto read = std::from_chars(text, text + std::strlen(text), *out);
    return read.ec == std::errc{} && *out >= lowest && *out <= highest;
}

// 0: the parameters are refused. The speed changes nothing.
std::uint32_t read_frame_size(const M2MB_ATP_PARAM_T& input) {
    enum { kMode, kSubset, kSpeed, kFrameSize, kParameters };
    constexpr std::int32_t kHighestSpeed = 6;
    if (input.count < 1 || input.count > kParameters) return 0;
    char* const* texts = input.parameters;
    std::int32_t size = kUsualFrameSize, unused;
    if (input.count > kFrameSize) {
        if (!read_number(texts[kFrameSize], 1, kCmuxLargestFrame, &size)) return 0;
        TRACE(DEBUG, "FrameSize:[%d]\r\n", int(size));
    }
    const bool has_speed = input.count > kSpeed && at_param_is_present(texts[kSpeed]);
    if (has_speed && !read_number(texts[kSpeed], 1, kHighestSpeed, &unused)) return 0;
    if (input.count > kSubset && !read_number(texts[kSubset], 0, 0, &unused)) return 0;
    return read_number(texts[kMode], 0, 0, &unused) ? size : 0;
}

void refuse(M2MB_ATP_T* parser, std::uint16_t instance, std::int32_t code) {
    m2mb_atp_release(parser, instance, M2MB_ATP_CME_ERROR, code);
}

// The OK is the last text on the port. The parser would write it later, and unsolicited lines
// behind it, so it is written here; the port's queue keeps it ahead of the frames.
void hand_over(M2MB_ATP_T* parser, std::uint16_t instance) {
    constexpr std::string_view kOk = "\r\nOK\r\n";
    m2mb_atp_tx(parser, instance, kOk.data(), kOk.size());
    cmux::detach_starter();
    m2mb_atp_release(parser, instance, M2MB_ATP_NO_RESULT, 0);
}

void start(M2MB_ATP_T* parser, std::uint16_t instance, const M2MB_ATP_PARAM_T& input) {
    const std::uint32_t user_port = m2mb_atp_get_user_port(instance);
    TRACE(DEBUG, "Instance Value [%d]\r\n", instance);
    TRACE(DEBUG, "Virtual port Value [%d]\r\n", int(user_port));
    TRACE(DEBUG, "atcmuxcallback %d %d inst(%d)", input.type, input.count, instance);
    if (Cmux_Active() != 0) return refuse(parser, instance, kNotAllowed);
    if (CMux_SetFrameSize(read_frame_size(input)) != 0) {
        return refuse(parser, instance, kNotSupported);
    }
    if (CmuxInit(0, HW_ASC_FLOW_KEEP, user_port) == 0) return refuse(parser, instance, kNotAllowed);
    TRACE(DEBUG, "atcmuxCallback successful ");
    hand_over(parser, instance);
}

void on_cmux(M2MB_ATP_T* parser, std::uint16_t instance) {
    constexpr int kReportedSpeed = 11;
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) {
        TRACE(ERROR, "%s@%d: atpHandle not valid", __func__, __LINE__);
        return refuse(parser, instance, kNotAllowed);
    }
    char line[48];
    switch (input->type) {
        case M2MB_ATP_SET:
            return start(parser, instance, *input);
        case M2MB_ATP_READ:
            std::snprintf(line, sizeof line, "+CMUX: 0,0,%d,%d", kReportedSpeed,
                          CMux_GetFrameSize());
            break;
        case M2MB_ATP_TEST:
            std::snprintf(line, sizeof line, "+CMUX: (0),(0),(2-5),(1-%d)", int(kCmuxLargestFrame));
            break;
        default:
            return refuse(parser, instance, kNotSupported);
    }
    m2mb_atp_msgout(parser, instance, line);
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

}  // namespace

void atcmux_app_init() {
    constexpr std::uint32_t kFlags = 7;  // among them: without a SIM, and without its PIN
    constexpr std::uint8_t kDisabled = 0;
    M2MB_ATP_T* parser = nullptr;
    if (m2mb_atp_get_atp_handle(&parser) != m2mb::kDone) {
        TRACE(ERROR, "atcmux_app_init");
        return;
    }
    cmux::register_carrier();
    atptask_ctx* group = nullptr;
    if (atptask_init(&group) == 1) {
        atptask_cmd_register(parser, "+CMUX", kFlags, on_cmux, nullptr, group);
    }
    m2mb_atp_profile_param_register(parser, "cmuxena", 0, &kDisabled, sizeof kDisabled);
}
