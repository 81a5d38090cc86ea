#include "m2m/at/lwm2m/lwm2m.h"

#include <cstdio>
#include <cstring>

#include "m2m/at/lwm2m/commands.h"
#include "m2m/at/param/param.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atlwm2m", TC_LWM2M);

using namespace at_lwm2m;

namespace {

constexpr std::uint32_t kAnswerWaitTicks = 3000;  // 30 s
constexpr std::size_t kIndicationTextSize = 64;
constexpr int kUnknownIndication = 255;

struct {
    M2MB_ATP_T* parser = nullptr;
    Link link;
} g;

template <typename... Values>
int announce(const char* format, Values... values) {
    char line[128];
    std::snprintf(line, sizeof line, format, values...);
    return m2mb::done_if(m2mb_atp_unsolicited_broadcast(g.parser, line, 0) == m2mb::kDone);
}

void announce_change(const m2mb_lwm2m_uri& uri) {
    char line[64];
    std::snprintf(line, sizeof line, "#LWM2MMON: UPD,\"/%d/%d/%d/%d\"", uri.object, uri.instance,
                  uri.resource, uri.resource_instance);
    m2mb_atp_unsolicited_once(line);  // the host reads the newest value
}

template <Outcome (*kRun)(const Command&)>
Outcome with_link(const at_task::Command& command) {
    return kRun({command, g.link});
}

constexpr easy_at_cmd kCommands[] = {
    {"#LWM2MENA", 0, at_task::serve<with_link<atlwm2mENACallback>>},
    {"#LWM2MACK", 0, at_task::serve<with_link<atlwm2mACKCallback>>},
    {"#LWM2MSTAT", 0, at_task::serve<with_link<atlwm2mSTATCallback>>},
    {"#LWM2MR", 0, at_task::serve<with_link<atlwm2mREADCallback>>},
    {"#LWM2MW", 0, at_task::serve<with_link<atlwm2mWRITECallback>>},
    {"#LWM2ME", 0, at_task::serve<with_link<atlwm2mEXECCallback>>},
    {"#LWM2MSTS", 0, at_task::serve<with_link<atlwm2mSTSCallback>>},
    {"#LWM2MSET", 0, at_task::serve<with_link<atlwm2mSETCallback>>},
    {"#LWM2MGET", 0, at_task::serve<with_link<atlwm2mGETCallback>>},
    {"#LWM2MMON", 0, at_task::serve<with_link<atlwm2mMONCallback>>},
    {"#LWM2MNEWINST", 0, at_task::serve<with_link<atlwm2mNEWINSTCallback>>},
};

int atlwm2m_init() { return m2mb::done_if(g.link.open(kAnswerWaitTicks, announce_change)); }

}  // namespace

void app_init_atlwm2m(M2MB_ATP_T* parser) {
    TRACE(DEBUG, "%s", __func__);
    g.parser = parser;
    if (at_task::start_group(parser, kCommands) == nullptr) TRACE(ERROR, "commands are missing");
    atlwm2m_init();
    serve_modem_commands();
}

int atlwm2m_send_broadcast_ind(int code, const char* text) {
    if (text == nullptr || std::strlen(text) >= kIndicationTextSize) return m2mb::kInvalid;
    switch (code) {
        case ATLWM2M_RING:
            return announce("#LWM2MRING: \"%s\"", text);
        case ATLWM2M_END:
            return announce("#LWM2MEND: %s", text);
        case ATLWM2M_INFO:
            return announce("#LWM2MINFO: \"GEN\",%s", text);
        default:
            return kUnknownIndication;
    }
}

namespace at_lwm2m {

char* Command::unquoted(unsigned index) const {
    char* value = text(index);
    const bool is_whole =
        value != nullptr &&
        at_param_unquote_checked(value, value, AT_ESCAPE_ACCEPTED, AT_ESCAPE_PRINTABLE);
    return is_whole ? value : nullptr;
}

Outcome Command::unserved() const {
    TRACE(DEBUG, "***** DEFAULT *****");
    return kNotSupported;
}

}  // namespace at_lwm2m
