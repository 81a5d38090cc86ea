// Ports over datagram sockets of the message router. One thread receives for all of them.
#pragma once

#include "core/services/diag/diagcomm/io.h"

inline constexpr int kDiagSocketNoPlace = -10;  // six ports have been opened

// 0, or a negative result. A client waits for its server without limit.
int diagcomm_socket_open(diagcomm_io_conn& port);
bool diagcomm_socket_probe(const diagcomm_io_conn& port);  // is its server there within 5 s?

// With the port's mutex held.
int diagcomm_io_udp_send(diagcomm_io_conn& port, const void* data, std::uint32_t length);
void diagcomm_socket_close(diagcomm_io_conn& port);
