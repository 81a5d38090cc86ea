// Everything that the IP stack calls upward. `image/` (or a test) fills the table before
// `data_nichestackinit`. An empty entry is skipped and is no failure: a packet for it is freed, a
// request answers -1.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"
#include "dataservices/netservice/port/protocols.h"

namespace net {

// An error message of ICMP or ICMPv6, with what it quotes of the packet that we sent.
struct TransportError {
    int family;  // `kIpv4` or `kIpv6`: which numbers and addresses count
    std::uint8_t type;
    std::uint8_t code;
    std::uint8_t protocol;
    ip_addr local, remote;
    ip6_addr local6, remote6;
    std::uint16_t local_port, remote_port;  // in host order
    std::uint32_t sequence;                 // the word behind the ports
};

struct TcpSettings {
    std::uint32_t segment_lifetime;  // in half-seconds
    std::int32_t parameters[4];
};

// The USB network function's side of the cable.
using EcmReceive = void (*)(void* frame, std::uint32_t length);
using EcmReceiveDone = void (*)(void* frame);
using EcmTransmit = void (*)(void* data, void* packet, std::uint32_t length);
using EcmTransmitDone = void (*)(void* packet);  // for every frame, also one that was not sent

// Input runs in `netmain` under the stack lock, which is held once. The packet begins with its IP
// header, which lies in the first buffer; it has the length that the header gives, and may be a
// chain. It is the callee's, unless that returns `kNotTaken` and has left it as it was.
using Ip4Input = int (*)(net_pkt* packet);
// `offset` is where the protocol's own header begins, behind the extension headers.
using Ip6Input = int (*)(net_pkt* packet, const Ip6Header& header, std::uint32_t offset);

// NAT draws its public ports from here on.
inline constexpr std::uint16_t kFirstNatPort = 1054;

struct Hooks {
    // ---- Sockets
    Ip4Input tcp_input;  // checks the checksum itself
    Ip4Input udp_input;
    Ip6Input tcp6_input;  // the checksum is right
    Ip6Input udp6_input;
    void (*transport_error)(const TransportError& error);  // under the stack lock
    int (*tcp_start)(const TcpSettings& settings);         // 0, here and in every start below
    // The steps are called without a lock, and say whether there is still something to time.
    bool (*tcp_tick)();  // every 10 ms, once `Signal::kTcpTick` was woken
    int (*socket_tables)(std::uint32_t sockets);
    int (*dns_start)();
    bool (*dns_tick)();  // every second, once `Signal::kDnsTick` was woken
    kron_dxi_handler socket_requests;
    kron_dxi_handler dns_requests;
    // Whether a socket, a server or a name query of ours has that port, or a ping that identifier.
    // Under the stack lock.
    bool (*holds_port)(std::uint8_t protocol, std::uint16_t port);
    std::uint32_t (*random)();

    // ---- TLS and HTTP
    int (*ssl_init)();
    void (*install_udp_rx_hook)();
    kron_dxi_handler ssl_requests;
    kron_dxi_handler ssl_buffer_requests;  // 66211 to 66213
    int (*httpc_init)();

    // ---- Tethering
    // Under the stack lock. 0: the packet is gone. 1: it goes on, or, when `*count` was set, that
    // many packets do in its place, linked by `next` from `*list`.
    int (*nat_input)(net_pkt* packet, net_pkt** list, int* count);
    void (*nat_age)();  // every second under the stack lock, once `Signal::kArpNatTick` was woken
    int (*nat_busy)();  // not 0 while there is something to age
    void (*nat_db_clear)();
    bool (*nat_holds_port)(std::uint16_t port);  // under the stack lock
    bool (*dhcp_open)();  // the server's endpoint; false when it cannot be opened
    void (*dhcp_close)();
    // Who has asked or answered the module by ARP. Under the stack lock.
    void (*neighbour_seen)(ip_addr address, const MacAddress& mac);
    int (*dns_proxy_start)();
    void (*dns_proxy_task)();  // each time that `Signal::kDnsProxy` is woken
    // Not 0 when it is done.
    int (*ecm_register)(EcmReceive receive, EcmReceiveDone* receive_done, EcmTransmit* transmit,
                        EcmTransmitDone transmit_done);

    // ---- The stack's own upper floors; its start-up fills these.
    Ip4Input raw_input;
    int (*raw6_input)(net_pkt* packet, std::uint8_t next_header);
    // The packet begins with its IP header, and is the callee's.
    int (*echo_reply_input)(net_pkt* packet, std::uint32_t offset);
};
extern Hooks hooks;

inline std::uint32_t random_word() { return hooks.random != nullptr ? hooks.random() : 0; }

// A random word that is neither 0 nor taken. 0 after 100 draws: a source that fails gives only 0.
template <class IsTaken>
std::uint32_t draw_handle(IsTaken is_taken) {
    for (int draws = 0; draws < 100; ++draws) {
        const std::uint32_t drawn = random_word();
        if (drawn != 0 && !is_taken(drawn)) return drawn;
    }
    return 0;
}

}  // namespace net
