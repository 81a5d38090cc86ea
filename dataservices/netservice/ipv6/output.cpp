#include <algorithm>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/inner.h"
#include "dataservices/netservice/port/hooks.h"

using ip6::FragmentHeader;
using net::Ip6Header;

namespace {

constexpr int kIcmpChecksumOffset = 2;
constexpr std::uint8_t kHopLimitOfTcp = 64;

bool stays_on_link(const ip6_addr& destination) {
    return destination.is_link_local() ||
           (destination.is_multicast() && (destination.bytes[1] & 0x0F) <= 2);
}

std::uint8_t hop_limit_for(const net_pkt* packet, const Ip6Header& header) {
    if (header.destination.is_multicast()) {
        return packet->multicast_options != nullptr ? packet->multicast_options->ttl : 1;
    }
    const ip_socopts* options = packet->ip_options;
    if (options == nullptr || options->hop_limit < 1) {
        return header.next_header == net::kTcp ? kHopLimitOfTcp : ip6::parameters.hop_limit;
    }
    return static_cast<std::uint8_t>(std::min(options->hop_limit, 255));
}

void fill(net_pkt* packet, Ip6Header& header, unsigned flags) {
    if (flags & net::kIp6FillVersion) header.version_and_flow = Ip6Header{}.version_and_flow;
    if (flags & net::kIp6FillLength) {
        header.payload_length = static_cast<std::uint16_t>(packet->total_length - Ip6Header::kSize);
    }
    if (flags & net::kIp6FillHopLimit) header.hop_limit = hop_limit_for(packet, header);
    net::write_first(packet, header);
}

int choose_interface(net_pkt* packet, const ip6_addr& destination, unsigned flags) {
    if ((flags & net::kIp6Route) && !stays_on_link(destination)) {
        const int result = ip6_route_next_hop(packet, true);
        if (result == net::kOk) return result;
        MSG_TEXT(kMsgHigh, "IPV6: No Route Found Dropping the Packet PKTID and destination %s \n",
                 net::Ip6Text(destination).text);
        return result;
    }
    if (packet->iface == nullptr && destination.is_multicast() && packet->multicast_options) {
        packet->iface = packet->multicast_options->iface;
    }
    if (packet->iface == nullptr && stays_on_link(destination)) {
        const std::uint32_t scope =
            packet->ip_options != nullptr ? packet->ip_options->scope_index : 0;
        packet->iface = net::interface_of_scope(scope);
        if (packet->iface == nullptr) MSG(kMsgError, "ip6_send: bad scope index %u\n", scope);
    } else if (packet->iface == nullptr) {
        packet->iface = net::interface_for(destination);
        if (packet->iface == nullptr) MSG(kMsgError, "*** ip6_send, no IPv6 IF.\n");
    }
    return packet->iface != nullptr ? net::kOk : net::kBadArgument;
}

// For the module's own members of the group. The loopback brings the packet back by itself.
void loop_to_members(const net_pkt* packet, const ip6_addr& group) {
    if (packet->iface->mib.ifType == net::kSoftwareLoopback) return;
    if (packet->multicast_options != nullptr && !packet->multicast_options->loop) return;
    if (ip6_mcast_find(group, packet->iface) == nullptr) return;
    if (net_pkt* copy = net::copy_packet(packet)) net::loop_back(copy, net::kTypeIpv6);
}

// Behind the headers that every fragment repeats.
ip6::Position fragmentable_part(const net_pkt* packet, const Ip6Header& header) {
    auto position = ip6::Position::first(header);
    while (position.type == ip6::kHopByHop || position.type == ip6::kRouting) {
        const auto next = ip6::step_over(packet, position);
        if (!next) break;
        position = *next;
    }
    return position;
}

int send_fragments(net_pkt* packet, Ip6Header header, const ip6::Position& part,
                   const ip6_addr& next_hop) {
    const net::Packet whole(packet);
    ip6_if_stats& stats = ip6::stats_of(packet);
    const std::uint32_t in_front = part.offset + FragmentHeader::kSize;
    if (in_front + 8 > packet->iface->ipv6.mtu) return net::kBadArgument;
    const std::uint32_t room = (packet->iface->ipv6.mtu - in_front) / 8 * 8;
    const std::uint32_t length = packet->total_length - part.offset;

    FragmentHeader fragment{part.type, 0, true, net::random_word()};
    int result = net::kOk;
    for (; fragment.more && result >= 0; fragment.offset += room) {
        const std::uint32_t count = std::min(room, length - fragment.offset);
        fragment.more = fragment.offset + count < length;
        net_pkt* piece = net::alloc_packet(0, in_front + count);
        if (piece == nullptr) {
            ++stats.not_sent;
            return net::kNoBuffer;
        }
        net_pkt_copy_chain(piece, 0, packet, 0, part.offset);
        header.payload_length = static_cast<std::uint16_t>(piece->total_length - Ip6Header::kSize);
        net::write_first(piece, header);
        net_pkt_copy_in(piece, part.named_at, &ip6::kFragment, 1);
        ByteWriter out(piece->bytes().subspan(part.offset));
        fragment.write(out);
        net_pkt_copy_chain(piece, in_front, packet, part.offset + fragment.offset, count);
        piece->iface = packet->iface;
        piece->flags = packet->flags;
        ++stats.fragments_made;
        result = ip6_link_send(piece, next_hop);
    }
    return result;
}

}  // namespace

