// Between the sources of this folder.
#pragma once

#include "dataservices/netservice/ipv4/ipv4.h"

// These packets begin with their checked header.
int ip_demux(net_pkt* packet);
int icmp_input(net_pkt* packet);
int arp_resolve_send(net_pkt* packet, ip_addr next_hop);

namespace net {

int reassemble(net_pkt* packet, const Ip4Header& header);
bool create_route_table();

inline bool exceeds_mtu(const net_pkt* packet) {
    return packet->total_length + packet->iface->link_header > packet->iface->mtu;
}

}  // namespace net

// For a log line with "%u.%u.%u.%u".
#define NET_OCTETS(a) net::octet(a, 0), net::octet(a, 1), net::octet(a, 2), net::octet(a, 3)
