// #AUTOFWSWITCH. The setting is not read back from the modem: it is 0 after a start.
#include <string_view>

#include "m2m/at/task/command.h"
#include "m2m/fota/autofwswitch/autofwswitch.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atautofwswitch", TC_ATI);

using namespace at_task;

namespace {

struct {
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

bool set(const Command& command) {
    const std::string_view value = command.count() == 1 ? command.text(0) : "";
    if (value != "0" && value != "1") return false;
    const bool is_on = value == "1";
    if (m2mb_autofwswitch_set(g.handle, is_on) != m2mb::kDone) return false;
    g.setting = is_on;
    return true;
}

bool serve_switch(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return set(command);
        case M2MB_ATP_READ:
            return command.say("#AUTOFWSWITCH: %d", g.setting);
        case M2MB_ATP_TEST:
            return command.say("#AUTOFWSWITCH: (0,1)");
        default:
            return false;
    }
}

constexpr easy_at_cmd kCommands[] = {
    {"#AUTOFWSWITCH", kAlways, serve<serve_switch, kNotSupported>}};

}  // namespace

int app_init_AUTOFWSWITCH(M2MB_ATP_T* parser) {
    TRACE(LOG, "app_init_AUTOFWSWITCH");
    if (start_group(parser, kCommands) == nullptr) return 0;
    if (g.handle == nullptr) m2mb_autofwswitch_init(&g.handle, autofwswitch_ind_cb, &g);
    return g.handle != nullptr;
}
