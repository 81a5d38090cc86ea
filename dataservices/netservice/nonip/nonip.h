// Sockets for data without IP. The data call is the client's own, made with the DSS service:
//
//     const int s = dxi_socket(sock::kNonIp, sock::kNonIpData, 0);
//     dxi_setsockopt(s, -1, sock::kNonIpHandle, &call, sizeof call);
//     dxi_send(s, data, length, 0);  // and `dxi_recv`, a datagram at a time
#pragma once

#include "dataservices/netservice/socket/socket.h"

// For `net_proto_register`. A send waits for the modem's answer.
extern const protosw nonip_protocol;

// Queues a received datagram for the socket's reader and takes it: 0. Else `sock::kNoBuffers`, and
// it stays the caller's.
int nonip_soinput(net_pkt* packet, net_sock* so);
