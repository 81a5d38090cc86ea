#include <algorithm>
#include <utility>

#include "core/kernel/time_counts.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/ping/ping.h"
#include "dataservices/netservice/port/hooks.h"

using net::IcmpHeader;

namespace {

constexpr std::uint32_t kDefaultTimeoutMs = 19200;
constexpr std::uint32_t kDefaultCount = 5;
constexpr std::uint32_t kDefaultSize = 64;
constexpr std::uint32_t kLargestSize = 0xFFFF - net::Ip4Header::kSize - IcmpHeader::kSize;
constexpr std::uint32_t kLastScopeIndex = 5;
constexpr std::uint32_t kLockRetryMs = 10;
constexpr std::uint32_t kReplyBit = 2;
constexpr std::uint64_t kShortestWait = net::ticks_of_ms(10);
constexpr std::uint64_t kLongestWait = 100 * net::kTicksPerSecond;

struct ping_rec {
    ping_rec* next;
    std::uint32_t timeout_ms;
    std::uint32_t size;
    std::uint64_t deadline;
    std::uint32_t count, sent, received;
    std::uint16_t id;
    bool is_ipv6;
    bool is_answered;  // its reply is in the queue, or was
    net_if* iface;
    ip_addr destination, source;
    ip6_addr destination6, source6;
    ip_socopts options;   // the TTL or hop limit, and the scope
    ping_caller* caller;  // null once it has been told
};

// Under the stack lock.
ping_rec* pending;
net_q replies;
std::uint32_t lost;

std::uint16_t last_id;  // under the ping lock

ping_rec* ping_alloc(std::uint32_t count, std::uint32_t timeout_ms, std::uint32_t size,
                     std::uint32_t ttl) {
    auto* ping = static_cast<ping_rec*>(net_calloc(sizeof(ping_rec)));
    if (ping == nullptr) {
        MSG(kMsgError, "No memory for new ping.\n");
        return nullptr;
    }
    ping->timeout_ms = timeout_ms != 0 ? timeout_ms : kDefaultTimeoutMs;
    ping->count = count != 0 ? count : kDefaultCount;
    ping->size = size != 0 ? size : kDefaultSize;
    ping->options.ttl = static_cast<std::uint8_t>(std::min(ttl, 255u));
    ping->options.hop_limit = ping->options.ttl;
    return ping;
}

void ping_free(ping_rec* ping) {
    ping_rec** link = &pending;
    while (*link != ping) link = &(*link)->next;
    *link = ping->next;
    if (ping->sent != ping->received) ++lost;
    net_free(ping);
}

// None that a tethered host uses, as that would get the reply. Should all be in use, any.
std::uint16_t next_id() {
    const net::Locked lock(net::kPingLock);
    const auto is_nats = net::hooks.nat_holds_port;
    int left = UINT16_MAX;
    do {
        ++last_id;
    } while (is_nats != nullptr && is_nats(last_id) && --left != 0);
    return last_id;
}

int ping_enqueue(ping_rec* ping, ping_caller* caller) {
    ping->id = next_id();
    ping->caller = caller;
    ping_rec** link = &pending;
    while (*link != nullptr) link = &(*link)->next;
    *link = ping;
    net_sig_set(net::signal_of(net::Signal::kPingReply), kReplyBit);
    return ping->id;
}

ping_rec* ping_find(std::uint16_t id) {
    ping_rec* ping = pending;
    while (ping != nullptr && ping->id != id) ping = ping->next;
    return ping;
}

void tell(ping_rec& ping, std::uint32_t outcome) {
    if (ping_caller* caller = std::exchange(ping.caller, nullptr))
        net_sig_set(&caller->signal, outcome);
}

void fill_with_count(net_pkt* packet) {
    auto value = static_cast<std::uint8_t>(-IcmpHeader::kSize);
    for (; packet != nullptr; packet = packet->next_segment) {
        for (std::uint8_t& byte : packet->bytes()) byte = value++;
    }
}

// Without a buffer nothing is sent, and the ping times out.
void send_echo(ping_rec& ping) {
    const std::uint32_t length = IcmpHeader::kSize + ping.size;
    net_pkt* packet = ping.is_ipv6 ? ip6_pkt_alloc(length, false) : ip_pkt_alloc(length, false);
    if (packet == nullptr) return;
    fill_with_count(packet);
    packet->iface = ping.iface;
    packet->ip_options = &ping.options;
    IcmpHeader header{net::kIcmpEcho, 0, 0, std::uint32_t{ping.id} << 16 | (ping.sent++ & 0xFFFF)};

    if (ping.is_ipv6) {
        header.type = net::kIcmp6Echo;
        net::write_first(packet, header);
        const ip_moptions to_group{ping.iface, ping.options.ttl, 1};
        packet->multicast_options = &to_group;
        packet->flags = kPacketIp6Options;
        const bool is_to_self = ping.destination6 == net::kLoopback6;
        ip6_build_header(packet, is_to_self ? net::kLoopback6 : ping.source6, ping.destination6,
                         net::kIp6All);
        return;
    }
    packet->foreign_host = ping.destination;
    packet->local_host =
        ping.source != 0 || ping.iface == nullptr ? ping.source : ping.iface->address;
    if (icmp_send(packet, header) < 0) return;
    ++icmp_mib.icmpOutMsgs;
    ++icmp_mib.icmpOutEchos;
}

// Each reply keeps the offset of its message in its tag.
void ping_check() {
    while (replies.length != 0) {
        const net::Packet reply(net_q_get(&replies));
        if (reply == nullptr) kron_abort_entry("ping_check: no pkt");
        IcmpHeader icmp;
        net::read_at(reply.get(), reply->tag, icmp);
        ping_rec* ping = ping_find(icmp.echo_id());
        if (ping == nullptr) continue;
        const int ttl = ping->is_ipv6 ? net::Ip6Header::of(reply.get()).hop_limit
                                      : net::Ip4Header::of(reply.get()).ttl;
        ping->is_ipv6 ? MSG(kMsgLow, "Received ipv6 TTL value %d\n", ttl)
                      : MSG(kMsgLow, "Received TTL value %d\n", ttl);
        ++ping->received;
        if (ping->caller == nullptr) continue;
        ping->caller->result = {{icmp.type, icmp.code, ""}, static_cast<std::uint32_t>(ttl)};
    }
}

bool is_over(const ping_rec& ping, std::uint64_t now) {
    return ping.caller == nullptr || ping.received != 0 || now >= ping.deadline;
}

// Sends what is new and ends what is over. The result is how long the others may wait, in stack
// ticks.
std::uint64_t serve() {
    ping_check();
    std::uint64_t wait = kLongestWait;
    for (ping_rec* ping = pending; ping != nullptr;) {
        ping_rec* next = ping->next;
        if (ping->deadline == 0) {
            ping->deadline = net::long_ticks() + net::ticks_of_ms(ping->timeout_ms);
            if (ping->caller != nullptr) send_echo(*ping);
        }
        const std::uint64_t now = net::long_ticks();
        if (is_over(*ping, now)) {
            tell(*ping, ping->received != 0 ? ping_caller::kReply : ping_caller::kNoReply);
            ping_free(ping);
        } else {
            wait = std::min(wait, ping->deadline - now);
        }
        ping = next;
    }
    return std::max(wait, kShortestWait);
}

}  // namespace

