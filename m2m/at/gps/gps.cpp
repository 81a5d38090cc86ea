#include "m2m/at/gps/gps.h"

#include <cstdio>
#include <optional>

#include "m2m/at/param/param.h"
#include "m2m/at/task/atptask.h"
#include "m2m/m2mb/gnss/gnss.h"

namespace {

constexpr std::uint32_t kFlags = 7;  // in every state of the SIM

// Only the group's task changes them, and only they are shared: there is nothing to lock.
struct {
    M2MB_ATP_T* parser;
    M2MB_GNSS_T* gnss;
    bool is_powered;
    bool sends_sentences;
} g;

void on_sentence(M2MB_GNSS_T*, std::uint32_t event, std::uint32_t, const void* text, void*) {
    if (event != M2MB_GNSS_SERVICE_NMEA_REPORT || !g.sends_sentences) return;
    m2mb_atp_unsolicited_broadcast(g.parser, static_cast<const char*>(text), 0);
}

// ---- The receiver

bool power_on() {
    if (!m2mb_gnss_enable(g.gnss, M2MB_GNSS_SERVICE_NMEA_REPORT)) return false;
    if (m2mb_gnss_start(g.gnss)) return true;
    m2mb_gnss_disable(g.gnss, M2MB_GNSS_SERVICE_NMEA_REPORT);
    return false;
}

bool power_off() {
    if (!m2mb_gnss_stop(g.gnss)) return false;
    if (m2mb_gnss_disable(g.gnss, M2MB_GNSS_SERVICE_NMEA_REPORT)) return true;
    m2mb_gnss_start(g.gnss);
    return false;
}

bool switch_power(bool on) {
    if (on == g.is_powered || !(on ? power_on() : power_off())) return false;
    g.is_powered = on;
    return true;
}

// ---- Commands

struct Answer {
    std::int32_t result, code = 0;
};
constexpr Answer kOk{M2MB_ATP_OK}, kError{M2MB_ATP_ERROR};
constexpr Answer kNotAllowed{M2MB_ATP_CME_ERROR, 3}, kNotSupported{M2MB_ATP_CME_ERROR, 4};

struct Command {
    const M2MB_ATP_PARAM_T& input;
    std::uint16_t instance;

    template <typename... Values>
    Answer say(const char* format, Values... values) const {
        char line[80];
        std::snprintf(line, sizeof line, format, values...);
        return m2mb_atp_msgout(g.parser, instance, line) == m2mb::kDone ? kOk : kError;
    }

    // The first parameter of the set form: 0, 1, or empty for 0.
    std::optional<bool> setting() const {
        if (input.type != M2MB_ATP_SET) return std::nullopt;
        const char* text = input.count != 0 ? input.parameters[0] : nullptr;
        if (!at_param_is_present(text)) return false;
        if (!at_param_is_digit_or_empty(text) || text[0] > '1') return std::nullopt;
        return text[0] == '1';
    }
};

Answer power(const Command& command) {
    if (command.input.type == M2MB_ATP_READ) return command.say("$GPSP: %d", g.is_powered);
    if (command.input.type == M2MB_ATP_TEST) return command.say("$GPSP: (%d,%d)", 0, 1);
    const auto on = command.setting();
    if (!on) return kNotSupported;
    return switch_power(*on) ? kOk : kError;
}

Answer sentences(const Command& command) {
    if (!g.is_powered) return kNotAllowed;
    if (command.input.type == M2MB_ATP_READ) return command.say("$GPSNMUN: %d", g.sends_sentences);
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say("$GPSNMUN: (%d-%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d)", 0,
                           3, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1);
    }
    const auto on = command.setting();
    if (!on || command.input.count != 1) return kNotSupported;
    g.sends_sentences = *on;
    return kOk;
}

template <Answer (*kRun)(const Command&)>
void handle(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    const Answer answer = kRun({*input, instance});
    m2mb_atp_release(parser, instance, answer.result, answer.code);
}

}  // namespace

int app_init_atgps(M2MB_ATP_T* parser) {
    g.parser = parser;
    atptask_ctx* group = nullptr;
    return m2mb::done_if(atptask_init(&group) == m2mb::kDone &&
                         atptask_cmd_register(parser, "$GPSP", kFlags, handle<power>, nullptr,
                                              group) == m2mb::kDone &&
                         atptask_cmd_register(parser, "$GPSNMUN", kFlags, handle<sentences>,
                                              nullptr, group) == m2mb::kDone &&
                         m2mb_gnss_init(&g.gnss, on_sentence, nullptr) == m2mb::kDone);
}
