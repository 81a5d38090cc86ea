#include <algorithm>
#include <bit>
#include <tuple>

#include "dataservices/netservice/ipv4/inner.h"

namespace {

constexpr std::uint32_t kRoutes = 16;
constexpr std::uint32_t kDirect = 3;
constexpr std::uint32_t kIndirect = 4;
// By origin. A full table gives up only a route whose priority is not above the new one's.
constexpr std::uint8_t kPriorities[] = {0x00, 0xF0, 0xFF, 0xF0, 0xCA, 0xA0, 0x80, 0x80, 0xB0};

std::span<ip_route> table;

bool is_on_subnet(ip_addr destination, const net_if& iface) {
    return iface.is_up() && iface.address != 0 && iface.mask != 0 &&
           (destination & iface.mask) == iface.network;
}

// Each data call has a network of its own, where an address may be another host's than in the next
// one: a packet from a call's address never takes another call's way. `own` is the interface that
// has the source, or null.
bool may_leave(const net_if* own, const net_if& iface) {
    return own == nullptr || own == &iface || !own->has_no_link_layer() ||
           !iface.has_no_link_layer();
}

// The interface whose subnet has the destination, or null. The smallest one wins, and of equal ones
// the packet's own, and then the cable's: a data call reaches most of its network by the gateway.
net_if* neighbour_of(ip_addr destination, const net_if* own) {
    const auto rank = [=](const net_if* iface) {
        return std::tuple(std::popcount(iface->mask), iface == own, !iface->has_no_link_layer());
    };
    net_if* best = nullptr;
    for (net_if* iface : net::interfaces()) {
        if (!is_on_subnet(destination, *iface) || !may_leave(own, *iface)) continue;
        if (best == nullptr || rank(iface) > rank(best)) best = iface;
    }
    return best;
}

// What look-ups have noted only shows in the list of routes, and never leads: a nearer interface or
// a module's route may have come up since.
bool is_usable(const ip_route& route, const net_if* own) {
    return route.next_hop != 0 && route.origin != net::kRouteOther &&
           route.iface->mib.ifOperStatus != net::kDown && may_leave(own, *route.iface);
}

ip_route* find_route(ip_addr destination, const net_if* own) {
    ip_route* best = nullptr;
    for (ip_route& route : table) {
        if (((route.destination ^ destination) & route.mask) != 0 || !is_usable(route, own))
            continue;
        if (best == nullptr || std::popcount(route.mask) > std::popcount(best->mask)) best = &route;
    }
    if (best != nullptr) best->last_used = net_cticks();
    return best;
}

// Everything before the gateways. The longest mask wins: a module that reaches 192.168.0.0/16 by a
// data call of its own must not take the packets for the host on the cable.
net_if* by_route_or_subnet(ip_addr destination, const net_if* own, ip_addr* next_hop) {
    const ip_route* const route = find_route(destination, own);
    const int bits = route != nullptr ? std::popcount(route->mask) : 0;
    net_if* const link = neighbour_of(destination, own);
    if (link != nullptr && std::popcount(link->mask) > bits) {
        ip_route_add(destination, net::kBroadcast, destination, link->index(), net::kRouteOther);
        *next_hop = destination;
        return link;
    }
    if (route == nullptr) return nullptr;
    *next_hop = route->next_hop;
    return route->iface;
}

net_if* first_with_gateway() {
    net_if* first = net::first_interface([](const net_if* iface) { return iface->gateway != 0; });
    return first != nullptr ? first : net_if_get_by_index(0);
}

net_if* look_up(ip_addr destination, ip_addr source, ip_addr* next_hop) {
    if (destination == 0 || table.empty()) return nullptr;
    net_if* const own = net_if_find_by_address(source);
    if (net_if* iface = by_route_or_subnet(destination, own, next_hop)) return iface;
    net_if* const iface = own != nullptr ? own : first_with_gateway();
    *next_hop = iface != nullptr && iface->gateway != 0 ? iface->gateway : destination;
    return iface;
}

ip_route* place_for(ip_addr destination, ip_addr mask, std::uint32_t origin) {
    for (ip_route& route : table) {
        if (route.next_hop == 0 || route.destination != destination || route.mask != mask) continue;
        // A module's route outlasts an outage of its call, whatever others look up meanwhile.
        return origin == net::kRouteOther && route.origin != origin ? nullptr : &route;
    }
    const auto free = std::ranges::find(table, 0u, &ip_route::next_hop);
    if (free != table.end()) return &*free;

    const std::uint32_t now = net_cticks();
    const auto victim = std::ranges::min_element(table, {}, [&](const ip_route& route) {
        return std::pair(kPriorities[route.origin], now - route.last_used);
    });
    return victim != table.end() && kPriorities[victim->origin] <= kPriorities[origin] ? &*victim
                                                                                       : nullptr;
}

}  // namespace

net_if* ip_route_get_if(ip_addr destination, ip_addr* next_hop) {
    return look_up(destination, 0, next_hop);
}

net_if* ip_route_get_if_pkt(const net_pkt* packet, ip_addr* next_hop) {
    const auto header = net::Ip4Header::of(packet);
    return look_up(header.destination, header.source, next_hop);
}

ip_addr ip_route_src_addr(ip_addr destination) {
    ip_addr next_hop;
    const net_if* iface = ip_route_get_if(destination, &next_hop);
    return iface != nullptr ? iface->address : 0;
}

ip_route* ip_route_find(ip_addr destination) { return find_route(destination, nullptr); }

ip_route* ip_route_add(ip_addr destination, ip_addr mask, ip_addr next_hop, int index,
                       std::uint32_t origin, std::uint32_t module) {
    net_if* iface = net_if_get_by_index(index);
    if (iface == nullptr || destination == 0 || mask == 0 || next_hop == 0) return nullptr;
    ip_route* route =
        origin <= net::kLastRouteOrigin ? place_for(destination, mask, origin) : nullptr;
    if (route == nullptr) return nullptr;
    const bool is_known = route->destination == destination && route->mask == mask &&
                          route->next_hop == next_hop && route->iface == iface &&
                          route->origin == origin;
    if (is_known && route->module != module) module = 0;
    *route = {.destination = destination,
              .if_index = iface->mib.ifIndex,
              .metrics = {static_cast<std::int32_t>(ip_mib.ipDefaultTTL), -1, -1, -1, -1},
              .next_hop = next_hop,
              .type = ((destination ^ next_hop) & mask) == 0 ? kDirect : kIndirect,
              .origin = origin,
              .last_used = net_cticks(),
              .mask = mask,
              .iface = iface,
              .module = module};
    return route;
}

int ip_route_del(ip_addr destination, ip_addr mask, int index) {
    const net_if* iface = net_if_get_by_index(index);
    if (index >= 0 && iface == nullptr) return 0;
    int cleared = 0;
    for (ip_route& route : table) {
        if (route.next_hop == 0 || (iface != nullptr && route.iface != iface)) continue;
        if (((route.destination ^ destination) & mask) != 0) continue;
        route = {};
        ++cleared;
    }
    return cleared;
}

void ip_route_end(std::uint32_t module) {
    for (ip_route& route : table) {
        if (route.module == module) route = {};
    }
}

std::span<const ip_route> net::routes() { return table; }

bool net::create_route_table() {
    if (!table.empty()) return true;
    auto* entries = static_cast<ip_route*>(net_calloc(kRoutes * sizeof(ip_route)));
    if (entries != nullptr) table = {entries, kRoutes};
    return entries != nullptr;
}
