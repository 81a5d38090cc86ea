// An application that uses the network.
//
//     AT#NETPING="127.0.0.1"[,SIZE]       pings an IPv4 or IPv6 address
//     #NETPING: 0,"Ping Reply",64         result, text and TTL
//     OK
#include <cstring>

#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("online", TC_M2M_USER);

namespace {

// ---- Parameters

struct Address {
    int family;
    ip_addr ipv4;
    ip6_addr ipv6;
};

bool read_address(const char* parameter, Address& address) {
    char text[64] = "";
    const std::size_t length = std::strlen(parameter);
    if (length < 2 || length > sizeof text) return false;
    if (parameter[0] != '"' || parameter[length - 1] != '"') return false;
    std::memcpy(text, parameter + 1, length - 2);
    address.family = net::inet_pton(net::kIpv4, text, &address.ipv4) == 0 ? net::kIpv4 : net::kIpv6;
    return address.family == net::kIpv4 || net::inet_pton(net::kIpv6, text, &address.ipv6) == 0;
}

bool read_number(const char* parameter, std::uint32_t& number) {
    if (*parameter == '\0' || std::strlen(parameter) > 9) return false;
    for (number = 0; *parameter >= '0' && *parameter <= '9'; ++parameter) {
        number = number * 10 + (*parameter - '0');
    }
    return *parameter == '\0';
}

// ---- Commands. Each writes the line of its answer, or is false for wrong parameters.

using Answer = char[200];

bool ping(const M2MB_ATP_PARAM_T& input, Answer& answer) {
    Address to{};
    std::uint32_t size = 0;
    if (input.count < 1 || input.count > 2 || !read_address(input.parameters[0], to)) return false;
    if (input.count == 2 && !read_number(input.parameters[1], size)) return false;

    const std::uint32_t flags = kPingHasDestination | kPingHasSource | kPingHasSize;
    const dxi_ping4_options request4{flags, {to.ipv4, 0, size, 0}, 0};
    const dxi_ping6_options request6{flags, {to.ipv6, {}, size, 0, nullptr}, 0};
    dxi_ping_long_result outcome{};
    const int result = to.family == net::kIpv4 ? dxi_Net_Ping_Options(&request4, &outcome)
                                               : dxi_Net_Ping6_Options(&request6, &outcome);
    module::print(answer, sizeof answer, "#NETPING: %d,\"%s\",%u", result, outcome.text,
                  outcome.ttl);
    return true;
}

struct Command {
    const char* name;
    bool (*run)(const M2MB_ATP_PARAM_T& input, Answer& answer);
};
constexpr Command kCommands[] = {
    {"#NETPING", ping},
};

void on_command(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data,
                void* row) {
    if (event != M2MB_ATP_COMMAND) return;
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    M2MB_ATP_PARAM_T* input = nullptr;
    Answer answer;
    const bool is_done = m2mb_atp_get_input_data(parser, instance, &input) == 1 &&
                         input->type == M2MB_ATP_SET &&
                         static_cast<const Command*>(row)->run(*input, answer);
    if (is_done) m2mb_atp_msgout(parser, instance, answer);
    m2mb_atp_release(parser, instance, is_done ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    M2MB_ATP_T* parser = nullptr;
    const bool has_parser = m2mb_atp_init(&parser, nullptr, nullptr) == 1;
    for (const Command& command : kCommands) {
        void* row = const_cast<Command*>(&command);
        if (!has_parser || m2mb_atp_register(parser, command.name, kAlways, on_command, row) != 1) {
            TRACE(ERROR, "no command %s", command.name);
        }
    }
}
