// +CMUX and +IPR.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>
#include <string_view>
#include <utility>

#include "core/buses/sio/bit_rates.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "dataservices/tethering/cmux/cmux.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

namespace hbx {
namespace {

enum Which : std::uint32_t { kCmux, kIpr };
enum Step : std::uint32_t { kAnswerSent, kAnswerHasLeft };

constexpr std::uint32_t kRateWithoutUart = 115200;

// The modem hands over one command of each name at a time.
struct Forwarded {
    std::uint32_t operation;
    std::uint32_t source;
    std::array<char, 500> parameters;

    std::string_view all_parameters() const { return {parameters.data(), parameters.size()}; }
};
std::array<Forwarded, 2> forwarded;
Forwarded& cmux = forwarded[kCmux];
Forwarded& ipr = forwarded[kIpr];

// Null is ERROR.
using Answer = const char*;
constexpr Answer kOk = "", kError = nullptr;
std::array<char, 500> text;

std::string_view next_token(std::string_view& rest) {
    const std::string_view token = rest.substr(0, rest.find('\0'));
    rest.remove_prefix(std::min(token.size() + 1, rest.size()));
    return token;
}

// An empty token is 0. What is no number is one that nobody accepts.
std::uint32_t number_of(std::string_view token) {
    std::uint32_t value = 0;
    if (token.empty()) return 0;
    const auto [end, error] = std::from_chars(token.begin(), token.end(), value);
    return error == std::errc{} && end == token.end() ? value : UINT32_MAX;
}

// ---- +CMUX

struct Parameter {
    ds_mux_result (*set)(std::uint32_t value, ds_mux_config* config);
    const char* refusal;
};
constexpr Parameter kParameters[] = {
    {ds_mux_set_oprt_mode, "cmux_params invalid operating mode:%d"},
    {ds_mux_set_subset, "cmux_params invalid subset:%d"},
    {ds_mux_set_port_speed, "cmux_params invalid port speed:%d"},
    {ds_mux_set_N1, "cmux_params invalid frame_size_N1:%d"},
    {ds_mux_set_T1, "cmux_params invalid response_timer_T1:%d"},
    {ds_mux_set_N2, "cmux_params re_transmissions_N2:%d"},
    {ds_mux_set_T2, "cmux_params response_timer_T2:%d"},
    {ds_mux_set_T3, "cmux_params wake_up_timer_T3:%d"},
    {ds_mux_set_K, "cmux_params window_size_k:%d"},
};
using Values = std::array<std::uint32_t, std::size(kParameters)>;

Values hbx_bridge_tokenize_cmux_input(std::string_view rest) {
    Values values;
    for (std::uint32_t& value : values) value = number_of(next_token(rest));
    return values;
}

// But for the mode, 0 leaves the default.
bool hbx_bridge_validate_cmux_params(const Values& values, ds_mux_config* config) {
    bool is_valid = true;
    for (std::size_t i = 0; i < values.size(); ++i) {
        if ((i != 0 && values[i] == 0) || kParameters[i].set(values[i], config) == kDsMuxOk)
            continue;
        std::snprintf(text.data(), text.size(), kParameters[i].refusal, values[i]);
        MSG_TEXT(kMsgError, "%s", text.data());
        is_valid = false;
    }
    return is_valid;
}

Answer request_multiplexer() {
    constexpr std::uint32_t kFirstOfChannels = 2;  // the bridge with the modem's port 1035
    for (const hbx_bridge_port& bridge : std::span(bridges).subspan(kFirstOfChannels)) {
        if (!bridge.modem.is_open()) continue;
        MSG_ERROR(
            "hbx_bridge_validate_atfwd_cmux_params: SMD port  intended for CMUX already in use %d",
            bridge.smd_port);
        return kError;
    }
    // The multiplexer takes the first bridge, so nobody else may ask for it.
    const bool is_first = hbx_bridge_idx_to_modem_smd(cmux.source) == bridges[0].smd_port;
    ds_mux_config config;
    if (!is_first || !bridges[0].host.is_open() ||
        !hbx_bridge_validate_cmux_params(hbx_bridge_tokenize_cmux_input(cmux.all_parameters()),
                                         &config) ||
        ds_mux_passive_init(&config) != kDsMuxOk) {
        return kError;
    }
    mux = Mux::kRequested;
    return kOk;
}

Answer hbx_bridge_get_current_cmux_params() {
    if (mux != Mux::kOn) MSG(kMsgMedium, "MUX Mode not ON returning default params");
    const ds_mux_config now = mux == Mux::kOn ? *ds_mux_get_cmux_params() : ds_mux_config{};
    std::snprintf(text.data(), text.size(), "+CMUX: %d,%d,%d,%d,%d,%d,%d,%d,%d\r\n",
                  now.operating_mode, now.subset, now.port_speed, now.frame_size_N1,
                  now.response_timer_T1, now.re_transmissions_N2, now.response_timer_T2,
                  now.wake_up_timer_T3, now.window_size_k);
    return text.data();
}

Answer hbx_bridge_get_supported_cmux_params() {
    return "+CMUX:(0),(0-2),(1-6),(1-32768),(1-255),(0-100),(2-255),(1-255),(1-7)\r\n";
}

Answer hbx_bridge_validate_atfwd_cmux_params() {
    switch (cmux.operation) {
        case kAtfwdSet:
            return request_multiplexer();
        case kAtfwdRead:
            return hbx_bridge_get_current_cmux_params();
        case kAtfwdTest:
            return hbx_bridge_get_supported_cmux_params();
        default:
            MSG_ERROR("Received AT+CMUX with Name only which is not supported");
            return kError;
    }
}

// ---- +IPR

// The first with a saved stream on that port of the modem, or on any.
hbx_bridge_port* find_uart(std::optional<sio_port_id> smd_port) {
    for (hbx_bridge_port& bridge : bridges) {
        if (bridge.saved_stream == SIO_NO_STREAM_ID) continue;
        if (!smd_port || bridge.smd_port == smd_port) return &bridge;
    }
    return nullptr;
}

Answer read_rate(const hbx_bridge_port* bridge) {
    std::uint32_t rate = kRateWithoutUart;
    if (bridge != nullptr) {
        std::uint16_t code = bridge->pending_rate;
        if (code == 0) sio_ioctl(bridge->saved_stream, kSioBitRateGet, &code);
        rate = sio_bit_rate_of(code);
        if (rate == 0) {
            MSG_ERROR("Fetched invalid baud rate from UART %d", code);
            return kError;
        }
    }
    std::snprintf(text.data(), text.size(), "\n \r+IPR:%d \n \r", rate);
    return text.data();
}

Answer set_rate(hbx_bridge_port* bridge) {
    if (bridge == nullptr && mux == Mux::kOn) bridge = find_uart({});
    if (bridge == nullptr) {
        MSG_ERROR(" IPR Baud rate setting is not supported on USB");
        return kError;
    }
    std::string_view rest = ipr.all_parameters();
    const std::uint32_t rate = number_of(next_token(rest));
    if (sio_bit_rate_code(rate) == 0) {
        MSG_ERROR("Invalid Baud rate from modem for IPR %d", rate);
        return kError;
    }
    bridge->pending_rate = sio_bit_rate_code(rate);
    return kOk;
}

Answer list_rates() {
    int length = std::snprintf(text.data(), text.size(), "\n \r+IPR:");
    for (const sio_bit_rate& row : kSioBitRates) {
        length += std::snprintf(&text[length], text.size() - length, "%d ", row.rate);
    }
    std::snprintf(&text[length], text.size() - length, "\n \r");
    return text.data();
}

Answer hbx_bridge_process_ipr() {
    const sio_port_id smd_port = hbx_bridge_idx_to_modem_smd(ipr.source);
    if (smd_port == 0) {
        MSG_ERROR("Incorrect SMD port from modem for IPR %d", ipr.source);
        return kError;
    }
    switch (ipr.operation) {
        case kAtfwdRead:
            return read_rate(find_uart(smd_port));
        case kAtfwdSet:
            return set_rate(find_uart(smd_port));
        case kAtfwdTest:
            return list_rates();
        default:
            return kError;
    }
}

// ---- In the daemon's task

void post_or_drop(CommandId id, std::uint32_t parameter) {
    if (!try_post({.id = id, .index = parameter}))
        MSG_ERROR("Cannot obtain command buffer. Assert");
}

void hbx_bridge_at_cmd_handler_cb(std::uint32_t, const char* name, const char* parameters,
                                  std::uint32_t operation, std::uint32_t source) {
    if (parameters == nullptr) return MSG_TEXT(kMsgMedium, "Last registered AT Command %s ", name);
    const Which which = std::string_view(name).starts_with("+CMUX") ? kCmux : kIpr;
    Forwarded& command = forwarded[which];
    command.operation = operation;
    command.source = source;
    std::copy_n(parameters, command.parameters.size() - 1, command.parameters.begin());
    if (!try_post({.id = kAtCommand, .index = which})) MSG_ERROR("Cannot obtain command buffer");
}

void hbx_bridge_at_cmd_post_process_cb(std::uint32_t step) { post_or_drop(kAtAnswered, step); }

}  // namespace

void await_at_service() {
    atfwd_reg_service_ready_cb([] { post_or_drop(kAtServiceUp, 0); });
}

void register_at_commands() {
    atfwd_reg_cmd("+CMUX;+IPR", hbx_bridge_at_cmd_handler_cb);
    atfwd_reg_baud_rate_cb(hbx_bridge_at_cmd_post_process_cb, kAnswerSent);
}

void hbx_bridge_process_at_cmds(std::uint32_t which) {
    const bool is_cmux = which == kCmux;
    const Answer answer =
        is_cmux ? hbx_bridge_validate_atfwd_cmux_params() : hbx_bridge_process_ipr();
    const int result = atfwd_send_resp(is_cmux ? "+CMUX" : "+IPR", answer,
                                       answer != kError ? kAtfwdSuccess : kAtfwdError);
    if (result == kAtfwdOk || answer == kError || forwarded[which].operation != kAtfwdSet) return;

    // The host gets no OK, so nothing may change.
    if (is_cmux) return stop_multiplexer();
    for (hbx_bridge_port& bridge : bridges) bridge.pending_rate = 0;
}

// The answer leaves at the old rate.
void hbx_bridge_post_process_at_cmd(std::uint32_t step) {
    if (find_uart({}) == nullptr) return MSG_ERROR("Unable to fetch UART stream ID");
    for (hbx_bridge_port& bridge : bridges) {
        if (bridge.pending_rate == 0) continue;
        if (step == kAnswerSent) {
            sio_flush_tx(bridge.saved_stream, [] { post_or_drop(kAtAnswered, kAnswerHasLeft); });
        } else {
            std::uint16_t code = std::exchange(bridge.pending_rate, 0);
            sio_ioctl(bridge.saved_stream, kSioBitRateSet, &code);
        }
    }
}

}  // namespace hbx
