/*
 * Takes IPv4 packets from an interface and brings them to a protocol's handler or on to the next
 * hop. `ip_input` checks the header and makes it contiguous, the NAT hook may then take or replace
 * the packet, and `ip_input_route` chooses between delivery and forwarding. Fragments go to
 * reassembly, whole packets to `ip_demux`, which picks the handler. Every step either passes the
 * packet on or drops it, counting the reason in `ip_mib`.
 */
#include <algorithm>
#include <utility>

#include "dataservices/netservice/ipv4/inner.h"
#include "dataservices/netservice/port/fragments.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/shares.h"

ip_statistics ip_mib;

namespace {

using net::Ip4Header;

constexpr std::uint32_t kForwarding = 1;
constexpr std::uint32_t kDefaultTtl = 64;
constexpr int kNoLinkType = 1;

int refuse(net_pkt* packet, std::uint32_t& counter, int result) {
    ++counter;
    return net::drop(packet, result);
}

bool is_for_many(ip_addr destination, const net_if& iface) {
    return destination == net::kBroadcast || net::is_multicast(destination) ||
           destination == iface.broadcast || destination == iface.network;
}

bool is_local(ip_addr destination, const net_if& iface) {
    const bool has_host_address =
        (iface.address & ~iface.mask) != 0 || (iface.address != 0 && iface.mask == net::kBroadcast);
    return destination == iface.address || net::octet(destination, 3) == 255 ||
           is_for_many(destination, iface) || !has_host_address;
}

int deliver(net_pkt* packet, const Ip4Header& header) {
    if (!header.is_fragment()) return ip_demux(packet);
    ++ip_mib.ipReasmReqds;
    return net::reassemble(packet, header);
}

int forward(net_pkt* packet, Ip4Header header) {
    if (ip_mib.ipForwarding != kForwarding)
        return refuse(packet, ip_mib.ipOutDiscards, net::kNoRoute);
    ++ip_mib.ipForwDatagrams;
    // The TTL would reach 0 here: 1 is reported to the sender, 2 still leaves as 1.
    if (header.ttl < 2) {
        icmp_time_exceeded(packet, net::kExceededInTransit);
        return refuse(packet, ip_mib.ipOutDiscards, net::kNoRoute);
    }

    // `packet->iface` is about to change, but a refusal is sent from the address of the interface
    // that the packet came in on.
    const net_if* in = packet->iface;
    ip_addr next_hop = 0;
    net_if* out = ip_route_get_if(header.destination, &next_hop);
    // `is_local` knows just the receiving interface. The address of another of our interfaces
    // shows up here, through its route, and is delivered instead of sent.
    if (out != nullptr &&
        (header.destination == out->address || net_if_is_bcast_addr(header.destination))) {
        return deliver(packet, header);
    }
    // Nobody else is on the loopback: the packet would circle there.
    if (out == nullptr || out->mib.ifType == net::kSoftwareLoopback) {
        MSG(kMsgHigh, "IP: NO Route Present Dropping packet and Dest Address %u.%u.%u.%u",
            NET_OCTETS(header.destination));
        return refuse(packet, ip_mib.ipOutNoRoutes, net::kNoRoute);
    }

    // `net::exceeds_mtu` measures against `packet->iface`, so the way out has to be set first.
    packet->iface = out;
    packet->flags = kPacketForwarded;
    const bool is_too_long = net::exceeds_mtu(packet);
    // This comes before the TTL is lowered, so the error quotes the header as the sender wrote it.
    if (is_too_long && header.dont_fragment()) {
        icmp_destun(net::kFragmentationNeeded, header.source, in->address, packet, out);
        return refuse(packet, ip_mib.ipFragFails, net::kBadArgument);
    }
    --header.ttl;
    net::store_header(packet, header);
    return is_too_long ? ip_fragment(packet, next_hop) : ip_link_send(packet, next_hop);
}

int hand_up(net_pkt* packet, std::uint8_t protocol) {
    // A TCP segment is taken only while a reserve of buffers would remain besides as many as it
    // has itself. TCP sends again what is lost here.
    if (protocol == net::kTcp &&
        pk_free_count() < net::segment_count(packet) + net::left_by::kTcpSegment) {
        return refuse(packet, ip_mib.ipInDiscards, net::kNoBuffer);
    }
    ++ip_mib.ipInDelivers;
    const net::Ip4Input input = protocol == net::kIcmp  ? icmp_input
                                : protocol == net::kTcp ? net::hooks.tcp_input
                                : protocol == net::kUdp ? net::hooks.udp_input
                                                        : net::hooks.raw_input;
    // A hook that is not set gives `kDropped` and not `kNotTaken`, so `ip_demux` reports nothing
    // to the sender.
    return input != nullptr ? input(packet) : net::drop(packet, net::kDropped);
}

int translate_and_route(net_pkt* packet) {
    net_pkt* list = nullptr;
    int count = 0;
    // With 0 the hook has taken the packet. Otherwise a count of 0 means that the packet goes on
    // as it is, and a higher one that the list replaces it.
    if (net::hooks.nat_input != nullptr && net::hooks.nat_input(packet, &list, &count) == 0) {
        return net::kOk;
    }
    if (count == 0) return ip_input_route(packet);
    int result = net::kOk;
    while (count-- > 0 && list != nullptr) {
        // Each packet is unlinked before it is routed, since routing gives it away and its `next`
        // could not be read afterwards. The result is that of the last one.
        net_pkt* next = std::exchange(list, list->next);
        next->next = nullptr;
        result = ip_input_route(next);
    }
    return result;
}

}  // namespace

