// #AUTOFWSWITCH. The setting is not read back from the modem: it is 0 after a start.
#include <cstdio>
#include <string_view>

#include "m2m/at/task/atptask.h"
#include "m2m/fota/autofwswitch/autofwswitch.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atautofwswitch", TC_ATI);

namespace {

constexpr std::int32_t kNotSupported = 4;

struct {
    atptask_ctx* group = nullptr;
    M2MB_AUTOFWSWITCH_T* handle = nullptr;
    std::uint8_t setting = 0;
} g;

void autofwswitch_ind_cb(M2MB_AUTOFWSWITCH_T*, std::uint32_t event, std::uint32_t,
                         std::uint32_t length, std::uint8_t cid) {
    enum : std::uint32_t { kUp, kDown, kReceived };
    if (event == kUp) {
        TRACE(LOG, "atautofwswitch_ind_callback event PDP is UP cid %d ", cid);
    } else if (event == kDown) {
        TRACE(LOG, "atautofwswitch_ind_callback event PDP is DOWN cid %d ", cid);
    } else if (event == kReceived) {
        TRACE(LOG, "atautofwswitch_ind_callback RECV event %d cid %d data: ", int(event), cid);
        if (length != 0) TRACE(LOG, "atautofwswitch_ind_callback  data_len %d ", int(length));
    } else {
        TRACE(LOG, "atautofwswitch_ind_callback unknown pdp event %d cid %d ", int(event), cid);
    }
}

int autofwswitch_handle_init(atptask_ctx* group) {
    if (g.handle == nullptr) m2mb_autofwswitch_init(&g.handle, autofwswitch_ind_cb, group);
    return g.handle != nullptr;
}

bool set(const M2MB_ATP_PARAM_T& input) {
    const std::string_view value = input.count == 1 ? input.parameters[0] : "";
    if (value != "0" && value != "1") return false;
    g.setting = value == "1";
    m2mb_autofwswitch_set(g.handle, g.setting);  // the host hears OK whatever the modem says
    return true;
}

void AUTOFWSWITCH_AT_Callback(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    if (input->type == M2MB_ATP_READ) {
        char line[24];
        std::snprintf(line, sizeof line, "#AUTOFWSWITCH: %d", g.setting);
        m2mb_atp_msgout(parser, instance, line);
    } else if (input->type == M2MB_ATP_TEST) {
        m2mb_atp_msgout(parser, instance, "#AUTOFWSWITCH: (0,1)");
    } else if (input->type != M2MB_ATP_SET || !set(*input)) {
        m2mb_atp_release(parser, instance, M2MB_ATP_CME_ERROR, kNotSupported);
        return;
    }
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

}  // namespace

int app_init_AUTOFWSWITCH(M2MB_ATP_T* parser) {
    constexpr std::uint32_t kFlags = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    TRACE(LOG, "app_init_AUTOFWSWITCH");
    if (atptask_init(&g.group) != 1 ||
        atptask_cmd_register(parser, "#AUTOFWSWITCH", kFlags, AUTOFWSWITCH_AT_Callback, nullptr,
                             g.group) != 1) {
        return 0;
    }
    return autofwswitch_handle_init(g.group);
}