int ping_start(bool reserved, ip_addr destination, ip_addr source, std::uint32_t count,
               std::uint32_t size, std::uint32_t timeout_ms, std::uint32_t ttl,
               ping_caller* caller) {
    if (reserved || size > kLargestSize) return net::kFailed;
    const net::Locked lock;
    if (source != 0 && net_if_find_by_address(source) == nullptr) return kPingBadSource;
    ping_rec* ping = ping_alloc(count, timeout_ms, size, ttl);
    if (ping == nullptr) return net::kFailed;
    ip_addr next_hop;
    ping->iface = ip_route_get_if(destination, &next_hop);
    ping->destination = destination;
    ping->source = source;
    return ping_enqueue(ping, caller);
}

int ping6_start(bool reserved, const ip6_addr& destination, const ip6_addr* source,
                std::uint32_t scope_index, std::uint32_t count, std::uint32_t size,
                std::uint32_t timeout_ms, std::uint32_t hop_limit, ping_caller* caller) {
    if (reserved || size > kLargestSize) return net::kFailed;
    if (scope_index > kLastScopeIndex) {
        MSG(kMsgError, "ping6 bad scope id.\n");
        return net::kFailed;
    }
    const net::Locked lock;
    net_if* iface = destination.is_link_local() ? net::interface_of_scope(scope_index)
                                                : net::interface_for(destination);
    if (const ip6_route* route = ip6_find_if_by_prefix(destination)) iface = route->iface;
    const bool is_bound = source != nullptr && !source->is_unspecified();
    const ip6_inaddr* own =
        is_bound ? net_if_find_ip6(*source) : ip6_find_route_if(destination, iface);
    if (own == nullptr) return is_bound ? kPingBadSource : net::kFailed;

    ping_rec* ping = ping_alloc(count, timeout_ms, size, hop_limit);
    if (ping == nullptr) return net::kFailed;
    ping->is_ipv6 = true;
    ping->iface = iface;
    ping->destination6 = destination;
    ping->source6 = own->address;
    ping->options.scope_index = scope_index;
    return ping_enqueue(ping, caller);
}

void ping_leave(const ping_caller* caller) {
    const net::Locked lock;
    for (ping_rec* ping = pending; ping != nullptr; ping = ping->next) {
        if (ping->caller != caller) continue;
        ping->caller = nullptr;
        net_sig_set(net::signal_of(net::Signal::kPingReply), kReplyBit);
    }
}

void ping_serve() {
    for (;;) {
        while (net_resource_lock(net::kStackLock, net::kNoWait) != 0) net_sleep_ms(kLockRetryMs);
        const std::uint64_t wait = serve();
        const bool is_idle = pending == nullptr;
        net_resource_unlock(net::kStackLock);
        kron_signal_wait_timed(net::signal_of(net::Signal::kPingReply), kReplyBit, kSignalClear,
                               nullptr, is_idle ? kKronForever : wait * net::kCountsPerStackTick);
    }
}

int ping_echo_reply_input(net_pkt* packet, std::uint32_t offset) {
    IcmpHeader icmp;
    net::read_at(packet, offset, icmp);
    const bool is_ipv6 = icmp.type == net::kIcmp6EchoReply;
    ping_rec* ping = ping_find(icmp.echo_id());
    if (ping == nullptr || ping->sent == 0 || ping->is_ipv6 != is_ipv6) {
        MSG(kMsgHigh, "Ping response from unknown host=%lx\n",
            static_cast<unsigned long>(packet->foreign_host));
        return net::drop(packet, net::kFailed);
    }
    if (net::long_ticks() > ping->deadline || ping->is_answered)
        return net::drop(packet, net::kFailed);
    ping->is_answered = true;
    packet->tag = offset;
    net_q_put(&replies, packet);
    net_sig_set(net::signal_of(net::Signal::kPingReply), kReplyBit);
    return net::kOk;
}

bool ping_holds_id(std::uint16_t id) { return ping_find(id) != nullptr; }

std::uint32_t ping_lost_count() { return lost; }
