#include <algorithm>

#include "dataservices/netservice/ipv4/inner.h"

namespace {

using net::Ip4Header;

constexpr std::uint32_t kLongestDatagram = 0xFFFF;
constexpr std::uint32_t kTcpChecksumOffset = 16;

std::uint16_t next_id = 1;

int no_route(net_pkt* packet) {
    ++ip_mib.ipOutNoRoutes;
    return net::drop(packet, net::kNoRoute);
}

int fragmenting_failed(int result) {
    ++ip_mib.ipFragFails;
    return result;
}

std::uint8_t ttl_for(const net_pkt* packet) {
    if (packet->ip_options != nullptr && packet->ip_options->ttl != 0)
        return packet->ip_options->ttl;
    if (net::is_multicast(packet->foreign_host) && packet->multicast_options != nullptr) {
        return packet->multicast_options->ttl;
    }
    return static_cast<std::uint8_t>(ip_mib.ipDefaultTTL);
}

net_if* multicast_interface(const ip_moptions* options, ip_addr group) {
    if (options != nullptr) {
        ip_addr unused;
        net_if* chosen =
            options->iface != nullptr ? options->iface : ip_route_get_if(group, &unused);
        if (chosen != nullptr) return chosen;
    }
    for (net_if* iface : net::interfaces()) {
        if ((iface->flags & net::kIfMulticast) && iface->is_up()) return iface;
    }
    return nullptr;
}

int send_to_link(net_pkt* packet, ip_addr next_hop) {
    return net::exceeds_mtu(packet) ? ip_fragment(packet, next_hop)
                                    : ip_link_send(packet, next_hop);
}

int send_multicast(net_pkt* packet, const Ip4Header& header) {
    const ip_moptions* options = packet->multicast_options;
    net_if* iface = multicast_interface(options, header.destination);
    if (iface == nullptr || !(iface->flags & net::kIfMulticast)) return no_route(packet);
    packet->iface = iface;
    packet->flags |= kPacketMulticast;

    if (ip_mcast_find(header.destination, iface) && (options == nullptr || options->loop)) {
        if (net_pkt* copy = net::copy_packet(packet)) net::loop_back(copy, net::kTypeIpv4);
    }
    if (header.ttl == 0 || net::is_loopback(iface->address)) return net::drop(packet, net::kOk);
    return send_to_link(packet, header.destination);
}

}  // namespace

net_pkt* ip_pkt_alloc(std::uint32_t length, bool header_included) {
    return net::alloc_packet(header_included ? 0 : Ip4Header::kSize, length);
}

std::uint32_t ip_max_payload(bool header_included) {
    return std::min(pk_largest_size(), kLongestDatagram) - (header_included ? 0 : Ip4Header::kSize);
}

int ip_add_header(std::uint8_t protocol, net_pkt* packet) {
    ++ip_mib.ipOutRequests;
    if (packet->total_length > kLongestDatagram - Ip4Header::kSize) {
        ++ip_mib.ipOutDiscards;
        return net::drop(packet, net::kBadArgument);
    }
    packet = net::prepend(packet, Ip4Header::kSize);
    if (packet == nullptr) {
        ++ip_mib.ipOutDiscards;
        return net::kNoBuffer;
    }
    Ip4Header header;
    header.tos = packet->ip_options != nullptr ? packet->ip_options->tos : 0;
    header.total_length = static_cast<std::uint16_t>(packet->total_length);
    header.id = next_id++;
    header.ttl = ttl_for(packet);
    header.protocol = protocol;
    header.source = packet->local_host;
    header.destination = packet->foreign_host;
    net::store_header(packet, header);
    return ip_send(packet);
}

int ip_write_raw(net_pkt* packet) {
    ++ip_mib.ipOutRequests;
    Ip4Header header;
    if (!net::read_at(packet, 0, header) || header.size() < Ip4Header::kSize ||
        net_pkt_pullup(&packet, header.size()) != 0) {
        ++ip_mib.ipOutDiscards;
        return net::drop(packet, net::kBadArgument);
    }
    if (header.id == 0) header.id = next_id++;
    net::store_header(packet, header);
    return ip_send(packet);
}

int ip_send(net_pkt* packet) {
    const auto header = Ip4Header::of(packet);
    if (net::is_multicast(header.destination)) return send_multicast(packet, header);
    if (header.destination == net::kBroadcast) {
        packet->flags |= kPacketBroadcast;
        return packet->iface != nullptr ? send_to_link(packet, net::kBroadcast) : no_route(packet);
    }

    ip_addr next_hop = 0;
    net_if* iface = ip_route_get_if_pkt(packet, &next_hop);
    if (iface == nullptr) {
        MSG(kMsgHigh, "IP:No Route Found dropping the packet dest %u.%u.%u.%u\n",
            NET_OCTETS(header.destination));
        return no_route(packet);
    }
    packet->iface = iface;
    if (header.destination != iface->address || !net::is_loopback(iface->address)) {
        return send_to_link(packet, next_hop);
    }
    if (!(iface->flags & net::kIfNoLinkHeader)) return net::drop(packet, net::kBadArgument);
    net::loop_back(packet, net::kTypeIpv4);
    return net::kOk;
}

