// Raw endpoints of both families: they get the packets of protocols that the stack does not serve
// itself, or, with protocol 255, everything for one local address, in place of the stack or beside
// it.
//
// Open and close take the stack lock themselves; the rest is called under it.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/protocols.h"

namespace net {

inline constexpr std::uint8_t kAnyProtocol = 0;
inline constexpr std::uint8_t kCaptureAll = 255;

}  // namespace net

// The packet begins with its IP header. 0: the callee has taken it. The stack lock is released
// around the call, so the owner may have been closed meanwhile: look it up before using it.
using ip_raw_callback = int (*)(net_pkt* packet, void* owner);

// A source whose packets a capturing endpoint leaves to the stack. From `net_calloc`.
struct ip_raw_source {
    ip_raw_source* next;
    ip_addr address;
    ip6_addr address6;
};

// Its owner may change the addresses and the list. An address of zeros matches any.
struct ip_raw_ep {
    ip_raw_ep* next;
    ip_addr local, remote;
    ip6_addr local6, remote6;
    ip_raw_callback callback;
    void* owner;
    int family;
    std::uint8_t protocol;
    std::uint32_t serial;         // rises with each endpoint
    bool gets_copies;             // of everything, so that the stack has the packets as well
    ip_raw_source* pass_through;  // freed with the endpoint
};

// Null without memory.
ip_raw_ep* ip_raw_open(std::uint8_t protocol, ip_addr local, ip_addr remote,
                       ip_raw_callback callback, void* owner);
ip_raw_ep* ip6_raw_open(std::uint8_t protocol, const ip6_addr* local, const ip6_addr* remote,
                        ip_raw_callback callback, void* owner);
void ip_raw_close(ip_raw_ep* endpoint);
ip_raw_ep* ip_raw_find(const void* owner);                               // null when it has none
void ip_raw_set_pass_through(ip_raw_ep* endpoint, ip_raw_source* list);  // frees the old list

// ---- Output, with packets of `ip_pkt_alloc` and `ip6_pkt_alloc`. These take the packet.

// With the endpoint's protocol and local address, or the packet's own header. `kNoInterface` when
// none is up for 255.255.255.255; else as `ip_send`.
int ip_raw_write(const ip_raw_ep* endpoint, net_pkt* packet, ip_addr destination,
                 bool header_included);
// `kNoSource` when there is no address to send from; else as `ip6_send`.
int ip6_raw_send(net_pkt* packet, const ip6_addr& destination, std::uint8_t next_header,
                 std::uint32_t scope_index);
int ip6_raw_send_hdrincl(net_pkt* packet);

// ---- Input. The last callback's result; with `kNotTaken` the packet is still the caller's.

int ip_raw_input(net_pkt* packet);
int ip6_raw_input(net_pkt* packet, std::uint8_t next_header);

// For the endpoints that get copies, before anybody else has the packet.
void ip_raw_copy(const net_pkt* packet);
void ip6_raw_copy(const net_pkt* packet);

// Whether a capturing endpoint wants this packet before the stack sees it.
bool ip_raw_captures(const net_pkt* packet);
bool ip6_raw_captures(const net_pkt* packet);
