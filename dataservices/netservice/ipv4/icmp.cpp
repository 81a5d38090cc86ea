/*
 * Takes in ICMP messages and builds those that the stack sends itself. `icmp_input` checks and
 * counts a message, then hands it to a hook, turns it round in its own buffer as the answer,
 * reports what it quotes to the transport, or lets it change a route. Errors of our own go through
 * `send_error`, which copies the start of the packet concerned into a new one, so that packet
 * stays with its caller. Answers and errors alike leave by `icmp_send`.
 */
#include <algorithm>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv4/inner.h"
#include "dataservices/netservice/port/hooks.h"

icmp_statistics icmp_mib;

namespace {

using net::IcmpHeader;
using net::Ip4Header;

constexpr std::uint32_t kQuotedBytes = 8;  // behind the header of the packet that an error is about

int bad_message(net_pkt* packet, int result) {
    ++icmp_mib.icmpInErrors;
    return net::drop(packet, result);
}

int only_count(net_pkt* packet, std::uint32_t& counter) {
    ++counter;
    return net::drop(packet, net::kDropped);
}

// Our own address for an answer to a packet that went to `destination`.
ip_addr answering_address(ip_addr destination, const net_if& iface) {
    const bool is_for_many =
        !net_ipaddr_is_valid(net::kIpv4, &destination) || destination == iface.broadcast;
    return is_for_many ? iface.address : destination;
}

int answer_in_place(net_pkt* packet, const Ip4Header& ip, IcmpHeader icmp, std::uint8_t type) {
    // Both headers must lie in one piece before the old one is cut off and the new one written.
    // The call may put another buffer at the front, hence the address of `packet`.
    if (net_pkt_pullup(&packet, ip.size() + IcmpHeader::kSize) != 0) {
        ++icmp_mib.icmpOutErrors;
        return net::drop(packet, net::kDropped);
    }
    // `icmp_send` expects the message at the front, for `ip_add_header` puts a new IP header
    // before it. The data stays where it is and so goes back unchanged. `ip` can still be read, as
    // it refers to the copy in `icmp_input`.
    packet = net_pkt_trim_head(packet, ip.size());
    icmp.type = type;
    packet->foreign_host = ip.source;
    packet->local_host = answering_address(ip.destination, *packet->iface);
    packet->flags = 0;
    ++icmp_mib.icmpOutMsgs;
    icmp_send(packet, icmp);
    return net::kOk;
}

// The header that an error quotes at `offset`. False when it, or what must follow it, is cut.
bool read_quotation(const net_pkt* packet, std::uint32_t offset, Ip4Header& quoted) {
    // The size is used only once the header has been read. With the quotation at 28 and a quoted
    // header of 20 bytes, the packet must have at least 56; one of 55 is refused.
    return net::read_at(packet, offset, quoted) && quoted.size() >= Ip4Header::kSize &&
           offset + quoted.size() + kQuotedBytes <= packet->total_length;
}

// Nobody on the cable knows how a packet has fared that went elsewhere.
bool is_hearsay(const net_pkt* packet, const Ip4Header& quoted) {
    ip_addr unused;
    return packet->iface->mib.ifType == net::kEthernet &&
           ip_route_get_if(quoted.destination, &unused) != packet->iface;
}

int unreachable(net_pkt* packet, const IcmpHeader& icmp, std::uint32_t offset) {
    ++icmp_mib.icmpInDestUnreachs;
    Ip4Header quoted;
    // Such a message counts twice, as an unreachable and as an error.
    if (!read_quotation(packet, offset, quoted) || is_hearsay(packet, quoted))
        return bad_message(packet, net::kDropped);

    net::Peek<kQuotedBytes> transport(packet, offset + quoted.size());
    net::TransportError error{};
    error.family = net::kIpv4;
    error.type = icmp.type;
    error.code = icmp.code;
    error.protocol = quoted.protocol;
    // The quoted packet is one that we sent, so its source is our side.
    error.local = quoted.source;
    error.remote = quoted.destination;
    // The reads follow the layout behind the quoted header: two ports, then four bytes that are
    // the sequence number in TCP. For UDP they are length and checksum.
    error.local_port = transport.reader().be16();
    error.remote_port = transport.reader().be16();
    error.sequence = transport.reader().be32();
    // By now `error` holds copies of everything, so the hook runs with the buffer already given
    // back.
    pk_free(packet);
    // A later fragment has no ports.
    if (net::hooks.transport_error != nullptr && quoted.offset() == 0) {
        net::hooks.transport_error(error);
    }
    return net::kDropped;
}

int redirect(net_pkt* packet, const Ip4Header& ip, const IcmpHeader& icmp, std::uint32_t offset) {
    ++icmp_mib.icmpInRedirects;
    Ip4Header quoted;
    if (!read_quotation(packet, offset, quoted)) return bad_message(packet, net::kDropped);
    ip_addr next_hop = 0;
    const net_if* way = ip_route_get_if(quoted.destination, &next_hop);
    // Only a router redirects. A neighbour who is reached without one would be lost for good: the
    // route does not end.
    if (way == packet->iface && next_hop == ip.source && next_hop != quoted.destination) {
        // `icmp.word` is in host order, an `ip_addr` in network order: the word 0x0A000209 becomes
        // 10.0.2.9.
        const ip_addr gateway = __builtin_bswap32(icmp.word);
        // The mask of all ones limits the new route to this one destination.
        ip_route_add(quoted.destination, net::kBroadcast, gateway, packet->iface->index(),
                     net::kRouteRedirect);
    }
    return net::drop(packet, net::kDropped);
}

bool is_error(const net_pkt* packet) {
    const auto ip = Ip4Header::of(packet);
    IcmpHeader icmp;
    // In a later fragment the bytes at this place are data, and would be misread as a type.
    return ip.protocol == net::kIcmp && !ip.offset() && net::read_at(packet, ip.size(), icmp) &&
           net::is_icmp_error(icmp.type);
}

// Never about another error: two stacks would answer each other for ever.
void send_error(const IcmpHeader& icmp, ip_addr destination, ip_addr source, const net_pkt* about,
                std::uint32_t& counter) {
    if (is_error(about)) return;
    // A packet of 50 bytes with a plain header is quoted with 20 + 8 = 28 bytes; one that is
    // shorter than that is quoted whole.
    const std::uint32_t quoted =
        std::min(Ip4Header::of(about).size() + kQuotedBytes, about->total_length);
    net_pkt* packet = ip_pkt_alloc(IcmpHeader::kSize + quoted, false);
    if (packet == nullptr) {
        ++icmp_mib.icmpOutErrors;
        return;
    }
    // The first eight bytes stay open for the header that `icmp_send` writes.
    net_pkt_copy_chain(packet, IcmpHeader::kSize, about, 0, quoted);
    packet->foreign_host = destination;
    packet->local_host = source;
    ++icmp_mib.icmpOutMsgs;
    ++counter;
    if (icmp_send(packet, icmp) < 0) ++icmp_mib.icmpOutErrors;
}

}  // namespace

