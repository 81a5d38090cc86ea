// Address and port translation between the tethered host's network (the inside) and a data call
// (the outside). It sees every IPv4 packet before routing, and sends on what it translates.
//
//     nat.cpp        which way a packet goes, and its sending
//     table.cpp      the mappings, their ports and their ageing
//     datagram.cpp   changes to a packet, with its checksums
//     tcp.cpp        the state of a connection, and FTP's addresses in its text
//     fragments.cpp  fragments that wait for the first one, which has the ports
#pragma once

#include <cstdint>

#include "platform/packets/packets.h"

// These take the stack lock themselves.

// Takes the addresses that the two interfaces have now. Another outside one ends all mappings, and
// switching off clears everything.
void nat_config_ifaces(bool enable, int inside_index, int outside_index);
// For the time without a data call. The next one may bring the same address.
void nat_pause();
// The DMZ host gets what comes from outside and is neither a mapping's nor the module's own.
void nat_set_config(ip_addr dmz_host, bool is_on);
void nat_db_clear();  // and switches off; the DMZ host stays

struct nat_statistics {
    std::uint32_t entries;  // at present
    std::uint32_t packets_out, packets_in;
    std::uint64_t bytes_out, bytes_in;
    std::uint32_t retransmissions, not_ipv4, aimed_inside, no_memory;
    std::uint32_t fragments_dropped, bad_ftp;
};
nat_statistics nat_stats_get();

// ---- For the stack's table of hooks, which describes them

int nat_input(net_pkt* packet, net_pkt** list, int* count);
void nat_age();
int nat_busy();
bool nat_holds_port(std::uint16_t port);

void nat_enter_hooks();
