#include "m2m/lwm2m/base/address.h"

#include <algorithm>
#include <cstring>

#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/trace.h"

TRACE_SOURCE("lwm2m_util_appfield", TC_LWM2M);

using namespace lwm2m;

namespace {

Address without_host(AddressFamily family, std::uint16_t port, bool secure) {
    return {.family = family,
            .port = {static_cast<std::uint8_t>(port >> 8), static_cast<std::uint8_t>(port)},
            .secure = secure};
}

}  // namespace

Address Address::of_ipv4(const std::uint8_t (&address)[4], std::uint16_t port, bool secure) {
    Address made = without_host(kIpv4, port, secure);
    std::ranges::copy(address, made.ipv4);
    return made;
}

Address Address::of_ipv6(const std::uint8_t (&address)[16], std::uint16_t port, bool secure) {
    Address made = without_host(kIpv6, port, secure);
    std::ranges::copy(address, made.ipv6);
    return made;
}

int Lwm2mCore_AddressOrder(const Address* a, const Address* b) {
    if (a == nullptr || b == nullptr || a->family != b->family) return kFailed;
    if (a->family != kIpv4 && a->family != kIpv6) {
        AGENT_TRACE(ERROR, "Unsupported address family: %d\n", a->family);
        return kFailed;
    }
    int order = a->family == kIpv4 ? std::memcmp(a->ipv4, b->ipv4, sizeof a->ipv4)
                                   : std::memcmp(a->ipv6, b->ipv6, sizeof a->ipv6);
    if (order == 0) order = a->host_port() - b->host_port();
    return std::clamp(order, -1, 1);
}
