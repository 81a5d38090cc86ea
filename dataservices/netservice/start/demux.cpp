// Takes what the drivers have received to the protocol of its link type.
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/raw/raw.h"
#include "dataservices/netservice/start/inner.h"

namespace {

net_pkt* take_received() {
    const net::Locked lock(net::kReceivedLock);
    net_pkt* packet = net_q_get(&rcvdq);
    if (packet == nullptr) kron_abort_entry("pktdemux: got null pkt");
    return packet;
}

bool has_link_header(const net_pkt* packet) {
    return !(packet->iface->flags & net::kIfNoLinkHeader) && !(packet->flags & kPacketLooped);
}

bool is_down_for(const net_if& iface, std::uint16_t type) {
    return (type == net::kTypeIpv4 && iface.mib.ifAdminStatus == net::kDown) ||
           (type == net::kTypeIpv6 && iface.ipv6.state == net::kDown);
}

// What a link has added behind the datagram is not the capturing endpoint's.
void cut_padding(net_pkt* packet, std::uint32_t length, std::uint32_t least) {
    if (length < least || length >= packet->total_length) return;
    net_pkt_trim_tail(packet, packet->total_length - length);
}

void take_ipv4(net_pkt* packet) {
    ip_raw_copy(packet);
    if (!ip_raw_captures(packet)) {
        ip_input(packet);
        return;
    }
    const auto header = net::Ip4Header::of(packet);
    cut_padding(packet, header.total_length, header.kSize);
    packet->foreign_host = header.source;
    ++ip_mib.ipInDelivers;
    if (ip_raw_input(packet) == net::kNotTaken) pk_free(packet);
}

void take_ipv6(net_pkt* packet) {
    ip6_raw_copy(packet);
    if (!ip6_raw_captures(packet)) {
        ip6_rcv(packet);
        return;
    }
    const auto header = net::Ip6Header::of(packet);
    cut_padding(packet, header.kSize + header.payload_length, header.kSize);
    if (ip6_raw_input(packet, header.next_header) == net::kNotTaken) pk_free(packet);
}

void dispatch(net_pkt* packet) {
    MSG(kMsgLow, "In pktdemux, %d", static_cast<int>(rcvdq.length));
    switch (packet->type) {
        case net::kTypeIpv4:
            return take_ipv4(packet);
        case net::kTypeIpv6:
            return take_ipv6(packet);
        case net::kTypeArp:
            arp_input(packet);
            return;
        default:
            ++packet->iface->mib.ifInUnknownProtos;
            return pk_free(packet);
    }
}

void demultiplex(net_pkt* packet) {
    const net::Locked lock;
    net_if& iface = *packet->iface;
    net::EthernetHeader frame;
    const bool is_frame = has_link_header(packet) && iface.mib.ifType == net::kEthernet &&
                          net::read_at(packet, 0, frame);
    if (net_if_is_link_bcast(&iface, frame.destination)) packet->flags |= kPacketBroadcast;
    iface.mib.ifInOctets += packet->total_length;
    ++(packet->flags & kPacketBroadcast ? iface.mib.ifInNUcastPkts : iface.mib.ifInUcastPkts);

    if (is_down_for(iface, packet->type)) {
        MSG(kMsgHigh, "PKTDEMUX:Dropping Iface Down \n");
        ++iface.mib.ifInDiscards;
        return pk_free(packet);
    }
    if (is_frame) {
        iface.peer = frame.source;
        packet = net_pkt_trim_head(packet, frame.kSize);
        packet->type = frame.type;
    } else if (has_link_header(packet) && iface.mib.ifType != net::kRmnet) {
        return pk_free(packet);
    }
    dispatch(packet);
}

}  // namespace

void pktdemux() {
    for (net_if* iface : net::interfaces()) {
        if (iface->poll != nullptr) iface->poll(iface->index());
    }
    while (rcvdq.length != 0) demultiplex(take_received());
}
