// The addresses behind a link: 10.0.N.0/24 and fd00:0:0:N::/64.
#pragma once

#include <array>
#include <cstdint>

namespace modem {

using Ipv4Address = std::array<std::uint8_t, 4>;
using Ipv6Address = std::array<std::uint8_t, 16>;

// Last parts of the addresses.
inline constexpr std::uint8_t kGatewayHost = 2;  // leads to the loopback of this computer
inline constexpr std::uint8_t kNameServerHost = 3;
inline constexpr std::uint8_t kModuleHost = 15;
inline constexpr std::uint8_t kModuleHost6 = 0x15;

inline constexpr std::uint8_t kPrefixLength6 = 64;

struct Subnet {
    std::uint8_t number;

    constexpr Ipv4Address ipv4(std::uint8_t host) const { return {10, 0, number, host}; }
    constexpr Ipv6Address ipv6(std::uint8_t host) const {
        Ipv6Address address{0xFD};
        address[7] = number;
        address[15] = host;
        return address;
    }
};

constexpr Subnet subnet_of_link(unsigned link) { return {static_cast<std::uint8_t>(2 + link)}; }
inline constexpr Subnet kUsbSubnet{9};

}  // namespace modem