int icmp_send(net_pkt* packet, IcmpHeader header) {
    header.checksum = 0;
    net::write_first(packet, header);
    // The sum covers the header too, with 0 in the checksum field. That is why the header is
    // written twice, first with 0 and then with the result.
    header.checksum = net::Checksum().add(packet).result();
    net::write_first(packet, header);
    return ip_add_header(net::kIcmp, packet);
}

int icmp_input(net_pkt* packet) {
    ++icmp_mib.icmpInMsgs;
    const auto ip = Ip4Header::of(packet);
    IcmpHeader icmp;
    // Over an intact message, its checksum included, the sum comes out as 0. A stored 0 is taken
    // as a checksum that was not computed.
    if (!net::read_at(packet, ip.size(), icmp) ||
        (icmp.checksum != 0 && net::Checksum().add(packet, ip.size()).result() != 0)) {
        return bad_message(packet, net::kBadChecksum);
    }

    const std::uint32_t body = ip.size() + IcmpHeader::kSize;
    switch (icmp.type) {
        case net::kIcmpEchoReply:
            ++icmp_mib.icmpInEchoReps;
            if (net::hooks.echo_reply_input == nullptr) return net::drop(packet, net::kDropped);
            // From here on the packet is the hook's. It still begins with its IP header, so the
            // hook is told where the ICMP message starts.
            net::hooks.echo_reply_input(packet, ip.size());
            return net::kOk;
        case net::kIcmpUnreachable:
            return unreachable(packet, icmp, body);
        case net::kIcmpSourceQuench:
            return only_count(packet, icmp_mib.icmpInSrcQuenchs);
        case net::kIcmpRedirect:
            return redirect(packet, ip, icmp, body);
        case net::kIcmpEcho:
            ++icmp_mib.icmpInEchos;
            ++icmp_mib.icmpOutEchoReps;
            return answer_in_place(packet, ip, icmp, net::kIcmpEchoReply);
        case net::kIcmpTimeExceeded:
            return only_count(packet, icmp_mib.icmpInTimeExcds);
        case net::kIcmpParameterProblem:
            return only_count(packet, icmp_mib.icmpInParmProbs);
        case net::kIcmpTimestamp:
            ++icmp_mib.icmpInTimestamps;
            ++icmp_mib.icmpOutTimestampReps;
            return answer_in_place(packet, ip, icmp, net::kIcmpTimestampReply);
        default:
            return net::drop(packet, net::kDropped);
    }
}

void icmp_destun(std::uint8_t code, ip_addr destination, ip_addr source, const net_pkt* packet,
                 const net_if* iface) {
    // The interface's `mtu` includes its link header, as in `net::exceeds_mtu`, but the sender has
    // to know the room for an IP packet: 1514 with a link header of 14 would be reported as 1500.
    // With other codes the word stays 0.
    const bool tells_mtu = code == net::kFragmentationNeeded && iface != nullptr;
    const IcmpHeader icmp{net::kIcmpUnreachable, code, 0,
                          tells_mtu ? iface->mtu - iface->link_header : 0};
    send_error(icmp, destination, source, packet, icmp_mib.icmpOutDestUnreachs);
}

void icmp_time_exceeded(const net_pkt* packet, std::uint8_t code) {
    const auto header = Ip4Header::of(packet);
    send_error({net::kIcmpTimeExceeded, code, 0, 0}, header.source,
               answering_address(header.destination, *packet->iface), packet,
               icmp_mib.icmpOutTimeExcds);
}