net_pkt* ip6_pkt_alloc(std::uint32_t length, bool header_included) {
    return net::alloc_packet(header_included ? 0 : Ip6Header::kSize, length);
}

std::uint32_t ip6_max_payload(bool header_included) {
    return std::min(pk_largest_size(), ip6::kLongestPayload) -
           (header_included ? 0 : Ip6Header::kSize);
}

int ip6_build_header(net_pkt* packet, const ip6_addr& source, const ip6_addr& destination,
                     unsigned flags, std::uint8_t next_header) {
    if (packet->total_length > ip6::kLongestPayload) return net::drop(packet, net::kBadArgument);
    Ip6Header header{.next_header = next_header, .source = source, .destination = destination};
    header.hop_limit = hop_limit_for(packet, header);
    packet = ip6::add_header(packet, header);
    return packet != nullptr ? ip6_send(packet, flags) : net::kNoBuffer;
}

int ip6_send(net_pkt* packet, unsigned flags) {
    if (net_pkt_pullup(&packet, Ip6Header::kSize) != 0) return net::drop(packet, net::kBadArgument);
    auto header = Ip6Header::of(packet);
    fill(packet, header, flags);
    if (const int failed = choose_interface(packet, header.destination, flags)) {
        return net::drop(packet, failed);
    }
    ip6_addr next_hop;
    std::ranges::copy(packet->ip6_next_hop, next_hop.bytes.begin());
    if (next_hop.is_unspecified()) next_hop = header.destination;
    const bool is_forwarded = flags == 0;
    if (header.destination.is_multicast() && !is_forwarded)
        loop_to_members(packet, header.destination);

    const bool has_small_path = header.destination == ip6::parameters.small_path &&
                                net::long_ticks() < ip6::parameters.small_path_until;
    if (has_small_path || packet->total_length > packet->iface->ipv6.mtu) {
        const ip6::Position part = fragmentable_part(packet, header);
        if (part.type != ip6::kFragment) return send_fragments(packet, header, part, next_hop);
    }
    return ip6_link_send(packet, next_hop);
}

int ip6_link_send(net_pkt* packet, const ip6_addr& next_hop) {
    const auto header = Ip6Header::of(packet);
    if (msg::is_wanted(kMsgSubsystem, kMsgLow)) {
        MSG_TEXT(kMsgLow, "In ip6_send SRCIP : %s DSTIP : %s \n", net::Ip6Text(header.source).text,
                 net::Ip6Text(header.destination).text);
    }
    net_if& iface = *packet->iface;
    const bool is_ethernet = iface.mib.ifType == net::kEthernet;
    if (is_ethernet || iface.mib.ifType == net::kSoftwareLoopback) {
        if (const ip6_inaddr* own = ip6::own_address(header.destination, &iface)) {
            packet->iface = own->iface;
            net::loop_back(packet, net::kTypeIpv6);
            return net::kOk;
        }
    } else if (iface.ipv6.state == net::kDown) {
        MSG(kMsgHigh, " Interface V6 Admin status Down dropping the Packet \n");
        return ip6::refuse(packet, &ip6_if_stats::not_sent, net::kNoRoute);
    }

    if (!(iface.flags & net::kIfTakesChains)) packet = net::flatten(packet);
    ++(packet != nullptr ? iface.ipv6.stats.sent : iface.ipv6.stats.not_sent);
    if (packet == nullptr) return net::kNoBuffer;
    if (header.destination.is_multicast()) packet->flags |= kPacketMulticast;
    if (!is_ethernet) return net::transmit(packet);
    if (packet->flags & (kPacketBroadcast | kPacketMulticast)) return ip6::send_frame(packet, {});
    return ip6::resolve_and_send(packet, next_hop);
}

std::uint16_t ip6_cksum(const ip6_addr& source, const ip6_addr& destination,
                        std::uint8_t next_header, const net_pkt* packet, std::uint32_t offset) {
    const std::uint32_t length = packet->total_length - offset;
    return net::Checksum()
        .add(source.bytes)
        .add(destination.bytes)
        .add16(static_cast<std::uint16_t>(length >> 16))
        .add16(static_cast<std::uint16_t>(length))
        .add16(next_header)
        .add(packet, offset)
        .result();
}

net_pkt* ip6::add_header(net_pkt* packet, Ip6Header header) {
    if (header.next_header == net::kIcmp6 && packet->total_length >= kIcmpChecksumOffset + 2) {
        std::uint8_t field[2] = {};
        net_pkt_copy_in(packet, kIcmpChecksumOffset, field, sizeof field);
        ByteWriter(field).be16(ip6_cksum(header.source, header.destination, net::kIcmp6, packet));
        net_pkt_copy_in(packet, kIcmpChecksumOffset, field, sizeof field);
    }
    header.payload_length = static_cast<std::uint16_t>(packet->total_length);
    packet = net::prepend(packet, Ip6Header::kSize);
    if (packet != nullptr) net::write_first(packet, header);
    return packet;
}

int ip6::send_frame(net_pkt* packet, const net::MacAddress& unicast) {
    const ip6_addr destination = Ip6Header::of(packet).destination;
    net::MacAddress to = unicast;
    if (packet->flags & kPacketBroadcast) {
        to = net::kLinkBroadcast;
    } else if (destination.is_multicast()) {
        to = {0x33, 0x33};
        std::copy_n(destination.bytes.end() - 4, 4, to.end() - 4);
    }
    return net::transmit_frame(packet, to, net::kTypeIpv6);
}
