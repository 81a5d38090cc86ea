#include "m2m/m2mb/modem_at/modem_at.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "core/mproc/pcx/pcx.h"
#include "m2m/m2mb/modem_at/client.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/m2m.h"

TRACE_SOURCE("m2m_pcx_at_clnt", TC_PCX);

namespace {

constexpr std::uint32_t kTimeoutMs = 1000;
constexpr std::uint32_t kAnswerMs = 30'000;
constexpr std::uint32_t kNetworkMs = 180'000;  // the answer may come from a server

enum : int { kRefused = -1, kNotRegistered = -2, kNoAnswer = -3 };

struct Command {
    std::string_view name;
    std::uint32_t code;
    std::uint32_t timeout_ms = kTimeoutMs;
    bool has_text = true;
};
constexpr Command kCommands[] = {
    {"at#gpio=", 0},
    {"at#i2cwr=", 1},
    {"at#i2crd=", 2},
    {"at#adc=", 3},
    {"at#scfg=", 4, kAnswerMs},
    {"at#sgact=", 5, kNetworkMs},
    {"at#ftpopen=", 6, kNetworkMs},
    {"at#ftpclose", 7, kNetworkMs, false},
    {"at#ftptype=", 8, kAnswerMs},
    {"at#ftpcfg=", 9, kAnswerMs},
    {"at#ftprest=", 10, kAnswerMs},
    {"at#ftpcwd=", 11, kNetworkMs},
    {"at#ftpsize=", 12, kNetworkMs},
    {"at#ftpgetota=", 13, kNetworkMs},
    {"at#gdatavol=", 19, kAnswerMs},
    {"at+ws46", 21, kAnswerMs},
    {"at#ws46", 22, kAnswerMs},
    {"at#autofwswitch=", 23},
};
constexpr std::string_view kMultiplexerClosed = "cmux_closed_sig";
constexpr std::uint32_t kMultiplexerClosedCode = 20;

constexpr std::uint32_t kExtendedCodes[] = {14, 15, 16, 18};  // of kinds 1 to 4
constexpr std::size_t kLongestExtendedText = 31;
constexpr std::uint32_t kTextCode = 17;

template <typename Request, typename Response>
int ask(std::uint32_t message, const Request& request, Response* response,
        std::uint32_t timeout_ms = kTimeoutMs) {
    if (!m2m_pcx_at_is_up()) return kNotRegistered;
    const std::int32_t error = modem_at::client().ask(message, request, response, timeout_ms);
    if (error == kPcxOk) return 0;
    TRACE(ERROR, "message %u failed [%d]", unsigned(message), int{error});
    return kNoAnswer;
}

int run(std::uint32_t code, std::string_view text, std::uint32_t timeout_ms, char* answer,
        std::uint32_t size) {
    m2m_command_req request{};
    request.command.code = code;
    text.copy(request.command.line, sizeof request.command.line - 1);
    m2m_command_resp response;
    if (const int failed = ask(kM2mInternalCommand, request, &response, timeout_ms)) return failed;
    if (response.answer.result != 0) return kRefused;
    if (answer != nullptr) {
        const std::size_t copied = std::string_view(response.answer.line).copy(answer, size);
        if (copied < size) answer[copied] = '\0';
    }
    return 0;
}

}  // namespace

int m2m_pcx_at_send_cmd(const char* line, char* answer, std::uint32_t size) {
    if (!m2m_pcx_at_is_up() || line == nullptr) return kNotRegistered;
    const std::string_view text = line;
    if (text == kMultiplexerClosed) {
        return run(kMultiplexerClosedCode, {}, kTimeoutMs, answer, size);
    }
    const auto* command = std::ranges::find_if(
        kCommands, [&](const Command& one) { return text.starts_with(one.name); });
    if (command == std::end(kCommands)) return kNotRegistered;
    return run(command->code,
               command->has_text ? text.substr(command->name.size()) : std::string_view(),
               command->timeout_ms, answer, size);
}

int m2m_pcx_at_send_ext(std::uint32_t kind, const char* text, char* answer, std::uint32_t size) {
    if (kind == 0 || kind > std::size(kExtendedCodes) || text == nullptr) return kNoAnswer;
    return run(kExtendedCodes[kind - 1], std::string_view(text).substr(0, kLongestExtendedText),
               kTimeoutMs, answer, size);
}

int m2m_pcx_at_send_text(const char* text) {
    const int result = run(kTextCode, text != nullptr ? text : "", kTimeoutMs, nullptr, 0);
    return result == kNoAnswer ? kRefused : result;
}

int m2m_pcx_at_get_port_mode(std::uint32_t port, std::uint32_t* mode) {
    if (mode == nullptr) return kNotRegistered;
    constexpr std::uint32_t kRead = 0;
    m2m_port_mode_resp response;
    if (const int failed = ask(kM2mPortMode, m2m_port_mode_req{{port, kRead}}, &response))
        return failed;
    const auto& answer = response.mode;
    const bool is_known = answer.mode == 0 || answer.mode == 1 || answer.mode == 3;
    if (answer.port != port || !is_known) return kRefused;
    *mode = answer.mode;
    return 0;
}

int m2m_pcx_at_set_port_mode(std::uint32_t port) {
    constexpr std::uint32_t kSet = 1;
    m2m_port_mode_resp response;
    if (const int failed = ask(kM2mPortMode, m2m_port_mode_req{{port, kSet}}, &response))
        return failed;
    return response.mode.port == port ? 0 : kRefused;
}

int m2m_pcx_at_get_uart_op_mode(std::uint32_t* level, std::uint32_t* dtr) {
    constexpr std::uint32_t kMarker = 0xABBA;
    m2m_level_resp response;
    if (const int failed = ask(kM2mLevel, m2m_level_req{kMarker}, &response)) return failed;
    if (response.answer.marker != kMarker) return kRefused;
    if (level != nullptr) *level = response.answer.level;
    if (dtr != nullptr) *dtr = response.answer.dtr;
    return 0;
}

int m2m_pcx_at_port_notify(std::uint32_t port, std::uint32_t value) {
    m2m_notice_resp response;
    if (const int failed = ask(kM2mPortNotice, m2m_notice_req{{value, port}}, &response))
        return failed;
    return response.answer.result == 0 && response.answer.value == value ? 0 : kRefused;
}
