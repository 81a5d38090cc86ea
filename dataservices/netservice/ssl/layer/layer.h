// Objects and connections, and the glue between a socket and the kit. Clients use
// requests/dxi_ssl.h, which also says what the `SSL_` calls do.
//
// The way through this folder: context.cpp makes and finds objects and connections, credentials.cpp
// and configure.cpp prepare them, handshake.cpp binds a socket and waits. What the socket receives
// enters at hooks.cpp, goes through engine.cpp, and comes out as plaintext in the packets that
// brought it (spares.cpp). transfer.cpp reads and writes; sessions.cpp keeps what can be resumed.
#pragma once

#include <cstdint>

#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/ssl/ssl.h"
#include "dataservices/netservice/udp/udp.h"

// 0 or -1. A second call ends all objects and connections.
int SSL_init();

ssl_obj_hndl SSL_obj_new(std::uint32_t role);
int SSL_obj_free(ssl_obj_hndl object);
int SSL_cert_load(ssl_obj_hndl object, std::uint8_t type, const char* name);
int SSL_cert_load_get_identifier(ssl_obj_hndl object, ssl_identifier* identifier, const char* name);
bool SSL_obj_holds(ssl_obj_hndl object, std::uint8_t type);

ssl_con_hndl SSL_con_new(ssl_obj_hndl object, std::uint8_t protocol);
int SSL_configure(ssl_con_hndl connection, const ssl_config* config);
int SSL_set_extended_option(ssl_con_hndl connection, std::uint8_t option, const void* value,
                            std::uint32_t length);
int SSL_expect_host(ssl_con_hndl connection, const char* host);
int SSL_fd_set(ssl_con_hndl connection, int s);
int SSL_connect(ssl_con_hndl connection);
// The same for TLS without the wait: `kInProgress` until the handshake has ended.
int SSL_connect_step(ssl_con_hndl connection);
int SSL_accept(ssl_con_hndl connection);
int SSL_read(ssl_con_hndl connection, void* buffer, int length);
int SSL_write(ssl_con_hndl connection, const void* data, std::uint32_t length);
int SSL_shutdown(ssl_con_hndl connection);
bool SSL_got_close_notify(ssl_con_hndl connection);
bool SSL_take_end(ssl_con_hndl connection);
int SSL_last_result(ssl_con_hndl connection);  // of what it has received last

// ---- The stack's hooks. They take what they are given, also for a socket without a connection.

// Not 0: something was delivered, or the connection has failed. Under the stack lock, as the next
// two.
int ssl_tcp_rx_hook(net_sock* so, mbuf* chain);
std::uint32_t ssl_tcp_rcv_space(const net_sock* so);
void ssl_sock_closed(net_sock* so);
int ssl_udp_rx_hook(net_pkt* datagram, void* so, const udp_pseudo_header& source);
int ssl_nonip_rx_hook(net_pkt* datagram, net_sock* so);
