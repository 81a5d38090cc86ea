// TCP for both families. Sockets get here through the protocol switch.
//
// The way through this folder: requests.cpp and options.cpp serve the socket layer. A segment is
// read by segment.cpp, finds its control block in connections.cpp and is worked off by input.cpp,
// whose data goes through receive.cpp to the socket and whose acknowledgments through acks.cpp.
// output.cpp decides what to send; timers.cpp acts when nothing comes. All under the stack lock.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/socket/socket.h"

struct tcp_mib_counters {  // the tcp group of RFC 1213
    std::int32_t tcpRtoAlgorithm, tcpRtoMin, tcpRtoMax, tcpMaxConn;
    std::uint32_t tcpActiveOpens, tcpPassiveOpens, tcpAttemptFails, tcpEstabResets, tcpCurrEstab;
    std::uint32_t tcpInSegs, tcpOutSegs, tcpRetransSegs, tcpConnTable, tcpInErrs, tcpOutRsts;
};
static_assert(sizeof(tcp_mib_counters) == 15 * 4);

struct tcp_statistics {
    // Connections
    std::uint32_t established, dropped, closed, backlog_full;
    // Timers
    std::uint32_t round_trips_measured, delayed_acks, retransmission_timeouts, persist_timeouts;
    std::uint32_t keepalive_probes, timed_out;
    // Sent
    std::uint32_t data_sent, bytes_sent, bytes_sent_again, acks_sent, window_probes;
    std::uint32_t fast_retransmissions, holes_filled, out_of_buffers;
    // Received
    std::uint32_t too_short, bad_offset, bad_options, bad_checksum, without_connection;
    std::uint32_t predicted_acks, predicted_data, bytes_received, bytes_acknowledged;
    std::uint32_t duplicates, out_of_order, beyond_window, after_close, refused_for_buffers;
    std::uint32_t duplicate_acks, acks_too_high, window_updates;
    std::uint32_t complaints_delivered, complaints_ignored;
    std::uint32_t spare[33];
};
static_assert(sizeof(tcp_statistics) == 70 * 4);

bool tcp_port_in_use(std::uint16_t local_port);  // under the stack lock

tcp_mib_counters tcp_mib_get();
tcp_statistics tcp_stats_get();

// ---- For the stack's table of hooks and the protocol switch

int tcp_start(const net::TcpSettings& settings);
int tcp_input(net_pkt* packet);
int tcp6_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset);
void tcp_notify(const net::TransportError& error);
bool tcp_tick();  // whether some connection still has to be timed

extern const protosw tcp_protocol;
