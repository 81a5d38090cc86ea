// The neighbour cache: link addresses, and how sure we are of them.
#include <algorithm>

#include "dataservices/netservice/ipv6/inner.h"

using ip6::kSecond;
using ip6::nd_entry;
using State = nd_entry::State;

namespace {

constexpr std::uint32_t kEntries = 8;
constexpr std::uint32_t kMostPending = 3;
constexpr std::uint32_t kMostProbes = 3;
constexpr std::uint64_t kDelay = 5 * kSecond;
constexpr std::uint64_t kStaleLifetime = 80 * kSecond;
constexpr std::uint64_t kRedrawAfter = 120 * kSecond;
constexpr std::uint64_t kSolicitationInterval = 4 * kSecond;
constexpr std::uint32_t kMostSolicitations = 3;
constexpr int kMostDoublings = 8;  // 17 minutes

std::span<nd_entry> cache;
bool timer_is_requested;
std::uint64_t timer_ran;

void probe(nd_entry& entry) {
    ++entry.probes;
    entry.since = net::long_ticks();
    // The address that waits for the answer may be that of a forwarded packet.
    const ip6_inaddr* source = net_if_find_ip6(entry.last_source);
    if (source == nullptr || source->iface != entry.iface) {
        source = entry.iface->ipv6.addresses[net::kLinkLocalSlot];
    }
    if (source == nullptr || source->address.is_unspecified()) return;
    ip6_send_neighbor_solicit(entry.iface, source->address, entry.address, entry.address, true,
                              entry.state == State::kProbe);
}

void give_up(nd_entry& entry) {
    ip6::end_router_role(entry.iface, entry.address);
    nd_delete(&entry);
}

void age(nd_entry& entry, std::uint64_t now) {
    if (entry.is_router && entry.router_until <= now) {
        ip6::end_router_role(entry.iface, entry.address);
        if (entry.state == State::kReachable) ip6::set_state(entry, State::kStale);
    }
    const std::uint64_t waited = now - std::min(entry.since, now);
    switch (entry.state) {
        case State::kReachable:
            if (waited >= ip6::link_of(entry.iface).reachable_time) entry.state = State::kStale;
            break;
        case State::kDelay:
            if (waited < kDelay) break;
            ip6::set_state(entry, State::kProbe);
            probe(entry);
            break;
        case State::kIncomplete:
        case State::kProbe:
            if (waited < ip6::parameters.retransmit_time) break;
            entry.probes < kMostProbes ? probe(entry) : give_up(entry);
            break;
        case State::kStale:
            if (entry.last_used + kStaleLifetime <= now) nd_delete(&entry);
            break;
        case State::kFree:
            break;
    }
}

// The module itself needs no router to find its way. A tethered host has no address without one,
// and the network may not say again for hours what was lost on a weak signal (RFC 7559).
bool awaits_router(const net_if* iface) {
    const ip6::Link& link = ip6::link_of(iface);
    return link.is_soliciting && link.solicitations != 0 &&
           (link.solicitations < kMostSolicitations || ip6_ecm_bridge_leads_to(iface)) &&
           iface->ipv6.state == net::kUp && ip6::default_router(iface) == nullptr;
}

// Twice four seconds, then eight, sixteen ...
std::uint64_t solicitation_interval(const ip6::Link& link) {
    const int doublings = static_cast<int>(link.solicitations) - 2;
    return kSolicitationInterval << std::clamp(doublings, 0, kMostDoublings);
}

void age_link(net_if* iface, std::uint64_t now) {
    ip6::Link& link = ip6::link_of(iface);
    if (iface->flags & net::kIfBuiltInAddresses) return;
    if (link.reachable_time_drawn + kRedrawAfter <= now) ip6::draw_reachable_time(link);
    if (!awaits_router(iface) || link.last_solicitation + solicitation_interval(link) > now) return;
    const std::uint32_t count = link.solicitations + 1;
    ip6_send_router_solicit(iface);
    link.solicitations = count;
}

bool awaits_answer(const nd_entry& entry) {
    return entry.state == State::kIncomplete || entry.state == State::kDelay ||
           entry.state == State::kProbe;
}

// A route that names a next hop has said that this one is on the link.
ip6_addr neighbour_for(const net_pkt* packet, const ip6_addr& next_hop) {
    const net_if* iface = packet->iface;
    const ip6_addr* router = ip6::default_router(iface);
    const bool is_on_link = next_hop.is_link_local() || nd_find(next_hop, iface) != nullptr ||
                            next_hop != net::Ip6Header::of(packet).destination ||
                            ip6::on_link_prefix(next_hop, iface) != nullptr;
    return is_on_link || router == nullptr ? next_hop : *router;
}

}  // namespace

