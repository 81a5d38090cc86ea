// What UDP, TCP and raw sockets ask of IP, the same for both families. Under the stack lock.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/socket/socket.h"

namespace sock {

// A received packet, from its IP header on, and where that says it is from and for.
struct Arrival {
    net_pkt* packet;
    Address source, destination;
    std::uint32_t offset;  // of the protocol's own header

    static Arrival v4(net_pkt* packet);
    static Arrival v6(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset);

    bool is_broadcast() const;  // to everybody, or to the receiving interface's network
};

constexpr std::uint32_t ip_header_size(Family family) {
    return family == kInet ? net::Ip4Header::kSize : net::Ip6Header::kSize;
}

net_if* interface_with(const Address& own);  // null when the address is none of ours

// Where the socket, which may be null, would send to that destination from. Nothing without a
// route, or when the interface has no address.
std::optional<Address> source_for(const net_sock* so, const Address& destination);

// 0, or why the socket cannot be bound to that address of its family.
int check_local_address(const net_sock* so, const Address& address);

// A number from `first` to `last` that `is_free` accepts. Nothing after 100 draws: the source of
// random numbers gives 0 for as long as it fails.
template <typename IsFree>
std::optional<std::uint16_t> draw_free(std::uint32_t first, std::uint32_t last, IsFree is_free,
                                       std::uint32_t (*draw)() = net::random_word) {
    constexpr int kMostDraws = 100;
    for (int i = 0; i < kMostDraws; ++i) {
        const std::uint16_t drawn = first + draw() % (last - first + 1);
        if (is_free(drawn)) return drawn;
    }
    return std::nullopt;
}

// The same for a local port, which must not be one of NAT's either. Should a tethered host have
// taken the dynamic ones, one of the few below NAT's is left.
template <typename IsFree>
std::optional<std::uint16_t> draw_port(IsFree is_free, std::uint32_t (*draw)() = net::random_word) {
    constexpr std::uint16_t kFirstUnreserved = 1024, kFirstDynamic = 49152;
    bool has_met_nat = false;
    const auto suits = [&](std::uint16_t port) {
        const bool is_nats =
            net::hooks.nat_holds_port != nullptr && net::hooks.nat_holds_port(port);
        has_met_nat |= is_nats;
        return !is_nats && is_free(port);
    };
    const auto drawn = draw_free(kFirstDynamic, UINT16_MAX, suits, draw);
    return drawn || !has_met_nat ? drawn
                                 : draw_free(kFirstUnreserved, net::kFirstNatPort - 1, suits);
}

// Over the pseudo-header and the packet from `offset` on; 0 when a right checksum was summed.
std::uint16_t checksum(const Address& source, const Address& destination, std::uint8_t protocol,
                       const net_pkt* packet, std::uint32_t offset = 0);

// Lets the socket's options, if any, travel with the packet.
void attach_options(const net_sock* so, net_pkt* packet);

// Takes the packet, which begins with the protocol's header. 0, or a negative result of port.h.
int send_ip(std::uint8_t protocol, const Address& source, const Address& destination,
            net_pkt* packet);

// What an ICMP error says about something that we sent.
struct Complaint {
    enum class Kind { kPortClosed, kProtocolUnknown, kUnreachable, kOther };

    explicit Complaint(const net::TransportError& error);

    Kind kind;
    Endpoint local, remote;
};

}  // namespace sock
