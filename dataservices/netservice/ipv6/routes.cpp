// Which way a packet goes and from which address: prefixes, routes and default routers.
#include <algorithm>
#include <bit>
#include <functional>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/inner.h"

using ip6::nd_prefix;

namespace {

constexpr std::uint32_t kLearntPrefixes = 8;
constexpr std::uint32_t kOwnPrefixes = 16;  // of all interfaces
constexpr std::uint32_t kRoutes = 50;
constexpr std::uint32_t kUnlimitedSeconds = 223696;
constexpr std::uint32_t kOwnPrefixFlags = 225;

enum Scope : unsigned { kLinkScope = 2, kSiteScope = 5, kGlobalScope = 14 };

// The default policy table of RFC 6724, the longest prefixes first.
constexpr struct {
    ip6_addr prefix;
    std::uint32_t length;
    int label;
} kPolicies[] = {
    {net::kLoopback6, 128, 0},
    {net::ipv6({0, 0, 0, 0, 0, 0xFFFF}), 96, 4},
    {{}, 96, 3},
    {net::ipv6({0x2001}), 32, 5},
    {net::ipv6({0x2002}), 16, 2},
    {net::ipv6({0x3FFE}), 16, 12},
    {net::ipv6({0xFEC0}), 10, 11},
    {net::ipv6({0xFC00}), 7, 13},
    {{}, 0, 1},
};

std::span<nd_prefix> prefixes;  // first those that routers have told us, then our own
std::span<ip6_route> routes;

std::span<nd_prefix> learnt() { return prefixes.first(kLearntPrefixes); }
std::span<nd_prefix> own() { return prefixes.subspan(kLearntPrefixes); }

template <typename Entry>
bool allocate(std::span<Entry>& table, std::uint32_t count) {
    if (!table.empty()) return true;
    auto* entries = static_cast<Entry*>(net_calloc(count * sizeof(Entry)));
    if (entries != nullptr) table = {entries, count};
    return entries != nullptr;
}

nd_prefix* find_in(std::span<nd_prefix> list, const net_if* iface, const ip6_addr& prefix,
                   std::uint32_t length) {
    const auto found = std::ranges::find_if(list, [&](const nd_prefix& entry) {
        return entry.iface == iface && entry.length == length &&
               ip6::covers(entry.prefix, length, prefix);
    });
    return found != list.end() ? &*found : nullptr;
}

bool is_prefix_of(const net_if* iface, std::uint32_t length) {
    return iface != nullptr && iface->has_ipv6() && length >= 1 && length <= 128;
}

bool is_route_to(const ip6_route& route, const net_if* iface, const ip6_addr& destination,
                 std::uint32_t length) {
    return route.in_use && route.iface == iface && route.prefix_length == length &&
           ip6::covers(route.destination, length, destination);
}

std::uint32_t common_bits(const ip6_addr& a, const ip6_addr& b) {
    for (unsigned i = 0; i < a.bytes.size(); ++i) {
        const auto different = static_cast<std::uint8_t>(a.bytes[i] ^ b.bytes[i]);
        if (different != 0) return 8 * i + std::countl_zero(different);
    }
    return 128;
}

unsigned scope_of(const ip6_addr& address) {
    if (address.is_multicast()) return address.bytes[1] & 0x0F;
    if (address == net::kLoopback6 || ip6::covers(net::ipv6({0xFE80}), 16, address))
        return kLinkScope;
    return ip6::covers(net::ipv6({0xFEC0}), 16, address) ? kSiteScope : kGlobalScope;
}

int label_of(const ip6_addr& address) {
    for (const auto& policy : kPolicies) {
        if (ip6::covers(policy.prefix, policy.length, address)) return policy.label;
    }
    return -1;
}

bool is_better(const ip6_inaddr& candidate, const ip6_inaddr& current,
               const ip6_addr& destination) {
    if (current.address == destination) return false;
    if (candidate.address == destination) return true;
    const unsigned new_scope = scope_of(candidate.address);
    const unsigned old_scope = scope_of(current.address);
    if (old_scope < new_scope) return old_scope < scope_of(destination);
    if (old_scope > new_scope) return new_scope >= scope_of(destination);

    const auto rank = [&](const ip6_inaddr& record) {
        return std::tuple(!(record.flags & net::kAddressDuplicate),
                          label_of(record.address) == label_of(destination),
                          common_bits(record.address, destination));
    };
    return rank(candidate) > rank(current);
}

const ip6_inaddr* source_in(const net_if* iface, unsigned slot) {
    const ip6_inaddr* record = iface->ipv6.addresses[slot];
    if (record == nullptr || record->address.is_unspecified()) return nullptr;
    return record->valid_until == net::kNever || record->valid_until > net::long_ticks() ? record
                                                                                         : nullptr;
}

struct Hop {
    net_if* iface;
    ip6_addr address;
};

std::optional<Hop> by_tables(const ip6_addr& destination) {
    if (destination == net::kLoopback6) {
        if (const ip6_inaddr* loopback = net_if_find_ip6(destination)) {
            return Hop{loopback->iface, destination};
        }
    }
    if (const nd_prefix* prefix = ip6::on_link_prefix(destination)) {
        return Hop{prefix->iface, destination};
    }
    if (const ip6_route* route = ip6_find_if_by_prefix(destination)) {
        return Hop{route->iface, route->next_hop.is_unspecified() ? destination : route->next_hop};
    }
    return {};
}

std::optional<Hop> by_default_router() {
    net_if* iface = net::first_interface(ip6::default_router);
    if (iface == nullptr) return {};
    return Hop{iface, *ip6::default_router(iface)};
}

std::optional<Hop> choose_hop(const net::Ip6Header& header) {
    if (const auto hop = by_tables(header.destination)) return hop;
    if (const ip6_inaddr* source = net_if_find_ip6(header.source)) {
        return Hop{source->iface, header.destination};
    }
    return by_default_router();
}

}  // namespace

