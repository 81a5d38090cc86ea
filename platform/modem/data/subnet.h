// The addresses behind a link: 10.0.N.0/24 and 2001:db8:0:N::/64.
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
    std::uint8_t turn = 0;  // each data call brings the module the next address

    constexpr Ipv4Address ipv4(std::uint8_t host) const { return {10, 0, number, host}; }
    constexpr Ipv6Address ipv6(std::uint8_t host) const {
        Ipv6Address address{0x20, 0x01, 0x0D, 0xB8};
        address[7] = number;
        address[15] = host;
        return address;
    }
    constexpr Ipv4Address module4() const { return ipv4(kModuleHost + turn); }
    constexpr Ipv6Address module6() const { return ipv6(kModuleHost6 + turn); }
    constexpr std::uint8_t name_server() const { return kNameServerHost + turn % 2; }

    // Whether it drops what comes from there. Hosts behind the module choose IPv6 addresses of
    // their own, which have more than a last part.
    constexpr bool refuses(const Ipv4Address& source) const { return source != module4(); }
    constexpr bool refuses(const Ipv6Address& source) const {
        return source == ipv6(source.back()) && source != module6();
    }
};

constexpr Subnet subnet_of_link(unsigned link, unsigned calls_before = 0) {
    constexpr unsigned kTurns = 200;
    return {static_cast<std::uint8_t>(2 + link), static_cast<std::uint8_t>(calls_before % kTurns)};
}
inline constexpr Subnet kUsbSubnet{9};
// No link's. Its gateway is this computer for all of them, as a server in the Internet is.
inline constexpr Subnet kInternet{0};

}  // namespace modem
