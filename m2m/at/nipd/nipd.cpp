#include "m2m/at/nipd/nipd.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

#include "m2m/at/nipd/inbox.h"
#include "m2m/at/param/param.h"
#include "m2m/at/task/atptask.h"
#include "m2m/at/task/easy_at.h"
#include "m2m/m2mb/nipd/nipd.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atnipd", TC_NIPD);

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

void disconnect(std::uint8_t cid) {
    m2mb_nipd_deactivate(g.nipd, cid);
    at_nipd::discard();
}

void announce(std::uint32_t length) {
    char line[32];
    std::snprintf(line, sizeof line, "#NIPDSRING: %d", int(length));
    m2mb_atp_unsolicited_broadcast(g.parser, line, 0);
}

void on_event(M2MB_NIPD_T*, std::uint32_t event, std::uint32_t length, const void* data,
              std::uint8_t cid, void*) {
    TRACE(DEBUG, "event %u of cid %d, %u bytes", unsigned(event), cid, unsigned(length));
    if (event == M2MB_NIPD_DOWN) disconnect(cid);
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

// ---- Parameters

std::optional<std::uint8_t> digit_of(char* text) {
    if (!at_param_is_present(text) || !at_param_check_number(text, AT_PARAM_UNSIGNED, 1)) {
        return std::nullopt;
    }
    return text[0] - '0';
}

std::optional<std::uint32_t> number_of(const char* text) {
    std::uint32_t number = 0;
    if (!at_param_is_unsigned(text) || easy_at_str_to_uint(text, &number) != 0) return std::nullopt;
    return number;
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

// ---- Commands. Each is true for OK.

struct Command {
    const M2MB_ATP_PARAM_T& input;
    std::uint16_t instance;

    bool say(const char* line) const { return atptask_say(instance, line); }
    template <typename... Values>
    bool say(const char* format, Values... values) const {
        char line[kLongestCredential + 32];
        std::snprintf(line, sizeof line, format, values...);
        return say(static_cast<const char*>(line));
    }
};

bool set_configuration(const M2MB_ATP_PARAM_T& input) {
    if (input.count < 2 || input.count > 6) return false;
    const auto mo_exception = digit_of(input.parameters[0]), cid = digit_of(input.parameters[1]);
    if (!mo_exception || !cid) return false;
    Credential user = "", password = "";
    if (input.count > 2 && at_param_is_present(input.parameters[2])) {
        if (input.count < 4 || !at_param_is_present(input.parameters[3])) return false;
        if (!unquote(input.parameters[2], user) || !unquote(input.parameters[3], password)) {
            return false;
        }
    }
    for (unsigned i = 4; i < input.count; ++i) {
        if (at_param_is_present(input.parameters[i]) && digit_of(input.parameters[i]) != 0) {
            return false;
        }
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
            return set_configuration(command.input);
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
    const M2MB_ATP_PARAM_T& input = command.input;
    if (input.type == M2MB_ATP_READ) return command.say("#NIPDCONN: %d", status());
    if (input.type == M2MB_ATP_TEST) return command.say("#NIPDCONN: (0,1)");
    if (input.type != M2MB_ATP_SET || input.count != 1) return false;
    const auto mode = digit_of(input.parameters[0]);
    if (mode != 0) return mode == 1 && connect();
    disconnect(g.cid);
    return true;
}

bool send(const Command& command) {
    const M2MB_ATP_PARAM_T& input = command.input;
    if (input.type == M2MB_ATP_TEST) return command.say("#NIPDSEND: (0,1),100");
    if (input.type != M2MB_ATP_SET || input.count != 2) return false;
    const auto format = digit_of(input.parameters[0]);
    char data[kLongestData + 1];
    if (!format || !at_param_is_present(input.parameters[1])) return false;
    if (!unquote(input.parameters[1], data)) return false;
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
    return command.say(static_cast<const char*>(buffers->line));
}

bool receive(const Command& command) {
    const M2MB_ATP_PARAM_T& input = command.input;
    if (input.type == M2MB_ATP_TEST) return command.say("#NIPDRECV: (0-%d)", kLongestRead);
    if (input.type != M2MB_ATP_SET || input.count < 1 || input.count > 2) return false;
    const bool has_format = input.count == 2 && at_param_is_present(input.parameters[1]);
    const auto length = number_of(input.parameters[0]);
    const auto format = has_format ? number_of(input.parameters[1]) : 0;
    if (!length || !format || *length > kLongestRead) return false;
    if (*length != 0) return hand_over(command, *length, format == kHexFormat);
    const auto [received, read] = at_nipd::totals();
    return command.say("#NIPDRECV: %d,%d,%d", int(received), int(read), int(received - read));
}

template <bool (*kRun)(const Command&)>
void handle(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    m2mb_atp_release(parser, instance, kRun({*input, instance}) ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

constexpr struct {
    const char* name;
    std::uint32_t flags;
    atptask_command command;
} kCommands[] = {
    {"#NIPDCFG", M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM, handle<configuration>},
    {"#NIPDCONN", 0, handle<connection>},
    {"#NIPDSEND", 0, handle<send>},
    {"#NIPDRECV", 0, handle<receive>},
};

}  // namespace

void app_init_NIPD(M2MB_ATP_T* parser) {
    atptask_ctx* group = nullptr;
    if (atptask_init(&group) != m2mb::kDone) return;
    g.parser = parser;
    for (const auto& row : kCommands) {
        atptask_cmd_register(parser, row.name, row.flags, row.command, nullptr, group);
    }
    if (g.nipd == nullptr) m2mb_nipd_init(&g.nipd, on_event, group);
}
