// Received datagrams, and ICMP's complaints about sent ones.
#include <algorithm>

#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/udp/inner.h"

using sock::Address;
using sock::Arrival;

namespace udp {
namespace {

constexpr std::uint16_t kDnsPort = 53;

// Cuts what follows the datagram off. Nothing when the datagram is damaged.
std::optional<udp_pseudo_header> check(Arrival& arrival) {
    if (net_pkt_pullup(&arrival.packet, arrival.offset + kHeaderSize) != 0) {
        ++stats.too_short;
        return std::nullopt;
    }
    net_pkt* packet = arrival.packet;
    ByteReader in(packet->bytes().subspan(arrival.offset));
    const udp_pseudo_header header{{arrival.source, in.be16()}, {arrival.destination, in.be16()}};
    const std::uint32_t length = in.be16();
    const bool has_checksum = in.be16() != 0;

    const std::uint32_t held = packet->total_length - arrival.offset;
    if (length < kHeaderSize || length > held) {
        ++stats.bad_length;
        return std::nullopt;
    }
    if (held > length) net_pkt_trim_tail(packet, held - length);
    if (!has_checksum) {
        ++stats.without_checksum;
    } else if (sock::checksum(arrival.source, arrival.destination, net::kUdp, packet,
                              arrival.offset)) {
        ++stats.bad_checksum;
        return std::nullopt;
    }
    return header;
}

bool matches(const udp_conn& one, const udp_pseudo_header& header, bool to_many) {
    const auto& [from, to] = header;
    return one.local.address.family == to.address.family &&
           (one.local.port == 0 || one.local.port == to.port) &&
           (one.foreign.port == 0 || one.foreign.port == from.port) &&
           (one.foreign.address.any() || one.foreign.address == from.address) &&
           (to_many || one.local.address.any() || one.local.address == to.address);
}

bool has_joined(const net_sock* so, const Address& group, const net_if* iface) {
    if (so->so_mopts == nullptr) return false;
    const ip_mcast_group* record = group.family == sock::kInet ? ip_mcast_find(group.four(), iface)
                                                               : ip6_mcast_find(group.six(), iface);
    return std::count(so->so_mopts->groups, so->so_mopts->groups + so->so_mopts->count, record) !=
           0;
}

// A socket's upcall keeps the lock: the socket could be closed on the way to it.
int deliver(const udp_conn connection, net_pkt* packet, const udp_pseudo_header& header) {
    int result = net::kBadArgument;
    if (connection.upcall == nullptr) {
        ++stats.without_upcall;
    } else if (connection.of_socket) {
        result = connection.upcall(packet, connection.user, header);
    } else {
        const net::Unlocked unlocked;
        result = connection.upcall(packet, connection.user, header);
    }
    ++(result == 0 ? stats.udpInDatagrams : stats.refused_by_upcall);
    if (result != 0) pk_free(packet);
    return result == net::kNotTaken ? net::kDropped : result;
}

udp_conn* first_marked() {
    udp_conn* one = connections;
    while (one != nullptr && !one->marked) one = one->next;
    return one;
}

// The list may change during an upcall, so it is searched anew for each.
int deliver_to_group(net::Packet packet, const udp_pseudo_header& header) {
    ++stats.multicasts_in;
    for (udp_conn* one = connections; one != nullptr; one = one->next) {
        one->marked = matches(*one, header, true) &&
                      (!one->of_socket || has_joined(static_cast<net_sock*>(one->user),
                                                     header.destination.address, packet->iface));
    }
    if (first_marked() == nullptr) ++stats.groups_not_taken;
    while (udp_conn* one = first_marked()) {
        one->marked = false;
        if (first_marked() == nullptr) return deliver(*one, packet.release(), header);
        if (net_pkt* copy = net::copy_packet(packet.get())) {
            deliver(*one, copy, header);
        } else {
            ++stats.copies_failed;
        }
    }
    return net::kDropped;
}

// Hides that many bytes at the front of the first buffer; a negative count shows them again.
void hide(net_pkt* packet, int bytes) {
    packet->data += bytes;
    packet->length -= bytes;
    packet->total_length -= bytes;
}

void refuse(const Arrival& arrival) {
    const Address& to = arrival.destination;
    ++stats.udpNoPorts;
    if (to.family == sock::kInet6) {
        if (!to.any())
            icmp6_error(arrival.packet, net::kIcmp6Unreachable, net::kPortUnreachable6, 0);
    } else if (!arrival.is_broadcast() && net::octet(to.four(), 0) != 255) {
        icmp_destun(net::kPortUnreachable, arrival.source.four(), to.four(), arrival.packet,
                    arrival.packet->iface);
    }
}

int input(Arrival arrival) {
    const auto header = check(arrival);
    net::Packet packet(arrival.packet);
    if (!header) {
        ++stats.udpInErrors;
        return net::kBadChecksum;
    }
    const int headers = arrival.offset + kHeaderSize;
    hide(packet.get(), headers);
    if (header->source.port == kDnsPort && udp_dns_hook != nullptr &&
        udp_dns_hook(packet.get(), *header) != kUdpNotAwaited) {
        packet.release();
        ++stats.for_dns_client;
        return net::kOk;
    }
    if (arrival.destination.multicast()) return deliver_to_group(std::move(packet), *header);

    const bool broadcast = arrival.is_broadcast();
    if (broadcast) ++stats.broadcasts_in;
    for (const udp_conn* one = connections; one != nullptr; one = one->next) {
        if (matches(*one, *header, broadcast)) return deliver(*one, packet.release(), *header);
    }
    hide(packet.get(), -headers);
    refuse(arrival);
    return net::kDropped;
}

int pass_to_dtls(net_sock* so, net_pkt* packet) {
    if (so->is(sock::kInUpcall)) return net::kBadArgument;
    const sock::Hold hold(so);
    so->so_state |= sock::kInUpcall | sock::kTlsDataPending;
    const int result = so->so_dtls(packet, so);
    so->so_state &= ~sock::kInUpcall;
    if (result == 0) sowakeup(so, &so->so_rcv);
    return result;
}

}  // namespace
}  // namespace udp

int udp_input(net_pkt* packet) { return udp::input(Arrival::v4(packet)); }

int udp6_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset) {
    if (packet->iface != nullptr) return udp::input(Arrival::v6(packet, header, offset));
    pk_free(packet);
    return net::kNoSource;
}

int udp_sock_input(net_pkt* packet, void* user, const udp_pseudo_header& header) {
    const net::Locked locked;
    auto* so = static_cast<net_sock*>(user);
    if (!net_sock_is_open(so)) return sock::kNotASocket;
    if (so->so_dtls != nullptr && so->so_domain == sock::kInet6)
        return udp::pass_to_dtls(so, packet);
    return soqueue_datagram(so, packet, &header.source);
}

void udp_notify(const net::TransportError& error) {
    using enum sock::Complaint::Kind;
    const sock::Complaint complaint(error);
    const bool is_told = complaint.kind == kPortClosed || complaint.kind == kUnreachable;
    for (const udp_conn* one = udp::connections; is_told && one != nullptr; one = one->next) {
        auto* so = static_cast<net_sock*>(one->user);
        if (!one->of_socket || !so->is(sock::kConnected)) continue;
        if (one->local != complaint.local || one->foreign != complaint.remote) continue;
        ++udp::stats.complaints_delivered;
        return soerror(so, complaint.kind == kPortClosed ? sock::kRefused : sock::kUnreachable);
    }
    ++udp::stats.complaints_ignored;
}
