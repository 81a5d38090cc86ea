#include "m2m/at/nipd/nipd.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "m2m/at/nipd/inbox.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/command.h"
#include "m2m/m2mb/nipd/nipd.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atnipd", TC_NIPD);

using namespace at_task;

namespace {

constexpr int kLastCid = 6;
constexpr int kLongestCredential = 127;
constexpr int kLongestData = 100;
constexpr int kLongestRead = 1024;
constexpr std::uint32_t kHexFormat = 1;
constexpr int kConnectRounds = 10;
constexpr std::uint32_t kConnectWaitMs = 3000;

using Credential = char[kLongestCredential + 1];

struct {
    M2MB_ATP_T* parser;
    M2MB_NIPD_T* nipd;
    std::uint8_t mo_exception;
    std::uint8_t cid;
    Credential user, password;  // an empty user: there are none
} g;

// ---- The context

void announce(std::uint32_t length) {
    char line[32];
    std::snprintf(line, sizeof line, "#NIPDSRING: %d", int(length));
    m2mb_atp_unsolicited_broadcast(g.parser, line, 0);
}

void on_event(M2MB_NIPD_T*, std::uint32_t event, std::uint32_t length, const void* data,
              std::uint8_t cid, void*) {
    TRACE(DEBUG, "event %u of cid %d, %u bytes", unsigned(event), cid, unsigned(length));
    if (event == M2MB_NIPD_DOWN && cid == g.cid) at_nipd::discard();
    if (event != M2MB_NIPD_DATA) return;
    if (at_nipd::keep({static_cast<const std::uint8_t*>(data), length})) announce(length);
}

std::uint8_t status() {
    std::uint8_t is_active = 0;
    m2mb_nipd_get_status(g.nipd, g.cid, &is_active);
    return is_active;
}

bool connect() {
    const bool has_user = g.user[0] != '\0';
    for (int round = 0; round < kConnectRounds && !status(); ++round) {
        m2mb_nipd_activate(g.nipd, g.cid, has_user ? g.user : nullptr,
                           has_user ? g.password : nullptr, g.mo_exception);
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kConnectWaitMs));
    }
    return status();
}

// False when the text does not fit, or its quotes are not a pair around it.
template <std::size_t kSize>
bool unquote(const char* text, char (&out)[kSize]) {
    const std::size_t length = at_count_without_quotes(text);
    if (length >= kSize || !at_param_is_quoted(text, true)) return false;
    std::copy_n(text + (text[0] == '"'), length, out);
    out[length] = '\0';
    return true;
}

// ---- Commands

bool set_configuration(const Command& command) {
    if (command.count() < 2 || command.count() > 6) return false;
    const auto mo_exception = command.number(0, 9), cid = command.number(1, 9);
    if (!mo_exception || !cid) return false;
    Credential user = "", password = "";
    if (command.has(2)) {
        if (!command.has(3)) return false;
        if (!unquote(command.text(2), user) || !unquote(command.text(3), password)) return false;
    }
    for (const unsigned i : {4, 5}) {
        if (command.has(i) && command.number(i) != 0) return false;
    }
    g.mo_exception = *mo_exception;
    g.cid = *cid;
    if (user[0] != '\0') {
        std::strcpy(g.user, user);
        std::strcpy(g.password, password);
    }
    return true;
}

bool configuration(const Command& command) {
    switch (command.input.type) {
        case M2MB_ATP_SET:
            return set_configuration(command);
        case M2MB_ATP_READ:
            return command.say("#NIPDCFG: %d,%d,\"%s\",0,0", g.mo_exception, g.cid, g.user);
        case M2MB_ATP_TEST:
            return command.say("#NIPDCFG: (0,1),(0-%d),%d,%d,(0),(0)", kLastCid, kLongestCredential,
                               kLongestCredential);
        default:
            return command.input.type == M2MB_ATP_SET_EMPTY;
    }
}

bool connection(const Command& command) {
    if (command.input.type == M2MB_ATP_READ) return command.say("#NIPDCONN: %d", status());
    if (command.input.type == M2MB_ATP_TEST) return command.say("#NIPDCONN: (0,1)");
    if (command.input.type != M2MB_ATP_SET || command.count() != 1) return false;
    const auto mode = command.number(0);
    if (mode != 0) return mode == 1 && connect();
    m2mb_nipd_deactivate(g.nipd, g.cid);
    at_nipd::discard();
    return true;
}

bool send(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) return command.say("#NIPDSEND: (0,1),100");
    if (command.input.type != M2MB_ATP_SET || command.count() != 2) return false;
    const auto format = command.number(0, 9);
    char data[kLongestData + 1];
    if (!format || !command.has(1) || !unquote(command.text(1), data)) return false;
    auto length = static_cast<std::uint16_t>(std::strlen(data));
    if (format == kHexFormat) {
        if (length % 2 != 0 || !at_param_is_hex(data)) return false;
        at_hex_to_bytes_in_place(data, &length);
    }
    return m2mb_nipd_send(g.nipd, g.cid, data, length) == m2mb::kDone;
}

bool hand_over(const Command& command, std::uint32_t wanted, bool as_hex) {
    struct Buffers {
        std::uint8_t bytes[kLongestRead];
        char line[sizeof "#NIPDRECV: 1024," + 2 * kLongestRead];
    };
    const auto buffers = m2mb::make<Buffers>();
    if (buffers == nullptr) return false;
    const std::uint32_t count = at_nipd::_nipd_read_data({buffers->bytes, wanted});
    if (count == 0) return false;
    char* data = buffers->line + std::sprintf(buffers->line, "#NIPDRECV: %d,", int(count));
    if (as_hex) {
        at_bytes_to_hex(data, buffers->bytes, count);
    } else {
        std::memcpy(data, buffers->bytes, count);
    }
    return command.say_bytes(buffers->line);
}

bool receive(const Command& command) {
    if (command.input.type == M2MB_ATP_TEST) return command.say("#NIPDRECV: (0-%d)", kLongestRead);
    if (command.input.type != M2MB_ATP_SET || command.count() > 2) return false;
    const auto length = command.number(0, kLongestRead);
    const auto format = command.has(1) ? command.number(1) : 0;
    if (!length || !format) return false;
    if (*length != 0) return hand_over(command, *length, format == kHexFormat);
    const auto [received, read] = at_nipd::totals();
    return command.say("#NIPDRECV: %d,%d,%d", int(received), int(read), int(received - read));
}

constexpr easy_at_cmd kCommands[] = {
    {"#NIPDCFG", kAlways, serve<configuration>},
    {"#NIPDCONN", 0, serve<connection>},
    {"#NIPDSEND", 0, serve<send>},
    {"#NIPDRECV", 0, serve<receive>},
};

}  // namespace

void app_init_NIPD(M2MB_ATP_T* parser) {
    g.parser = parser;
    start_group(parser, kCommands);
    if (g.nipd == nullptr) m2mb_nipd_init(&g.nipd, on_event, &g);
}
