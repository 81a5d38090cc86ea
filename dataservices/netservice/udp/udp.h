// UDP for both families, and raw sockets. Sockets get here through the protocol switch; the
// firmware's own servers open a connection with an upcall.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/socket/socket.h"

struct udp_pseudo_header {
    sock::Endpoint source, destination;
};

// Runs in `netmain`. The packet holds the payload, and knows the interface. 0: the callee has taken
// it; else it is dropped. A socket's upcall has the stack lock held, any other has not.
using udp_upcall = int (*)(net_pkt* packet, void* user, const udp_pseudo_header& header);

// A port of 0 and an address of zeros match any. Ports are in host order, here and below.
struct udp_conn {
    udp_conn* next;
    sock::Endpoint local, foreign;
    udp_upcall upcall;
    void* user;
    bool of_socket;              // `user` is the socket
    bool marked;                 // the multicast datagram at hand is still to be given to it
    bool follows_route = false;  // connecting has chosen the local address
    std::uint8_t context = 0;    // with whose address it moves; 0: none's
};

// Null without memory, and when there is such a connection already. They take the stack lock.
udp_conn* udp_open(ip_addr foreign, std::uint16_t foreign_port, std::uint16_t local_port,
                   udp_upcall upcall, void* user);
udp_conn* udp6_open(const ip6_addr* local, std::uint16_t foreign_port, std::uint16_t local_port,
                    udp_upcall upcall, void* user);
void udp_close(udp_conn* connection);

// A payload of `length` bytes, still to be written, with room for the headers. Null without a
// buffer.
net_pkt* udp_alloc(std::uint32_t length, std::uint32_t option_length = 0);
net_pkt* udp6_alloc(std::uint32_t length);
std::uint32_t udp_max_payload(sock::Family family);

// These take the stack lock, and the packet also when they fail. 0 or a negative result of port.h.
// Over IPv4 the destination is the packet's `foreign_host`. Its `iface` may name the interface to
// send from, and must for 255.255.255.255. A scope index counts the interfaces from 1.
int udp_send(std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet);
int udp6_send(const ip6_addr& destination, std::uint32_t scope_index, std::uint16_t foreign_port,
              std::uint16_t local_port, net_pkt* packet);
// -1 when that interface, counted from 0, has no address of the family.
int udp_send_on_if(std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet,
                   int interface_index);
int udp6_send_on_if(const ip6_addr& destination, std::uint32_t scope_index,
                    std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet,
                    int interface_index);

// The upcall of sockets, for both families: queues the datagram on the socket `so`.
int udp_sock_input(net_pkt* packet, void* so, const udp_pseudo_header& header);
// Takes its place for the sockets that are made afterwards: the TLS layer's.
extern udp_upcall udp_rx_hook;

// The DNS client's: it sees every datagram from port 53 first, under the stack lock, and takes it
// unless it answers `kUdpNotAwaited`.
inline constexpr int kUdpNotAwaited = 2;
extern int (*udp_dns_hook)(net_pkt* packet, const udp_pseudo_header& header);

// Whether a datagram socket can send nothing more, unless its address should come back: that has
// gone with its data call, and it takes no other. Under the stack lock.
bool udp_is_stranded(const net_sock* so);

bool udp_port_in_use(std::uint16_t local_port);  // under the stack lock

// For the module layer, which counts its data contexts from 1. A datagram socket that is bound to a
// context's address moves with it, until it is bound again.
void udp_follow_context(int s, std::uint8_t context);
void udp_move_context(std::uint8_t context, const sock::Address& address);

struct udp_statistics {
    std::uint32_t udpInDatagrams, udpNoPorts, udpInErrors, udpOutDatagrams;  // RFC 1213
    std::uint32_t too_short, bad_length, bad_checksum, without_checksum;
    std::uint32_t broadcasts_in, multicasts_in, groups_not_taken, for_dns_client;
    std::uint32_t refused_by_upcall, without_upcall, copies_failed;
    std::uint32_t out_no_source, out_no_buffer, out_failed;
    std::uint32_t complaints_delivered, complaints_ignored;
};
static_assert(sizeof(udp_statistics) == 20 * 4);
udp_statistics udp_stats_get();

// ---- For the stack's table of hooks and the protocol switch

int udp_input(net_pkt* packet);
int udp6_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset);
void udp_notify(const net::TransportError& error);

extern const protosw udp_protocol, rawip_protocol;