const ip6_inaddr* ip6_find_route_if(const ip6_addr& destination, net_if* iface) {
    if (destination == net::kLoopback6) {
        if (const ip6_inaddr* loopback = net_if_find_ip6(destination)) return loopback;
    }
    if (iface == nullptr && !destination.is_link_local()) iface = net::interface_for(destination);
    if (iface == nullptr) return nullptr;

    const ip6_inaddr* choice = source_in(iface, net::kLinkLocalSlot);
    if (scope_of(destination) == kLinkScope) return choice;
    for (unsigned slot = net::kGlobalSlot; slot < net::kRouterSlot; ++slot) {
        const ip6_inaddr* candidate = source_in(iface, slot);
        if (candidate == nullptr) continue;
        if (choice == nullptr || is_better(*candidate, *choice, destination)) choice = candidate;
    }
    return choice;
}

const ip6_route* ip6_find_if_by_prefix(const ip6_addr& address) {
    const auto found = std::ranges::find_if(routes, [&](const ip6_route& route) {
        return route.in_use && ip6::covers(route.destination, route.prefix_length, address);
    });
    return found != routes.end() ? &*found : nullptr;
}

int ip6_route_add(const ip6_route& route) {
    if (!is_prefix_of(route.iface, route.prefix_length)) return net::kFailed;
    auto place = std::ranges::find_if(routes, [&](const ip6_route& known) {
        return is_route_to(known, route.iface, route.destination, route.prefix_length);
    });
    if (place == routes.end()) place = std::ranges::find(routes, false, &ip6_route::in_use);
    if (place == routes.end()) return net::kFailed;
    const bool is_known = place->in_use && place->next_hop == route.next_hop;
    const bool is_shared = is_known && place->module != route.module;
    *place = route;
    place->in_use = true;
    if (is_shared) place->module = 0;
    return net::kOk;
}

int ip6_route_del(const net_if* iface, const ip6_addr& destination, std::uint32_t prefix_length) {
    for (ip6_route& route : routes) {
        if (!is_route_to(route, iface, destination, prefix_length)) continue;
        route = {};
        return net::kOk;
    }
    return net::kFailed;
}

void ip6_route_end(std::uint32_t module) {
    for (ip6_route& route : routes) {
        if (route.module == module) route = {};
    }
    for (nd_prefix& prefix : own()) {
        if (prefix.module == module) prefix = {};
    }
}

int ip6_prefix_add(net_if* iface, const ip6_addr& prefix, std::uint32_t length,
                   std::uint32_t valid_s, std::uint32_t preferred_s, std::uint32_t module) {
    const std::uint64_t valid_until = ip6::end_of_lifetime(valid_s);
    if (!is_prefix_of(iface, length) || prefixes.empty()) return net::kFailed;
    if (valid_until != net::kNever && valid_s < preferred_s) return net::kFailed;
    ip6::expire_prefixes();
    nd_prefix* entry = find_in(own(), iface, prefix, length);
    if (entry != nullptr && entry->module != module) module = 0;
    if (entry == nullptr) entry = find_in(own(), nullptr, {}, 0);
    if (entry == nullptr) return net::kFailed;

    *entry = {iface,
              ip6::cut_to(prefix, length),
              length,
              kOwnPrefixFlags,
              net::kSmallestMtu6,
              valid_until,
              ip6::end_of_lifetime(preferred_s),
              net::long_ticks(),
              module};
    MSG_TEXT(kMsgHigh, "%s Adding prefix=%s len=%d pmtu=%ld flags=%x ifindex=%d\r\n", __func__,
             net::Ip6Text(prefix).text, static_cast<int>(length),
             static_cast<long>(entry->path_mtu), entry->flags,
             static_cast<int>(iface->mib.ifIndex));
    return net::kOk;
}

