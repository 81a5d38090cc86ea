// The calls that wait for a ping, and the texts of their results.
#include <cstdio>

#include "core/kernel/dxi/waits.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/ping/ping.h"

namespace {

constexpr std::uint32_t kSize = 64;
constexpr std::uint32_t kTimeoutMs = 1000;
constexpr std::uint32_t kTtl = 64;
constexpr std::uint32_t kHopLimit = 255;

constexpr struct {
    std::int32_t type, code;
    const char* text;
} kErrorTexts[] = {
    {3, 0, "Destination network unreachable"},
    {3, 1, "Destination host unreachable"},
    {3, 2, "Destination protocol unreachable"},
    {3, 3, "Destination port unreachable"},
    {3, 4, "Fragmentation required, and DF flag set"},
    {3, 5, "Source route failed"},
    {3, 6, "Destination network unknown"},
    {3, 7, "Destination host unknown"},
    {3, 8, "Source host isolated"},
    {3, 9, "Network administratively prohibited"},
    {3, 10, "Host administratively prohibited"},
    {3, 11, "Network unreachable for ToS"},
    {3, 12, "Host unreachable for ToS"},
    {3, 13, "Communication administratively prohibited"},
    {3, 14, "Host Precedence Violation"},
    {3, 15, "Precedence cutoff in effect"},
    {5, 0, "Redirect Datagram for the Network"},
    {5, 1, "Redirect Datagram for the Host"},
    {5, 2, "Redirect Datagram for the ToS & network"},
    {5, 3, "Redirect Datagram for the ToS & host"},
    {11, 0, "TTL expired in transit"},
    {11, 1, "Fragment reassembly time exceeded"},
    {12, 0, "Pointer indicates the error"},
    {12, 1, "Missing a required option"},
    {12, 2, "Bad length"},
};

void set_text(dxi_ping_result& result, const char* text) {
    std::snprintf(result.text, sizeof result.text, "%s", text);
}

int describe(dxi_ping_result& result, std::int32_t echo_reply) {
    if (result.type == echo_reply && result.code == 0) {
        set_text(result, "Ping Reply");
        return net::kOk;
    }
    for (const auto& error : kErrorTexts) {
        if (error.type == result.type && error.code == result.code) set_text(result, error.text);
    }
    return net::kFailed;
}

struct Outcome {
    int status = net::kFailed;
    bool timed_out = false;
    dxi_ping_long_result result{};

    int simple() const { return timed_out ? 1 : status; }
    template <typename Result>
    int into(Result* out) const {
        *out = result;
        return status;
    }
};

Outcome failure(std::int32_t number, const char* text) {
    Outcome outcome;
    outcome.result.type = outcome.result.code = number;
    set_text(outcome.result, text);
    return outcome;
}

template <typename Start>
Outcome run(Start start, int (*give_text)(dxi_ping_result& result)) {
    ping_caller caller{};
    if (net_sig_create(&caller.signal, nullptr) != 0) return {};
    const int id = start(&caller);
    const std::uint32_t bits =
        id < 0 ? 0 : dxi::wait(&caller.signal, ping_caller::kNoReply | ping_caller::kReply);
    ping_leave(&caller);
    net_sig_delete(&caller.signal);

    if (id < 0) return id == kPingBadSource ? failure(kPingBadSource, "Bind Failure") : Outcome{};
    if (!(bits & ping_caller::kReply)) {
        Outcome outcome = failure(net::kFailed, "Request timeout");
        outcome.timed_out = true;
        return outcome;
    }
    const int status = give_text(caller.result);
    return {status, false, caller.result};
}

Outcome ping4(const dxi_ping4& ping, std::uint32_t ttl) {
    if (!net_ipaddr_is_valid(net::kIpv4, &ping.destination) ||
        (ping.source != 0 && !net_ipaddr_is_valid(net::kIpv4, &ping.source))) {
        return {net::kBadAddress};
    }
    const auto start = [&](ping_caller* caller) {
        return ping_start(false, ping.destination, ping.source, 1, ping.size, ping.timeout_ms, ttl,
                          caller);
    };
    return run(start, ping_reply_text);
}

Outcome ping6(const dxi_ping6& ping, std::uint32_t hop_limit) {
    const net_if* iface = net_if_find_by_name(ping.interface_name);
    if (ping.interface_name != nullptr && iface == nullptr) {
        return failure(net::kNoInterface, "Interface not found");
    }
    const auto start = [&](ping_caller* caller) {
        return ping6_start(false, ping.destination, &ping.source, iface ? iface->mib.ifIndex : 0, 1,
                           ping.size, ping.timeout_ms, hop_limit, caller);
    };
    return run(start, ping6_reply_text);
}

template <typename Ping>
Ping with_defaults(Ping ping, std::uint32_t flags) {
    if (!(flags & kPingHasSize)) ping.size = kSize;
    if (!(flags & kPingHasTimeout)) ping.timeout_ms = kTimeoutMs;
    return ping;
}

}  // namespace

int ping_reply_text(dxi_ping_result& result) { return describe(result, net::kIcmpEchoReply); }
int ping6_reply_text(dxi_ping_result& result) { return describe(result, net::kIcmp6EchoReply); }

int dxi_Net_Ping(ip_addr destination, std::uint32_t size) {
    return ping4({destination, 0, size, kTimeoutMs}, kTtl).simple();
}

int dxi_Net_Ping6(const char* interface_name, const ip6_addr* destination, std::uint32_t size) {
    if (destination == nullptr) return net::kFailed;
    return ping6({*destination, {}, size, kTimeoutMs, interface_name}, kHopLimit).simple();
}

int dxi_Net_Ping_Result(const dxi_ping4* request, dxi_ping_result* result) {
    if (request == nullptr || result == nullptr) return net::kFailed;
    return ping4(*request, kTtl).into(result);
}

int dxi_Net_Ping6_Result(const dxi_ping6* request, dxi_ping_result* result) {
    if (request == nullptr || result == nullptr) return net::kFailed;
    return ping6(*request, kHopLimit).into(result);
}

int dxi_Net_Ping_Options(const dxi_ping4_options* request, dxi_ping_long_result* result) {
    if (request == nullptr || result == nullptr) return net::kFailed;
    const std::uint32_t flags = request->flags;
    if (!(flags & kPingHasDestination)) return net::kFailed;
    if (request->ping.source != 0 && !(flags & kPingHasSource)) return net::kFailed;
    return ping4(with_defaults(request->ping, flags), flags & kPingHasTtl ? request->ttl : kTtl)
        .into(result);
}

int dxi_Net_Ping6_Options(const dxi_ping6_options* request, dxi_ping_long_result* result) {
    if (request == nullptr || result == nullptr) return net::kFailed;
    const std::uint32_t flags = request->flags;
    if (!(flags & kPingHasDestination) || !(flags & kPingHasSource)) return net::kFailed;
    const std::uint32_t hop_limit = flags & kPingHasHopLimit ? request->hop_limit : kHopLimit;
    return ping6(with_defaults(request->ping, flags), hop_limit).into(result);
}
