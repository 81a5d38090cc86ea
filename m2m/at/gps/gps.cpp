#include "m2m/at/gps/gps.h"

#include "m2m/at/task/command.h"
#include "m2m/m2mb/gnss/gnss.h"

using namespace at_task;

namespace {

// Only the group's task changes them, and only they are shared: there is nothing to lock.
struct {
    M2MB_GNSS_T* gnss;
    bool is_powered;
    bool sends_sentences;
} g;

void on_sentence(M2MB_GNSS_T*, std::uint32_t event, std::uint32_t, const void* text, void*) {
    if (event != M2MB_GNSS_SERVICE_NMEA_REPORT || !g.sends_sentences) return;
    // A position is worth nothing later, when other lines have waited for their place.
    constexpr std::uint32_t kMostWaiting = 10;
    m2mb_atp_unsolicited_limited(M2MB_ATP_ALL_INSTANCES, static_cast<const char*>(text), 0,
                                 kMostWaiting);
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

Answer power(const Command& command) {
    if (command.input.type == M2MB_ATP_READ) return command.say("$GPSP: %d", g.is_powered);
    if (command.input.type == M2MB_ATP_TEST) return command.say("$GPSP: (%d,%d)", 0, 1);
    const auto on = command.choice(0);
    if (command.input.type != M2MB_ATP_SET || !on) return kNotSupported;
    return switch_power(*on);
}

Answer sentences(const Command& command) {
    if (!g.is_powered) return kNotAllowed;
    if (command.input.type == M2MB_ATP_READ) return command.say("$GPSNMUN: %d", g.sends_sentences);
    if (command.input.type == M2MB_ATP_TEST) {
        return command.say("$GPSNMUN: (%d-%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d),(%d,%d)", 0,
                           3, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1);
    }
    const auto on = command.choice(0);
    if (command.input.type != M2MB_ATP_SET || !on || command.count() != 1) return kNotSupported;
    g.sends_sentences = *on;
    return kOk;
}

constexpr easy_at_cmd kCommands[] = {
    {"$GPSP", kAlways, serve<power>},
    {"$GPSNMUN", kAlways, serve<sentences>},
};

}  // namespace

int app_init_atgps(M2MB_ATP_T* parser) {
    return m2mb::done_if(start_group(parser, kCommands) != nullptr &&
                         m2mb_gnss_init(&g.gnss, on_sentence, nullptr) == m2mb::kDone);
}