int ip_link_send(net_pkt* packet, ip_addr next_hop) {
    const auto header = Ip4Header::of(packet);
    NET_TRACE(net::sent_log, "In send IP_ID : %04x IP_LEN : %04x \n", header.id,
              header.total_length);
    const net_if& iface = *packet->iface;
    if (iface.mib.ifAdminStatus == net::kDown) {
        MSG(kMsgHigh, " Interface V4 Admin Down Dropping Packet \n");
        return net::drop(packet, net::kNoRoute);
    }
    if (!(iface.flags & net::kIfTakesChains)) packet = net::flatten(packet);
    if (packet == nullptr) return net::kNoBuffer;

    if (iface.has_no_link_layer() || iface.mib.ifType == net::kSoftwareLoopback) {
        return net::transmit(packet);
    }
    if (iface.address == 0 && next_hop != net::kBroadcast)
        return net::drop(packet, net::kNoWayToSend);
    return arp_resolve_send(packet, next_hop);
}

int ip_fragment(net_pkt* packet, ip_addr next_hop) {
    const net::Packet whole(packet);
    net_if* iface = packet->iface;
    const auto original = Ip4Header::of(packet);
    if (original.dont_fragment()) {
        icmp_destun(net::kFragmentationNeeded, original.source, iface->address, packet, iface);
        return fragmenting_failed(net::kOk);
    }
    const std::uint32_t size = original.size();
    if (size < Ip4Header::kSize || size > packet->length) return net::kHeaderUnreadable;
    const std::uint32_t length = packet->total_length - size;
    const int room = static_cast<int>(iface->mtu - iface->link_header - size);
    if (room < 8 || static_cast<int>(length) <= room) return net::kBadArgument;

    for (std::uint32_t sent = 0; sent < length;) {
        const bool is_last = static_cast<int>(length - sent) <= room;
        const std::uint32_t count = is_last ? length - sent : room / 8 * 8;
        net_pkt* fragment = net::alloc_packet(0, size + count);
        if (fragment == nullptr) return fragmenting_failed(net::kNoBuffer);
        if (net_pkt_copy_chain(fragment, 0, packet, 0, size) != 0 ||
            net_pkt_copy_chain(fragment, size, packet, size + sent, count) != 0) {
            return fragmenting_failed(net::drop(fragment, net::kCopyFailed));
        }
        Ip4Header header = original;
        header.total_length = static_cast<std::uint16_t>(size + count);
        header.fragment = (original.offset() + sent) / 8 & Ip4Header::kOffsetBits;
        if (!is_last || original.more_fragments()) header.fragment |= Ip4Header::kMoreFragments;
        net::store_header(fragment, header);
        fragment->iface = iface;
        fragment->flags = packet->flags;

        ++ip_mib.ipFragCreates;
        if (const int result = ip_link_send(fragment, next_hop); result < 0) return result;
        sent += count;
    }
    ++ip_mib.ipFragOKs;
    return net::kOk;
}

std::uint16_t ip_tcp_cksum(const net_pkt* packet) {
    const auto header = Ip4Header::of(packet);
    const std::uint16_t stored =
        net::Peek<2>(packet, header.size() + kTcpChecksumOffset).reader().be16();
    const std::uint16_t over_all = net::transport_checksum(header.source, header.destination,
                                                           net::kTcp, packet, header.size());
    if (over_all == 0) return stored;
    // Adding the complement takes the stored field out of the sum again.
    return net::Checksum().add16(~over_all).add16(~stored).result();
}

namespace net {

std::uint16_t transport_checksum(ip_addr source, ip_addr destination, std::uint8_t protocol,
                                 const net_pkt* packet, std::uint32_t offset) {
    std::uint8_t pseudo_header[12];
    ByteWriter out(pseudo_header);
    out.le32(source);
    out.le32(destination);
    out.be16(protocol);
    out.be16(static_cast<std::uint16_t>(packet->total_length - offset));
    return Checksum().add(pseudo_header).add(packet, offset).result();
}

void store_header(net_pkt* packet, Ip4Header header) {
    header.checksum = 0;
    write_first(packet, header);
    header.checksum = Checksum().add(packet->bytes().first(header.size())).result();
    write_first(packet, header);
}

}  // namespace net
