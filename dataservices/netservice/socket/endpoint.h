// One end of a conversation in either family, so that the protocols are written once for both.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "dataservices/netservice/port/protocols.h"
#include "dataservices/netservice/socket/dxi_socket.h"

namespace sock {

struct Address {
    Family family = kInet;
    std::array<std::uint8_t, 16> bytes = {};  // network order; IPv4 takes the first four

    static Address v4(ip_addr address);
    static Address v6(const ip6_addr& address) { return {kInet6, address.bytes}; }

    ip_addr four() const;
    ip6_addr six() const { return {bytes}; }
    std::span<const std::uint8_t> used() const {
        return {bytes.data(), family == kInet ? 4u : 16u};
    }
    bool any() const { return bytes == decltype(bytes){}; }
    bool multicast() const { return family == kInet ? bytes[0] >> 4 == 0xE : bytes[0] == 0xFF; }
    bool link_local() const { return family == kInet6 && bytes[0] == 0xFE && bytes[1] == 0x80; }
    bool limited_broadcast() const { return family == kInet && four() == net::kBroadcast; }

    bool operator==(const Address&) const = default;
};

struct Endpoint {
    Address address;
    std::uint16_t port = 0;  // host order

    bool operator==(const Endpoint&) const = default;
};

constexpr std::uint32_t sockaddr_size(Family family) {
    return family == kInet ? sizeof(dxi_sockaddr_in) : sizeof(dxi_sockaddr_in6);
}

// Reads the bytes as a socket address of that family, whatever their family field says. Nothing
// when they have another size.
std::optional<Endpoint> read_sockaddr(Family family, std::span<const std::uint8_t> bytes);
// The family field; 0 when there is none.
std::uint16_t sockaddr_family(std::span<const std::uint8_t> bytes);
// `out` has room for `sockaddr_size`, which is the result.
std::uint32_t write_sockaddr(const Endpoint& endpoint, std::uint8_t* out, std::uint32_t scope = 0);

// ---- Who has not answered (silence.cpp). A look-up names such an address behind a name's others,
// so whoever tries again reaches the next one. Any thread may call.

void note_silence(const Address& peer);
std::uint64_t last_silence(const Address& peer);  // `net::long_ticks`; 0: none is known

}  // namespace sock