int ip_init() {
    ip_mib = {};
    ip_mib.ipForwarding = kForwarding;
    ip_mib.ipDefaultTTL = kDefaultTtl;
    ip_mib.ipReasmTimeout = net::kReassemblyMs;
    if (net_if_register_type(net::kTypeIpv4) != 0) return kNoLinkType;
    return net::create_route_table() ? net::kOk : net::kNoMemory;
}

int ip_input(net_pkt* packet) {
    ++ip_mib.ipInReceives;
    Ip4Header header;
    if (!net::read_at(packet, 0, header)) {
        return refuse(packet, ip_mib.ipInHdrErrors, net::kBadChecksum);
    }
    const bool is_loopback =
        net::is_loopback(header.source) || net::is_loopback(header.destination);
    const bool is_foreign = packet->iface->mib.ifType != net::kSoftwareLoopback;
    if (header.total_length == 0 || header.source == net::kBroadcast ||
        (is_loopback && is_foreign)) {
        return refuse(packet, ip_mib.ipInAddrErrors, net::kBadChecksum);
    }
    // Together these give header size <= total length <= bytes received, on which the trimming and
    // the checksum below rely. A first byte of 0x4F claims a header of 60 bytes and fails in a
    // packet of 36.
    if (packet->total_length < header.total_length || header.version() != 4 ||
        header.size() < Ip4Header::kSize || header.size() > header.total_length) {
        return refuse(packet, ip_mib.ipInHdrErrors, net::kBadChecksum);
    }
    // A link may pad: Ethernet fills a packet of 28 bytes up to 46, and the 18 behind it must not
    // pass for data.
    net_pkt_trim_tail(packet, packet->total_length - header.total_length);
    // The checksum below and `Ip4Header::of` later read the header from the first buffer.
    if (net_pkt_pullup(&packet, header.size()) != 0) {
        return refuse(packet, ip_mib.ipInDiscards, net::kNoBuffer);
    }
    if (net::Checksum().add(packet->bytes().first(header.size())).result() != 0) {
        return refuse(packet, ip_mib.ipInHdrErrors, net::kBadChecksum);
    }
    return translate_and_route(packet);
}

int ip_input_route(net_pkt* packet) {
    const auto header = Ip4Header::of(packet);
    if (net::is_multicast(header.destination) &&
        !ip_mcast_find(header.destination, packet->iface)) {
        return refuse(packet, ip_mib.ipInAddrErrors, net::kDropped);
    }
    return is_local(header.destination, *packet->iface) ? deliver(packet, header)
                                                        : forward(packet, header);
}

int ip_demux(net_pkt* packet) {
    const auto header = Ip4Header::of(packet);
    NET_TRACE(net::received_log, "In recieve IP_ID : %04x IP_LEN : %04x \n", header.id,
              header.total_length);
    if (header.version() != 4 || header.size() < Ip4Header::kSize) {
        return refuse(packet, ip_mib.ipInHdrErrors, net::kBadArgument);
    }
    packet->foreign_host = header.source;
    packet->local_host = header.destination;
    const int result = hand_up(packet, header.protocol);
    // `kNotTaken` is the one result that leaves the packet here; after any other it is gone.
    if (result != net::kNotTaken) return result;

    // If a packet to many were reported, every host that got it would answer its sender at once.
    if (!is_for_many(header.destination, *packet->iface)) {
        icmp_destun(net::kProtocolUnreachable, header.source, header.destination, packet,
                    packet->iface);
    }
    return refuse(packet, ip_mib.ipInUnknownProtos, net::kDropped);
}
