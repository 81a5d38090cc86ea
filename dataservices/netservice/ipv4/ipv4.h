// IPv4: output, input, routes, ARP and ICMP. Everything here is called under the stack lock, and
// takes the packet that it is given, also when it fails, unless it says otherwise.
//
// The way through this folder: input.cpp checks, forwards or delivers, with reassembly.cpp and
// icmp.cpp beside it; output.cpp asks routes.cpp for the next hop and arp.cpp for its link address.
//
//     net_pkt* packet = ip_pkt_alloc(length, false);
//     net_pkt_copy_in(packet, 0, segment, length);
//     packet->local_host = ip_route_src_addr(peer);
//     packet->foreign_host = peer;
//     ip_add_header(net::kUdp, packet);
#pragma once

#include <cstdint>
#include <span>

#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/port/protocols.h"

struct ip_statistics {  // the ip group of RFC 1213
    std::uint32_t ipForwarding, ipDefaultTTL, ipInReceives, ipInHdrErrors, ipInAddrErrors;
    std::uint32_t ipForwDatagrams, ipInUnknownProtos, ipInDiscards, ipInDelivers, ipOutRequests;
    std::uint32_t ipOutDiscards, ipOutNoRoutes, ipReasmTimeout, ipReasmReqds, ipReasmOKs;
    std::uint32_t ipReasmFails, ipFragOKs, ipFragFails, ipFragCreates, ipRoutingDiscards;
};
static_assert(sizeof(ip_statistics) == 20 * 4);
extern ip_statistics ip_mib;

struct icmp_statistics {  // its icmp group
    std::uint32_t icmpInMsgs, icmpInErrors, icmpInDestUnreachs, icmpInTimeExcds, icmpInParmProbs;
    std::uint32_t icmpInSrcQuenchs, icmpInRedirects, icmpInEchos, icmpInEchoReps, icmpInTimestamps;
    std::uint32_t icmpInTimestampReps, icmpInAddrMasks, icmpInAddrMaskReps;
    std::uint32_t icmpOutMsgs, icmpOutErrors, icmpOutDestUnreachs, icmpOutTimeExcds;
    std::uint32_t icmpOutParmProbs, icmpOutSrcQuenchs, icmpOutRedirects, icmpOutEchos;
    std::uint32_t icmpOutEchoReps, icmpOutTimestamps, icmpOutTimestampReps, icmpOutAddrMasks;
    std::uint32_t icmpOutAddrMaskReps;
};
static_assert(sizeof(icmp_statistics) == 26 * 4);
extern icmp_statistics icmp_mib;

// ---- Output. 0, `kQueued`, or a negative result of port.h or of the driver.

// `length` bytes, still to be written, with room for the headers in front. Null without a buffer.
net_pkt* ip_pkt_alloc(std::uint32_t length, bool header_included);
std::uint32_t ip_max_payload(bool header_included);

// Puts the header in front and sends from `local_host` to `foreign_host`. The route chooses the
// interface, but for 255.255.255.255, which goes out on `packet->iface`.
int ip_add_header(std::uint8_t protocol, net_pkt* packet);
// The packet brings its header; an identification of 0 and the checksum are filled in.
int ip_write_raw(net_pkt* packet);
int ip_send(net_pkt* packet);  // with a finished header

// These two send on `packet->iface`.
int ip_link_send(net_pkt* packet, ip_addr next_hop);
int ip_fragment(net_pkt* packet, ip_addr next_hop);

// ---- Checksums, in host order

// What the checksum field of the TCP segment should hold. The packet begins with its IP header and
// stays the caller's.
std::uint16_t ip_tcp_cksum(const net_pkt* packet);

