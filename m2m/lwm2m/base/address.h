// A peer's address, as the transport hands it to the core.
#pragma once

#include <cstdint>

namespace lwm2m {

enum AddressFamily : std::uint16_t {
    kIpv4 = 2,
    kIpv6 = 10,
};

// Has no padding, and unused bytes are zero: two records can be compared byte by byte.
struct Address {
    std::uint32_t size = 28;  // of the four fields that follow, and `unused`
    std::uint16_t family = 0;
    std::uint8_t port[2] = {};  // in network order, like the addresses
    std::uint8_t ipv4[4] = {};
    std::uint8_t ipv6[16] = {};
    std::uint8_t unused[4] = {};
    std::uint32_t secure = 0;

    static Address of_ipv4(const std::uint8_t (&address)[4], std::uint16_t port, bool secure);
    static Address of_ipv6(const std::uint8_t (&address)[16], std::uint16_t port, bool secure);
    std::uint16_t host_port() const { return static_cast<std::uint16_t>(port[0] << 8 | port[1]); }
    bool operator==(const Address&) const = default;
};
static_assert(sizeof(Address) == 36);

}  // namespace lwm2m

// By address, then port: 0 when they are the same. -1 also for different or unknown families.
int Lwm2mCore_AddressOrder(const lwm2m::Address* a, const lwm2m::Address* b);
