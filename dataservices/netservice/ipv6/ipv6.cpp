// The start of IPv6, and what it keeps for all interfaces and for each.
#include <algorithm>

#include "dataservices/netservice/ipv6/inner.h"

namespace ip6 {

Parameters parameters;

namespace {

constexpr ip6_addr kBuiltInLinkLocal = net::ipv6({0xFE80, 0, 0, 0, 0, 0, 0, 1});
constexpr ip6_addr kAllSiteRouters = net::ipv6({0xFF05, 0, 0, 0, 0, 0, 0, 2});

std::array<Link, net::kMostInterfaces> links;

bool add_built_in(net_if* iface, unsigned slot, const ip6_addr& address, std::uint32_t length) {
    ip6_inaddr* record = ip6_if_addr_create(iface, slot, address);
    if (record == nullptr) return false;
    record->flags = net::kAddressUsable | net::kAddressPermanent;
    record->prefix_length = length;
    return true;
}

bool ip6_if_init_addrs(net_if* iface) {
    if (iface->mib.ifType == net::kEthernet) iface->flags |= net::kIfMulticast | net::kIfMac48;
    if (iface->mib.ifType == net::kSoftwareLoopback) iface->flags |= net::kIfMulticast;

    for (const ip6_addr& group : {net::kAllNodes, net::kAllRouters, kAllSiteRouters}) {
        if (!ip6_mcast_join(group, iface)) return false;
    }
    if (iface->flags & net::kIfBuiltInAddresses) {
        return add_built_in(iface, net::kLinkLocalSlot, kBuiltInLinkLocal, 64) &&
               add_built_in(iface, net::kGlobalSlot, net::kLoopback6, 128);
    }
    return iface->mib.ifPhysAddress == nullptr || net::form_link_local(*iface);
}

}  // namespace

Link& link_of(const net_if* iface) { return links[iface->index()]; }

void draw_reachable_time(Link& link) {
    const std::uint64_t base = parameters.base_reachable_time;
    link.reachable_time_drawn = net::long_ticks();
    link.reachable_time = std::max(base, base / 2 + (base >> (link.reachable_time_drawn & 7)));
}

}  // namespace ip6

void ip6_if_defaults(net_if* iface) {
    iface->ipv6.configured = true;
    iface->ipv6.state = net::kUp;
    if (iface->ipv6.mtu == 0) iface->ipv6.mtu = ip6::parameters.link_mtu;
    ip6::Link& link = ip6::link_of(iface);
    link = {};
    link.is_soliciting = !(iface->flags & net::kIfBuiltInAddresses);
    ip6::draw_reachable_time(link);
}

int ip6_init() {
    ip6::parameters = {};
    if (!ip6::create_reassembly_slots() || !ip6::create_neighbour_cache()) return net::kFailed;
    if (const int failed = ip6::create_tables()) return failed;
    for (net_if* iface : net::interfaces()) {
        if (!iface->has_ipv6()) continue;
        ip6_if_defaults(iface);
        if (iface->register_type != nullptr) iface->register_type(net::kTypeIpv6, iface);
        if (!ip6::ip6_if_init_addrs(iface)) return net::kNoMemory;
    }
    return net::kOk;
}
