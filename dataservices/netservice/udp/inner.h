// What the files of UDP share. Under the stack lock.
#pragma once

#include "dataservices/netservice/socket/transport.h"
#include "dataservices/netservice/udp/udp.h"

namespace udp {

inline constexpr std::uint32_t kHeaderSize = 8;

extern udp_conn* connections;  // in the order of their opening
extern udp_statistics stats;

udp_conn* add_connection(const udp_conn& connection);  // null without memory

// Takes the packet, which holds the payload. A source address of zeros is chosen here, for that
// socket, which may be null.
int output(const net_sock* so, sock::Endpoint from, const sock::Endpoint& to, net_pkt* packet);

}  // namespace udp
