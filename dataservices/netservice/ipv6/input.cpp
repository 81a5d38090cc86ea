#include <algorithm>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/inner.h"
#include "dataservices/netservice/port/hooks.h"

using ip6::Position;
using ip6::refuse;
using net::Ip6Header;
using Stats = ip6_if_stats;

namespace {

constexpr std::uint8_t kPad1 = 0;
// What the two high bits of an option ask of a node that does not know it. Those that we know,
// padding and the router alert, ask to be skipped.
enum : unsigned { kSkip, kDiscard, kReport, kReportUnlessMulticast };

// What one pass over a packet leaves: a result, or a packet that comes in again because it was
// reassembled or lay inside another.
struct Outcome {
    Outcome(int value) : result(value) {}
    Outcome(net_pkt* packet, bool tunnelled) : again(packet), is_tunnelled(tunnelled) {}

    int result = net::kOk;
    net_pkt* again = nullptr;
    bool is_tunnelled = false;
};

int problem(net_pkt* packet, std::uint8_t code, std::uint32_t pointer) {
    icmp6_error(packet, net::kIcmp6ParameterProblem, code, pointer);
    return refuse(packet, &Stats::header_errors, net::kBadArgument);
}

void log_arrival(const Ip6Header& header) {
    if (msg::is_wanted(kMsgSubsystem, kMsgLow)) {
        MSG_TEXT(kMsgLow, "In ip6_rcv SRCIP : %s DSTIP : %s \n", net::Ip6Text(header.source).text,
                 net::Ip6Text(header.destination).text);
    }
    if (net::received_log == nullptr) return;
    // That log keeps words, not texts: it gets the end of each address.
    const auto end = [](const ip6_addr& a) {
        return ByteReader(std::span(a.bytes).last(4)).be32();
    };
    ulog_print(net::received_log, "INFO::%d:0x%X: In ip6_rcv SRCIP : ..%X DSTIP : ..%X \n",
               __LINE__, kron_thread_get_id(), end(header.source), end(header.destination));
}

bool is_for_us(const ip6_addr& destination, const net_if* iface) {
    if (!destination.is_multicast()) return ip6::own_address(destination, iface) != nullptr;
    return iface->mib.ifType == net::kSoftwareLoopback || ip6_mcast_find(destination, iface);
}

int forward(net_pkt* packet, Ip6Header header) {
    const ip6_addr& destination = header.destination;
    const bool stays_on_link = destination.is_multicast() ? (destination.bytes[1] & 0x0F) <= 2
                                                          : destination.is_link_local();
    if (stays_on_link || destination == net::kLoopback6) {
        MSG(kMsgLow, "ip6_rcv: in_ifp is NULL\n");
        return refuse(packet, &Stats::address_errors, net::kNotTaken);
    }
    if (header.hop_limit <= 1) {
        if (!destination.is_multicast()) icmp6_error(packet, net::kIcmp6TimeExceeded, 0, 0);
        return refuse(packet, &Stats::header_errors, net::kNotTaken);
    }
    --header.hop_limit;
    net::write_first(packet, header);
    Stats& stats = ip6::stats_of(packet);
    if (ip6_route_next_hop(packet, false) != 0)
        return refuse(packet, &Stats::no_routes, net::kNoRoute);
    ++stats.forwarded;
    packet->flags = kPacketForwarded;
    return ip6_send(packet, 0);
}

// Each of the next three gives nothing when the walk goes on; else the packet is gone.

std::optional<Outcome> check_options(net_pkt* packet, const Ip6Header& header, std::uint32_t offset,
                                     std::uint32_t end) {
    while (offset < end) {
        net::Peek<2> option(packet, offset);
        const std::uint8_t type = option.reader().u8();
        const std::uint32_t size = type == kPad1 ? 1 : 2 + option.reader().u8();
        if (offset + size > end) return problem(packet, ip6::kBadField, offset + 1);

        const unsigned action = type >> 6;
        if (action == kReport ||
            (action == kReportUnlessMulticast && !header.destination.is_multicast())) {
            return problem(packet, ip6::kUnknownOption, offset);
        }
        if (action != kSkip) return refuse(packet, &Stats::header_errors, net::kBadArgument);
        offset += size;
    }
    return {};
}

std::optional<Outcome> check_routing(net_pkt* packet, std::uint32_t offset) {
    const std::uint32_t type_offset = offset + 2;
    net::Peek<2> fields(packet, type_offset);
    const std::uint8_t type = fields.reader().u8();
    const std::uint8_t segments_left = fields.reader().u8();
    if ((type != 0 && type != 33) || segments_left == 0) return {};
    return problem(packet, ip6::kBadField, type_offset);
}

std::optional<Outcome> take_fragment(net_pkt* packet, const Ip6Header& header,
                                     std::uint32_t offset) {
    ip6::FragmentHeader fragment;
    net::read_at(packet, offset, fragment);
    const std::uint32_t length = packet->total_length - offset - fragment.kSize;
    if (fragment.offset + length > ip6::kLongestPayload) {
        ip6::drop_reassembly(header, fragment.id);
        return problem(packet, ip6::kBadField, offset + 2);
    }
    if (fragment.more && length % 8 != 0) {
        return problem(packet, ip6::kBadField, ip6::kPayloadLengthOffset);
    }
    if (fragment.offset == 0 && !fragment.more) return {};

    int result = net::kOk;
    net_pkt* whole = ip6::reassemble(packet, header, fragment, offset, &result);
    return whole != nullptr ? Outcome(whole, false) : Outcome(result);
}

// A link-local address that was formed from a hardware address tells that address.
void learn_from_identifier(net_if* iface, const ip6_addr& source) {
    const auto& b = source.bytes;
    if (!source.is_link_local() || b[11] != 0xFF || b[12] != 0xFE) return;
    const ip6::nd_entry* known = nd_find(source, iface);
    if (iface->mib.ifType != net::kEthernet || (known != nullptr && known->has_mac())) return;
    ip6::hear_of(iface, source,
                 {static_cast<std::uint8_t>(b[8] ^ 0x02), b[9], b[10], b[13], b[14], b[15]});
}

int hand_to(net::Ip6Input input, net_pkt* packet, const Ip6Header& header, std::uint32_t offset) {
    const int result = input != nullptr ? input(packet, header, offset) : net::kNotTaken;
    return result == net::kNotTaken ? net::drop(packet, net::kDropped) : result;
}

Outcome deliver(net_pkt* packet, const Ip6Header& header, const Position& at, bool is_tunnelled) {
    ++ip6::stats_of(packet).delivered;
    switch (at.type) {
        case net::kIcmp6:
            return icmp6_input(packet, header, at.offset, is_tunnelled);
        case net::kTcp:
            if (ip6_cksum(header.source, header.destination, net::kTcp, packet, at.offset) != 0) {
                return refuse(packet, &Stats::discarded, net::kBadChecksum);
            }
            learn_from_identifier(packet->iface, header.source);
            return hand_to(net::hooks.tcp6_input, packet, header, at.offset);
        case net::kUdp:
            return hand_to(net::hooks.udp6_input, packet, header, at.offset);
        case ip6::kIpv6InIpv6:
            return {net_pkt_trim_head(packet, at.offset), true};
        case ip6::kNoNextHeader:
            return net::drop(packet, net::kOk);
        default:
            if (net::hooks.raw6_input == nullptr) return net::drop(packet, net::kDropped);
            const int result = net::hooks.raw6_input(packet, at.type);
            return result == net::kNotTaken ? problem(packet, ip6::kUnknownHeader, at.named_at)
                                            : result;
    }
}

Outcome walk(net_pkt* packet, const Ip6Header& header, bool is_tunnelled) {
    auto at = Position::first(header);
    while (at.is_extension()) {
        const auto next = ip6::step_over(packet, at);
        if (!next) return problem(packet, ip6::kBadField, at.offset);
        const auto end = at.type == ip6::kRouting ? check_routing(packet, at.offset)
                         : at.type == ip6::kFragment
                             ? take_fragment(packet, header, at.offset)
                             : check_options(packet, header, at.offset + 2, next->offset);
        if (end) return *end;
        at = *next;
    }
    return deliver(packet, header, at, is_tunnelled);
}

Outcome pass(net_pkt* packet, bool is_tunnelled) {
    ++ip6::stats_of(packet).received;
    if (net_pkt_pullup(&packet, Ip6Header::kSize) != 0) {
        return refuse(packet, &Stats::header_errors, net::kBadChecksum);
    }
    const auto header = Ip6Header::of(packet);
    log_arrival(header);
    if (header.version() != 6) return refuse(packet, &Stats::header_errors, net::kBadArgument);
    const std::uint32_t length = Ip6Header::kSize + header.payload_length;
    if (packet->total_length < length)
        return problem(packet, ip6::kBadField, ip6::kPayloadLengthOffset);
    net_pkt_trim_tail(packet, packet->total_length - length);

    if (const auto bridged = ip6_ecm_bridge(packet, header)) return *bridged;
    if (!is_for_us(header.destination, packet->iface)) return forward(packet, header);

    ip6::nd_entry* sender = nd_find(header.source, packet->iface);
    if (sender != nullptr && sender->has_mac()) {
        ip6::set_state(*sender, ip6::nd_entry::State::kReachable);
    }
    const Outcome outcome = walk(packet, header, is_tunnelled);
    ip6::run_timer_if_due();
    return outcome;
}

}  // namespace

