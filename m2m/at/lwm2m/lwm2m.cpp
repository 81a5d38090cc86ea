#include "m2m/at/lwm2m/lwm2m.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "m2m/at/lwm2m/commands.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/atptask.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atlwm2m", TC_LWM2M);

using namespace at_lwm2m;

namespace {

constexpr std::uint32_t kAnswerWaitTicks = 200000;
constexpr std::size_t kIndicationTextSize = 64;
constexpr int kUnknownIndication = 255;

struct {
    M2MB_ATP_T* parser = nullptr;
    atptask_ctx* group = nullptr;
    Link link;
} g;

template <typename... Values>
int announce(const char* format, Values... values) {
    char line[128];
    std::snprintf(line, sizeof line, format, values...);
    return m2mb::done_if(m2mb_atp_unsolicited_broadcast(g.parser, line, 0) == m2mb::kDone);
}

void announce_change(const m2mb_lwm2m_uri& uri) {
    announce("#LWM2MMON: UPD,\"/%d/%d/%d/%d\"", uri.object, uri.instance, uri.resource,
             uri.resource_instance);
}

constexpr struct Row {
    const char* name;
    Outcome (*run)(const Command& command);
} kCommands[] = {
    {"#LWM2MENA", atlwm2mENACallback},         {"#LWM2MACK", atlwm2mACKCallback},
    {"#LWM2MSTAT", atlwm2mSTATCallback},       {"#LWM2MR", atlwm2mREADCallback},
    {"#LWM2MW", atlwm2mWRITECallback},         {"#LWM2ME", atlwm2mEXECCallback},
    {"#LWM2MSTS", atlwm2mSTSCallback},         {"#LWM2MSET", atlwm2mSETCallback},
    {"#LWM2MGET", atlwm2mGETCallback},         {"#LWM2MMON", atlwm2mMONCallback},
    {"#LWM2MNEWINST", atlwm2mNEWINSTCallback},
};

Outcome run(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return kNotAllowed;
    const Row* row = std::ranges::find(kCommands, std::string_view(input->command), &Row::name);
    if (row == std::end(kCommands)) return kNotAllowed;
    return row->run({parser, instance, row->name, *input, g.link});
}

void handle(M2MB_ATP_T* parser, std::uint16_t instance) {
    const Outcome outcome = run(parser, instance);
    m2mb_atp_release(parser, instance, outcome == kOk ? M2MB_ATP_OK : M2MB_ATP_CME_ERROR, outcome);
}

int atlwm2m_init() { return m2mb::done_if(g.link.open(kAnswerWaitTicks, announce_change)); }

}  // namespace

void app_init_atlwm2m(M2MB_ATP_T* parser) {
    TRACE(DEBUG, "%s", __func__);
    g.parser = parser;
    if (atptask_init(&g.group) != m2mb::kDone) return;
    for (const Row& row : kCommands) {
        if (atptask_cmd_register(parser, row.name, 0, handle, nullptr, g.group) != m2mb::kDone) {
            TRACE(ERROR, "%s cannot be registered", row.name);
        }
    }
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

bool Command::has(unsigned index) const { return at_param_is_present(text(index)); }

std::optional<std::uint32_t> Command::number(unsigned index, std::uint32_t most) const {
    if (!has(index)) return std::nullopt;
    const std::string_view digits = text(index);
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value);
    if (error != std::errc{} || end != digits.end() || value > most) return std::nullopt;
    return value;
}

std::optional<std::uint8_t> Command::digit(unsigned index) const {
    if (!has(index) || text(index)[1] != '\0') return std::nullopt;
    return number(index, 9);
}

char* Command::unquoted(unsigned index) const {
    char* value = text(index);
    const bool is_whole =
        value != nullptr &&
        at_param_unquote_checked(value, value, AT_ESCAPE_ACCEPTED, AT_ESCAPE_PRINTABLE);
    return is_whole ? value : nullptr;
}

Outcome Command::say_bytes(std::string_view line) const {
    return ok_if(m2mb_atp_msgout_bytes(instance, line.data(), line.size()) == m2mb::kDone);
}

Outcome Command::say(const char* format, ...) const {
    char line[kLineSize];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    return say_bytes(line);
}

Outcome Command::unserved() const {
    TRACE(DEBUG, "***** DEFAULT *****");
    return kNotSupported;
}

}  // namespace at_lwm2m