nd_entry* nd_find(const ip6_addr& address, const net_if* iface) {
    for (nd_entry& entry : cache) {
        if (entry.iface == iface && entry.state != State::kFree && entry.address == address) {
            return &entry;
        }
    }
    return nullptr;
}

nd_entry* nd_create(net_if* iface, const ip6_addr& address) {
    if (address.is_multicast() || cache.empty()) return nullptr;
    nd_entry& entry = *std::ranges::min_element(cache, {}, [](const nd_entry& known) {
        return std::tuple(known.state != State::kFree, known.state == State::kIncomplete,
                          known.created);
    });
    nd_delete(&entry);
    entry.state = State::kIncomplete;
    entry.iface = iface;
    entry.address = address;
    entry.path_mtu = iface->ipv6.mtu;
    entry.created = entry.since = entry.last_used = net::long_ticks();
    return &entry;
}

void nd_delete(nd_entry* entry) {
    net::free_all(entry->pending);
    *entry = {};
}

void nd_timer() {
    const std::uint64_t now = timer_ran = net::long_ticks();
    timer_is_requested = false;
    for (nd_entry& entry : cache) age(entry, now);
    ip6::expire_prefixes();
    for (net_if* iface : net::interfaces()) age_link(iface, now);
}

bool net::age_neighbours() {
    nd_timer();
    return std::ranges::any_of(cache, awaits_answer) ||
           std::ranges::any_of(interfaces(), awaits_router);
}

namespace ip6 {

bool create_neighbour_cache() {
    if (!cache.empty()) return true;
    auto* entries = static_cast<nd_entry*>(net_calloc(kEntries * sizeof(nd_entry)));
    if (entries != nullptr) cache = {entries, kEntries};
    return entries != nullptr;
}

void set_state(nd_entry& entry, State state) {
    entry.state = state;
    entry.probes = 0;
    entry.since = entry.last_used = net::long_ticks();
}

void learn(nd_entry& entry, const net::MacAddress& mac, State state) {
    entry.mac = mac;
    set_state(entry, state);
    while (net_pkt* packet = net_q_get(&entry.pending)) send_frame(packet, mac);
}

nd_entry* hear_of(net_if* iface, const ip6_addr& address, const net::MacAddress& mac) {
    nd_entry* entry = nd_find(address, iface);
    if (entry == nullptr) entry = nd_create(iface, address);
    if (entry != nullptr && (!entry->has_mac() || entry->mac != mac)) {
        learn(*entry, mac, State::kStale);
    }
    return entry;
}

void end_router_role(net_if* iface, const ip6_addr& address) {
    if (nd_entry* entry = nd_find(address, iface)) entry->is_router = false;
    const ip6_inaddr* current = iface->ipv6.addresses[net::kRouterSlot];
    if (current == nullptr || current->address != address) return;
    ip6_if_addr_delete(iface, net::kRouterSlot);

    const std::uint64_t now = net::long_ticks();
    const nd_entry* best = nullptr;
    for (const nd_entry& other : cache) {
        if (other.iface != iface || !other.is_router || other.router_until <= now) continue;
        if (best == nullptr || other.router_rank > best->router_rank) best = &other;
    }
    if (best != nullptr) set_default_router(iface, best->address, best->router_until);
}

void set_default_router(net_if* iface, const ip6_addr& address, std::uint64_t until) {
    ip6_inaddr* record = ip6_if_addr_create(iface, net::kRouterSlot, address);
    if (record != nullptr) record->valid_until = record->preferred_until = until;
}

int resolve_and_send(net_pkt* packet, const ip6_addr& next_hop) {
    const ip6_addr neighbour = neighbour_for(packet, next_hop);
    nd_entry* known = nd_find(neighbour, packet->iface);
    nd_entry* entry = known != nullptr ? known : nd_create(packet->iface, neighbour);
    if (entry == nullptr) return refuse(packet, &ip6_if_stats::not_sent, net::kNoMemory);
    entry->last_source = Ip6Header::of(packet).source;
    entry->last_used = net::long_ticks();

    if (entry->state == State::kStale) {
        set_state(*entry, State::kDelay);
        request_timer();
    }
    if (entry->has_mac()) return send_frame(packet, entry->mac);

    if (entry->pending.length == kMostPending) pk_free(net_q_get(&entry->pending));
    net_q_put(&entry->pending, packet);
    if (known == nullptr) probe(*entry);
    request_timer();
    return net::kQueued;
}

// A silent link brings no input that would run the timer, and waiting packets would keep their
// buffers for good. So the task that ages ARP runs it too, as long as an answer is awaited.
void request_timer() {
    timer_is_requested = true;
    net::wake(net::Signal::kArpNatTick);
}

void run_timer_if_due() {
    if (timer_is_requested || timer_ran + kSecond <= net::long_ticks()) nd_timer();
}

}  // namespace ip6