int ip6_rcv(net_pkt* packet) {
    if (!packet->iface->ipv6.configured) return refuse(packet, &Stats::discarded, net::kNoRoute);
    for (bool is_tunnelled = false;;) {
        const Outcome outcome = pass(packet, is_tunnelled);
        if (outcome.again == nullptr) return outcome.result;
        packet = outcome.again;
        is_tunnelled |= outcome.is_tunnelled;
    }
}

namespace ip6 {

std::optional<Position> step_over(const net_pkt* packet, const Position& extension) {
    net::Peek<2> fields(packet, extension.offset);
    const std::uint8_t next = fields.reader().u8();
    const std::uint32_t units = fields.reader().u8();
    const std::uint32_t end = extension.offset + (extension.type == kFragment ? 1 : units + 1) * 8;
    if (end > packet->total_length) return {};
    return Position{next, end, extension.offset};
}

std::optional<Position> upper_layer(const net_pkt* packet, Position from) {
    while (from.is_extension()) {
        FragmentHeader fragment;
        if (from.type == kFragment && net::read_at(packet, from.offset, fragment) &&
            fragment.offset != 0) {
            return {};
        }
        const auto next = step_over(packet, from);
        if (!next) return {};
        from = *next;
    }
    return from;
}

const ip6_inaddr* own_address(const ip6_addr& destination, const net_if* iface) {
    if (destination.is_link_local()) {
        const ip6_inaddr* record = iface->ipv6.addresses[net::kLinkLocalSlot];
        return record != nullptr && record->address == destination ? record : nullptr;
    }
    if (destination == net::kLoopback6 && iface->mib.ifType != net::kSoftwareLoopback)
        return nullptr;
    return net_if_find_ip6(destination);
}

}  // namespace ip6