int ip6_route_next_hop(net_pkt* packet, bool is_own) {
    const auto header = net::Ip6Header::of(packet);
    const auto hop = choose_hop(header);
    if (!hop) {
        if (!is_own) icmp6_error(packet, net::kIcmp6Unreachable, net::kNoRoute6, 0);
        return net::kNoRoute;
    }
    if (!is_own && hop->iface == packet->iface) {
        ip6_send_redirect(packet, header.destination, hop->address, hop->iface);
        return net::kNoRoute;
    }
    packet->iface = hop->iface;
    packet->path_mtu = hop->iface->ipv6.mtu - net::Ip6Header::kSize;
    std::ranges::copy(hop->address.bytes, packet->ip6_next_hop);
    return net::kOk;
}

namespace net {

net_if* interface_of_scope(std::uint32_t scope_index) {
    if (scope_index > kMostInterfaces) return nullptr;
    return net_if_get_by_index(scope_index == 0 ? 0 : static_cast<int>(scope_index) - 1);
}

net_if* interface_for(const ip6_addr& destination) {
    if (const auto hop = by_tables(destination)) return hop->iface;
    // A network need not tell of its routers, or tells later than another one: a call's address
    // shows the way as well.
    const auto leads_out = [](const net_if* iface) {
        return ip6::default_router(iface) != nullptr ||
               ((iface->flags & kIfBuiltInAddresses) == 0 && source_in(iface, kGlobalSlot));
    };
    net_if* first = first_interface(leads_out);
    return first != nullptr ? first : first_interface(std::mem_fn(&net_if::has_ipv6));
}

std::span<const ip6_route> routes6() { return ::routes; }

}  // namespace net

namespace ip6 {

bool covers(const ip6_addr& prefix, std::uint32_t length, const ip6_addr& address) {
    return common_bits(prefix, address) >= length;
}

ip6_addr cut_to(const ip6_addr& address, std::uint32_t length) {
    ip6_addr prefix = address;
    for (std::uint8_t& byte : prefix.bytes) {
        const std::uint32_t kept = std::min(length, 8u);
        byte &= 0xFF00 >> kept;
        length -= kept;
    }
    return prefix;
}

std::uint64_t end_of_lifetime(std::uint32_t seconds) {
    return seconds >= kUnlimitedSeconds ? net::kNever : net::long_ticks() + seconds * kSecond;
}

nd_prefix* find_learnt_prefix(const net_if* iface, const ip6_addr& prefix, std::uint32_t length) {
    return find_in(learnt(), iface, prefix, length);
}

nd_prefix& learn_prefix(net_if* iface, const ip6_addr& prefix, std::uint32_t length) {
    nd_prefix* entry = find_in(learnt(), nullptr, {}, 0);
    if (entry == nullptr) entry = &*std::ranges::min_element(learnt(), {}, &nd_prefix::created);
    return *entry = {iface, cut_to(prefix, length), length, kPrefixOnLink, iface->ipv6.mtu, 0,
                     0,     net::long_ticks()};
}

nd_prefix* on_link_prefix(const ip6_addr& address, const net_if* iface) {
    for (nd_prefix& entry : prefixes) {
        if (entry.iface == nullptr || (iface != nullptr && entry.iface != iface)) continue;
        if (entry.iface->ipv6.state == net::kDown || !covers(entry.prefix, entry.length, address)) {
            continue;
        }
        if (entry.valid_until > net::long_ticks()) return &entry;
    }
    return nullptr;
}

void expire_prefixes() {
    const std::uint64_t now = net::long_ticks();
    for (nd_prefix& entry : prefixes) {
        if (entry.valid_until <= now) entry = {};
    }
    for (net_if* iface : net::interfaces()) {
        for (unsigned slot = net::kGlobalSlot; slot < net::kAddressSlots; ++slot) {
            const ip6_inaddr* record = iface->ipv6.addresses[slot];
            if (record == nullptr || record->valid_until > now) continue;
            if (slot == net::kRouterSlot) {
                end_router_role(iface, ip6_addr(record->address));
            } else {
                ip6_if_addr_delete(iface, slot);
            }
        }
    }
}

const ip6_addr* default_router(const net_if* iface) {
    const ip6_inaddr* router = source_in(iface, net::kRouterSlot);
    return router != nullptr ? &router->address : nullptr;
}

int create_tables() {
    if (!allocate(prefixes, kLearntPrefixes + kOwnPrefixes)) return net::kFailed;
    return allocate(routes, kRoutes) ? net::kOk : net::kNoMemory;
}

}  // namespace ip6