namespace net {

// Over the pseudo-header and the packet from `offset` on: see `Checksum::result`.
std::uint16_t transport_checksum(ip_addr source, ip_addr destination, std::uint8_t protocol,
                                 const net_pkt* packet, std::uint32_t offset = 0);
// Writes the header over the packet's own, with a new checksum. Options stay.
void store_header(net_pkt* packet, Ip4Header header);

// ICMP types, and the codes of two of them.
enum : std::uint8_t {
    kIcmpEchoReply = 0,
    kIcmpUnreachable = 3,
    kIcmpSourceQuench = 4,
    kIcmpRedirect = 5,
    kIcmpEcho = 8,
    kIcmpTimeExceeded = 11,
    kIcmpParameterProblem = 12,
    kIcmpTimestamp = 13,
    kIcmpTimestampReply = 14,
};
// Such a message quotes the packet that it is about.
constexpr bool is_icmp_error(std::uint8_t type) {
    return type == kIcmpUnreachable || type == kIcmpSourceQuench || type == kIcmpTimeExceeded ||
           type == kIcmpParameterProblem;
}
enum : std::uint8_t {
    kNetUnreachable = 0,
    kHostUnreachable = 1,
    kProtocolUnreachable = 2,
    kPortUnreachable = 3,
    kFragmentationNeeded = 4,
};
enum : std::uint8_t { kExceededInTransit = 0, kExceededInReassembly = 1 };

// Where a route comes from: ipRouteProto.
enum RouteOrigin : std::uint32_t {
    kRouteOther = 1,  // made by a look-up
    kRouteLocal = 2,
    kRouteManagement = 3,
    kRouteRedirect = 4,
    kLastRouteOrigin = 8,
};

}  // namespace net

// Writes the header, with the checksum, over the first bytes of a message, and sends it as
// `ip_add_header` does.
int icmp_send(net_pkt* packet, net::IcmpHeader header);

// ---- Errors about a packet, which begins with its IP header and stays the caller's

// `iface` is the one whose MTU `kFragmentationNeeded` reports.
void icmp_destun(std::uint8_t code, ip_addr destination, ip_addr source, const net_pkt* packet,
                 const net_if* iface);
void icmp_time_exceeded(const net_pkt* packet, std::uint8_t code);

// ---- Routes

struct ip_route {
    ip_addr destination;
    std::uint32_t if_index;  // the interface's index + 1
    std::int32_t metrics[5];
    ip_addr next_hop;    // 0: the entry is free
    std::uint32_t type;  // 3 direct, 4 indirect
    std::uint32_t origin;
    std::uint32_t last_used;  // or changed; stack ticks
    ip_addr mask;
    net_if* iface;
    std::uint32_t module;  // with which it ends; 0: it stays
};

net_if* ip_route_get_if(ip_addr destination, ip_addr* next_hop);  // null only for 0
// For a packet that begins with its header: before any gateway, the interface of its source.
net_if* ip_route_get_if_pkt(const net_pkt* packet, ip_addr* next_hop);
ip_addr ip_route_src_addr(ip_addr destination);  // 0 when there is none

ip_route* ip_route_find(ip_addr destination);
// What somebody else has added too stays when `module` ends.
ip_route* ip_route_add(ip_addr destination, ip_addr mask, ip_addr next_hop, int index,
                       std::uint32_t origin, std::uint32_t module = 0);
// The number of routes removed. Index -1: of any interface; mask 0: all.
int ip_route_del(ip_addr destination, ip_addr mask, int index);
void ip_route_end(std::uint32_t module);

// ---- ARP

int arp_delete(ip_addr address, const net_if* iface);  // 0 and null match all; how many went
// Asks who has the address; `net::hooks.neighbour_seen` hears the answer.
void arp_ask(ip_addr address, net_if* iface);

// ---- For the start-up, its tasks and the ping engine

int ip_init();
int arp_init();
int ip_input(net_pkt* packet);
int ip_input_route(net_pkt* packet);  // forwards or delivers a packet whose header was checked
int arp_input(net_pkt* packet);

// These two try the stack lock themselves.
int arp_age();   // the lock's result
int arp_busy();  // -1 while an entry is in use or the lock is busy, else 0

namespace net {

std::span<const ip_route> routes();
// Drops the datagrams whose time is over. Whether some are still incomplete.
bool age_fragments();

}  // namespace net
