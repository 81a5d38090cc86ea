// IPv6: output, input, source addresses, routes, neighbour discovery, ICMPv6 and the pass-through
// to a tethered host. Everything here is called under the stack lock, and takes the packet that it
// is given, also when it fails, unless it says otherwise.
//
// The way through this folder: input.cpp walks the headers, with bridge.cpp before it and
// reassembly.cpp, icmp.cpp and discovery.cpp behind it; output.cpp asks routes.cpp for the next hop
// and neighbours.cpp for its link address.
//
//     const ip6_inaddr* source = ip6_find_route_if(peer, nullptr);
//     net_pkt* packet = ip6_pkt_alloc(length, false);
//     net_pkt_copy_in(packet, 0, segment, length);
//     ip6_build_header(packet, source->address, peer, net::kIp6All, net::kUdp);
#pragma once

#include <cstdint>
#include <span>

#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/port/protocols.h"

namespace net {

// What `ip6_send` does beside sending.
inline constexpr unsigned kIp6FillVersion = 1;
inline constexpr unsigned kIp6FillLength = 2;
inline constexpr unsigned kIp6FillHopLimit = 4;
inline constexpr unsigned kIp6Route = 8;  // interface and next hop by the rules of a router
inline constexpr unsigned kIp6All = 15;

// ICMPv6 types.
enum : std::uint8_t {
    kIcmp6Unreachable = 1,
    kIcmp6TooBig = 2,
    kIcmp6TimeExceeded = 3,
    kIcmp6ParameterProblem = 4,
    kIcmp6Echo = 128,
    kIcmp6EchoReply = 129,
    kIcmp6GroupQuery = 130,
    kIcmp6GroupReport = 131,
    kIcmp6GroupDone = 132,
    kRouterSolicitation = 133,
    kRouterAdvertisement = 134,
    kNeighbourSolicitation = 135,
    kNeighbourAdvertisement = 136,
    kIcmp6Redirect = 137,
};
// Codes of `kIcmp6Unreachable`.
enum : std::uint8_t { kNoRoute6 = 0, kAddressUnreachable6 = 3, kPortUnreachable6 = 4 };

}  // namespace net

// ---- Output. 0, `kQueued`, or a negative result of port.h or of the driver.

// `length` bytes, still to be written, with room for the headers in front. Null without a buffer.
net_pkt* ip6_pkt_alloc(std::uint32_t length, bool header_included);
std::uint32_t ip6_max_payload(bool header_included);

// Puts the header in front and sends; the checksum of ICMPv6 is filled in. A link-local destination
// is reached on `packet->iface`, or else by the scope index of `packet->ip_options`.
int ip6_build_header(net_pkt* packet, const ip6_addr& source, const ip6_addr& destination,
                     unsigned flags, std::uint8_t next_header = net::kIcmp6);
int ip6_send(net_pkt* packet, unsigned flags);                 // it begins with its header
int ip6_link_send(net_pkt* packet, const ip6_addr& next_hop);  // on `packet->iface`

// Over the pseudo-header and the packet from `offset` on: see `Checksum::result`.
std::uint16_t ip6_cksum(const ip6_addr& source, const ip6_addr& destination,
                        std::uint8_t next_header, const net_pkt* packet, std::uint32_t offset = 0);

// An error about a received packet, which begins with its IPv6 header and stays the caller's.
void icmp6_error(const net_pkt* packet, std::uint8_t type, std::uint8_t code,
                 std::uint32_t pointer);

// ---- Sources and routes

// The address to send from, with its interface; null when there is none. `iface` may be null
// unless the destination is link-local. The record is good as long as the lock is held.
const ip6_inaddr* ip6_find_route_if(const ip6_addr& destination, net_if* iface);

struct ip6_route {
    net_if* iface;
    ip6_addr destination;
    std::uint32_t prefix_length;
    ip6_addr next_hop;  // unspecified: the destination is on the link
    std::uint32_t metrics[2];
    bool in_use;
    std::uint32_t module = 0;  // as that of an `ip_route`
};
const ip6_route* ip6_find_if_by_prefix(const ip6_addr& address);  // the first that covers it
// 0 or -1. A route of that interface to the same prefix is replaced.
int ip6_route_add(const ip6_route& route);
int ip6_route_del(const net_if* iface, const ip6_addr& destination, std::uint32_t prefix_length);
// A prefix of our own on that interface. 0 or -1.
int ip6_prefix_add(net_if* iface, const ip6_addr& prefix, std::uint32_t length,
                   std::uint32_t valid_s, std::uint32_t preferred_s, std::uint32_t module = 0);
void ip6_route_end(std::uint32_t module);  // of its routes and prefixes

int ip6_send_router_solicit(net_if* iface);

// ---- The pass-through between the tethered host and the link of its data call

// On: "ecm5" is up. Off: it is down, and the host's link address is forgotten.
void ip6_ecm_bridge_enable(bool on);
// Whether the host has a data call, and on which link. Without one its packets are dropped.
void ip6_ecm_bridge_set_rmnet(bool on, int link_index = 0);
bool ip6_ecm_bridge_is_on();
void ip6_ecm_bridge_forget();   // the host's addresses and the network's prefix
int ip6_ecm_withdraw_prefix();  // tells the host that the prefix ends

// ---- For the start-up and its tasks

int ip6_init();
void ip6_if_defaults(net_if* iface);
int ip6_rcv(net_pkt* packet);

namespace net {

// The interface for a link-local destination; 0 is the first. Null when there is none.
net_if* interface_of_scope(std::uint32_t scope_index);
// Where a destination beyond the link is reached: by the routes, else the first interface with a
// default router, else the first. Null without any IPv6 interface.
net_if* interface_for(const ip6_addr& destination);
std::span<const ip6_route> routes6();
// Drops the datagrams whose time is over. Whether some are still incomplete.
bool age_fragments6();
// Runs the timer of neighbour discovery. Whether an answer is still awaited.
bool age_neighbours();

}  // namespace net
