// Addresses of IPv4 and IPv6, for the firmware and for customer modules.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

using ip_addr = std::uint32_t;  // in network order: the first byte of the address is the low byte

struct ip6_addr {
    // In network order, as in a packet, so the predicates below read the leading bits straight
    // from the first two bytes.
    std::array<std::uint8_t, 16> bytes;

    bool operator==(const ip6_addr&) const = default;
    constexpr bool is_unspecified() const { return *this == ip6_addr{}; }
    constexpr bool is_multicast() const { return bytes[0] == 0xFF; }
    // Only the top two bits of the second byte count, so fe80 to febf match and fec0 does not.
    constexpr bool is_link_local() const { return bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80; }
    constexpr bool is_global() const { return (bytes[0] & 0xE0) == 0x20; }        // 2000::/3
    constexpr bool is_unique_local() const { return (bytes[0] & 0xFE) == 0xFC; }  // fc00::/7
};
static_assert(sizeof(ip6_addr) == 16);

namespace net {

// Address families, in the stack's own numbering.
inline constexpr int kIpv4 = 2;
inline constexpr int kIpv6 = 3;

// ipv4 puts the first byte of the address in the low byte, which is network order in memory only
// on a little-endian machine.
static_assert(std::endian::native == std::endian::little);
constexpr ip_addr ipv4(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
    return a | b << 8 | c << 16 | static_cast<ip_addr>(d) << 24;
}
// Shifts first, then masks. The index runs from 0 to 3, as 4 would shift by the full width.
constexpr unsigned octet(ip_addr address, unsigned index) { return address >> 8 * index & 0xFF; }
// Tests the low byte, so first bytes from 224 to 239 match.
constexpr bool is_multicast(ip_addr address) { return (address & 0xF0) == 0xE0; }
constexpr bool is_loopback(ip_addr address) { return octet(address, 0) == 127; }
inline constexpr ip_addr kBroadcast = 0xFFFFFFFF;
inline constexpr ip_addr kLoopback = ipv4(127, 0, 0, 1);
inline constexpr ip_addr kAllHosts = ipv4(224, 0, 0, 1);

constexpr ip6_addr ipv6(const std::array<std::uint16_t, 8>& groups) {
    ip6_addr address{};
    for (unsigned i = 0; i < groups.size(); ++i) {
        address.bytes[2 * i] = static_cast<std::uint8_t>(groups[i] >> 8);
        address.bytes[2 * i + 1] = static_cast<std::uint8_t>(groups[i]);
    }
    return address;
}
inline constexpr ip6_addr kLoopback6 = ipv6({0, 0, 0, 0, 0, 0, 0, 1});
inline constexpr ip6_addr kAllNodes = ipv6({0xFF02, 0, 0, 0, 0, 0, 0, 1});
inline constexpr ip6_addr kAllRouters = ipv6({0xFF02, 0, 0, 0, 0, 0, 0, 2});

}  // namespace net
