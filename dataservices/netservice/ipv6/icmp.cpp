#include <algorithm>

#include "dataservices/netservice/ipv6/inner.h"
#include "dataservices/netservice/port/hooks.h"

using ip6::refuse;
using net::IcmpHeader;
using net::Ip6Header;

namespace {

constexpr std::uint32_t kLongestQuotation =
    net::kSmallestMtu6 - Ip6Header::kSize - IcmpHeader::kSize;
constexpr std::uint64_t kSmallPathTime = 600 * ip6::kSecond;

int bad_message(net_pkt* packet, int result) {
    return refuse(packet, &ip6_if_stats::icmp_errors, result);
}

// From the address that a received packet went to, and back to its source.
int send_back(net_pkt* packet, net_if* iface, const Ip6Header& received) {
    ip6_addr source = received.destination;
    if (source.is_multicast()) {
        const ip6_inaddr* own = ip6_find_route_if(received.source, iface);
        if (own == nullptr) return net::drop(packet, net::kNoSource);
        source = own->address;
    }
    packet->iface = iface;
    packet->flags = 0;
    std::ranges::fill(packet->ip6_next_hop, 0);
    return ip6_build_header(packet, source, received.source, net::kIp6All);
}

int answer_echo(net_pkt* packet, const Ip6Header& header, std::uint32_t offset) {
    if (header.source.is_unspecified() || header.source.is_multicast()) {
        return bad_message(packet, net::kBadArgument);
    }
    packet = net_pkt_trim_head(packet, offset);
    const std::uint8_t type = net::kIcmp6EchoReply;
    net_pkt_copy_in(packet, 0, &type, sizeof type);
    return send_back(packet, packet->iface, header);
}

void lower_mtu(net_if* iface, const ip6_addr& destination, std::uint32_t mtu) {
    const bool is_too_small = mtu < net::kSmallestMtu6;
    if (is_too_small) {
        ip6::parameters.small_path = destination;
        ip6::parameters.small_path_until = net::long_ticks() + kSmallPathTime;
    }
    mtu = std::max(mtu, net::kSmallestMtu6);
    ip6::parameters.link_mtu = std::min(ip6::parameters.link_mtu, mtu);
    iface->ipv6.mtu = std::min(iface->ipv6.mtu, mtu);
    if (ip6::nd_prefix* prefix = ip6::on_link_prefix(destination)) {
        prefix->path_mtu = std::min(prefix->path_mtu, mtu);
        if (is_too_small) prefix->flags |= ip6::kPrefixSmallPath;
    }
}

int take_error(net_pkt* packet, const IcmpHeader& icmp, std::uint32_t offset) {
    ++ip6::stats_of(packet).errors_received[icmp.type];
    Ip6Header quoted;
    if (!net::read_at(packet, offset, quoted)) return bad_message(packet, net::kBadArgument);
    if (icmp.type == net::kIcmp6TooBig && net_if_find_ip6(quoted.source) != nullptr) {
        lower_mtu(packet->iface, quoted.destination, icmp.word);
    }

    const auto upper = ip6::upper_layer(packet, ip6::Position::first(quoted, offset));
    if (!upper) return bad_message(packet, net::kBadArgument);
    net::Peek<8> transport(packet, upper->offset);
    net::TransportError error{};
    error.family = net::kIpv6;
    error.type = icmp.type;
    error.code = icmp.code;
    error.protocol = upper->type;
    error.local6 = quoted.source;
    error.remote6 = quoted.destination;
    error.local_port = transport.reader().be16();
    error.remote_port = transport.reader().be16();
    error.sequence = transport.reader().be32();
    if (!transport.reader().ok()) return bad_message(packet, net::kBadArgument);
    pk_free(packet);
    if (net::hooks.transport_error != nullptr) net::hooks.transport_error(error);
    return net::kDropped;
}

bool deserves_no_error(const net_pkt* packet, const Ip6Header& header) {
    if (header.source.is_unspecified() || header.source.is_multicast()) return true;
    const auto upper = ip6::upper_layer(packet, ip6::Position::first(header));
    if (!upper || upper->type != net::kIcmp6) return false;
    const std::uint8_t type = net::Peek<1>(packet, upper->offset).reader().u8();
    return type <= net::kIcmp6ParameterProblem ||
           (type >= net::kNeighbourSolicitation && type <= net::kIcmp6Redirect);
}

}  // namespace

int icmp6_input(net_pkt* packet, const Ip6Header& header, std::uint32_t offset, bool is_tunnelled) {
    ++ip6::stats_of(packet).icmp_received;
    IcmpHeader icmp;
    if (!net::read_at(packet, offset, icmp) || icmp.type > net::kIcmp6Redirect ||
        icmp.type == net::kIcmp6GroupReport || icmp.type == net::kIcmp6GroupDone) {
        return bad_message(packet, net::kBadArgument);
    }
    const bool is_exempt =
        icmp.type >= net::kIcmp6GroupQuery && header.destination == net::kLoopback6;
    if (!is_exempt &&
        ip6_cksum(header.source, header.destination, net::kIcmp6, packet, offset) != 0) {
        return bad_message(packet, net::kBadChecksum);
    }

    if (icmp.type >= net::kIcmp6Unreachable && icmp.type <= net::kIcmp6ParameterProblem) {
        return take_error(packet, icmp, offset + IcmpHeader::kSize);
    }
    if (icmp.type == net::kIcmp6Echo) return answer_echo(packet, header, offset);
    if (icmp.type == net::kIcmp6EchoReply) {
        if (net::hooks.echo_reply_input == nullptr) return net::drop(packet, net::kDropped);
        return net::hooks.echo_reply_input(packet, offset);
    }
    if (icmp.type >= net::kRouterSolicitation) {
        return is_tunnelled ? bad_message(packet, net::kBadArgument)
                            : nd_input(packet, header, offset);
    }
    icmp6_error(packet, net::kIcmp6ParameterProblem, ip6::kBadField, offset);
    return bad_message(packet, net::kBadArgument);
}

net_pkt* ip6::make_error(const net_pkt* packet, std::uint8_t type, std::uint8_t code,
                         std::uint32_t word) {
    const std::uint32_t quoted = std::min(packet->total_length, kLongestQuotation);
    net_pkt* message = ip6_pkt_alloc(IcmpHeader::kSize + quoted, false);
    if (message == nullptr) return nullptr;
    net::write_first(message, IcmpHeader{type, code, 0, word});
    net_pkt_copy_chain(message, IcmpHeader::kSize, packet, 0, quoted);
    return message;
}

void icmp6_error(const net_pkt* packet, std::uint8_t type, std::uint8_t code,
                 std::uint32_t pointer) {
    const auto header = Ip6Header::of(packet);
    if (deserves_no_error(packet, header)) return;
    ip6_if_stats& stats = ip6::stats_of(packet);
    net_pkt* message =
        ip6::make_error(packet, type, code, type == net::kIcmp6ParameterProblem ? pointer : 0);
    if (message == nullptr) {
        ++stats.not_sent;
        return;
    }
    if (type < std::size(stats.errors_sent)) ++stats.errors_sent[type];
    send_back(message, packet->iface, header);
}
