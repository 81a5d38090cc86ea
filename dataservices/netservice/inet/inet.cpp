#include "dataservices/netservice/inet/inet.h"

#include "dataservices/netservice/dns/dns.h"
#include "dataservices/netservice/ping/ping.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/tcp/tcp.h"
#include "dataservices/netservice/udp/udp.h"

namespace net {
namespace {

void pass_on(const TransportError& error) {
    if (error.protocol == kTcp) tcp_notify(error);
    if (error.protocol == kUdp) udp_notify(error);
}

bool holds_port(std::uint8_t protocol, std::uint16_t port) {
    if (protocol == kIcmp) return ping_holds_id(port);
    return protocol == kTcp ? tcp_port_in_use(port)
                            : udp_port_in_use(port) || dns_port_in_use(port);
}

}  // namespace

void connect_sockets() {
    net_proto_register(tcp_protocol);
    net_proto_register(udp_protocol);
    net_proto_register(rawip_protocol);

    hooks.tcp_input = tcp_input;
    hooks.udp_input = udp_input;
    hooks.tcp6_input = tcp6_input;
    hooks.udp6_input = udp6_input;
    hooks.transport_error = pass_on;
    hooks.holds_port = holds_port;
    hooks.tcp_start = tcp_start;
    hooks.tcp_tick = tcp_tick;
    hooks.socket_tables = net_sock_tables_init;
    hooks.socket_requests = dxi_socket_dispatch;
    hooks.dns_start = dnsc_start;
    hooks.dns_tick = dns_cleanup;
    hooks.dns_requests = dxi_dns_dispatch;
}

}  // namespace net
