// Each entry is in two hash tables: by its inside end for what goes out, by its public port for
// what comes in.
#include <array>
#include <bitset>
#include <utility>

#include "core/memory/heap.h"
#include "dataservices/netservice/nat/inner.h"
#include "dataservices/netservice/port/hooks.h"

namespace nat {
namespace {

constexpr std::uint32_t kTcpIdleS = 300, kUdpIdleS = 120, kIcmpIdleS = 30;
// Sessions may be silent for longer: the peer may know the host by the port alone, and the ends of
// a connection ask for each other after two hours.
constexpr std::uint32_t kSessionIdleS = 7440;
// Customer modules get nothing of the last one. They may take all else, so a host has some entries
// in any case.
constexpr std::uint32_t kHeapReserve = 2 << 20;
constexpr std::uint32_t kEntriesInAnyCase = 1000;
// Fewer than those, as nothing ages while all are silent. NAT sees no end of a UDP session, so most
// silent ones are a browser's old ones, and leave some places to TCP.
constexpr std::uint32_t kMostSilent = 900, kMostSilentWithUdp = 500;
// What is no session, while the heap is short: a host that tries many addresses, or floods a name
// server, would leave the others no place.
constexpr std::uint32_t kPassingIdleS = 10;
constexpr unsigned kHashBits = 11;
constexpr std::uint32_t kPorts = 0x10000;

struct {
    std::array<nat_entry*, 1 << kHashBits> by_inside, by_port;
    std::bitset<kPorts> taken;  // by some entry
    std::uint32_t clock;        // it may stand still while there are only silent sessions
    bool is_ageing;             // some entry is not beyond its idle limit
} g;
// Begins anywhere and only rises, also over a clearing, so that no port is soon used again. A
// server may still hold what an earlier host has left open at it, and pass over the next one's
// beginning.
std::uint16_t next_port;  // 0: none was drawn yet

nat_entry*& chain_of(End inside, End remote) {
    const std::uint32_t key = inside.address ^ remote.address ^ inside.port ^ remote.port << 16;
    return g.by_inside[key * 0x9E3779B1u >> (32 - kHashBits)];
}

nat_entry*& chain_of(std::uint16_t port) { return g.by_port[port % g.by_port.size()]; }

// What a mapping holds of the remote end. UDP has one for all remote ends of a host's port: peers
// hear of it from a third one. An echo's identifier is another one on each side.
End mapped_end(std::uint8_t protocol, End remote) {
    if (protocol == net::kUdp) return {};
    return protocol == net::kIcmp ? End{remote.address} : remote;
}

// Both ends have spoken: what one sends by itself may look like an open connection. A refusal
// begins none.
bool is_connected(const nat_entry& entry) {
    return entry.tcp_state >= kOpen && entry.traffic[kIn].packets != 0 &&
           entry.traffic[kOut].packets != 0;
}

// A port that the module has bound since is the module's, but for a connection that stands. The
// host's next datagram gets another.
bool is_lost(const nat_entry& entry) {
    return entry.protocol != net::kIcmp && !is_connected(entry) &&
           is_own_port(entry.protocol, entry.outside.port);
}

template <typename Matches>
nat_entry* find(nat_entry* entry, nat_entry* nat_entry::*next, Matches matches) {
    while (entry != nullptr && !matches(*entry)) entry = entry->*next;
    return entry;
}

nat_entry* active(nat_entry* entry) {
    if (entry == nullptr) return nullptr;
    entry->last_active = g.clock;
    if (!std::exchange(g.is_ageing, true)) net::wake(net::Signal::kArpNatTick);
    return entry;
}

void unlink(nat_entry** link, nat_entry* nat_entry::*next, const nat_entry* entry) {
    while (*link != entry) link = &((*link)->*next);
    *link = entry->*next;
}

void link_by_inside(nat_entry* entry) {
    entry->next_by_inside = std::exchange(chain_of(entry->inside, entry->remote), entry);
}

void unlink_by_inside(nat_entry* entry) {
    unlink(&chain_of(entry->inside, entry->remote), &nat_entry::next_by_inside, entry);
}

// 0: none is left.
std::uint16_t draw_port(std::uint8_t protocol) {
    constexpr std::uint32_t kFirstBelow = 0x8000;  // far from the module's own
    if (next_port == 0) next_port = net::kFirstNatPort + net::random_word() % kFirstBelow;
    for (std::uint32_t left = kPorts - net::kFirstNatPort; left != 0; --left) {
        const std::uint16_t port = next_port;
        next_port = port == UINT16_MAX ? net::kFirstNatPort : port + 1;
        if (!g.taken[port] && !is_own_port(protocol, port)) return port;
    }
    return 0;
}

bool heap_is_short() {
    const memheap_type& heap = heap::record();
    return stats.entries >= kEntriesInAnyCase &&
           heap.used_with_overhead + kHeapReserve > heap.usable;
}

void destroy(nat_entry* entry) {
    const std::uint16_t port = entry->outside.port;
    forget_fragments_of(entry);
    unlink_by_inside(entry);
    unlink(&chain_of(port), &nat_entry::next_by_port, entry);
    net_free(entry);
    --stats.entries;
    g.taken[port] = find(chain_of(port), &nat_entry::next_by_port,
                         [=](const nat_entry& other) { return other.outside.port == port; });
}

template <typename Matches>
void destroy_all(Matches matches) {
    if (stats.entries == 0) return;
    for (nat_entry* entry : g.by_port) {
        while (entry != nullptr) {
            nat_entry* one = std::exchange(entry, entry->next_by_port);
            if (matches(*one)) destroy(one);
        }
    }
}

// A question, as to a name server, is over with its first answer.
bool is_session(const nat_entry& entry) {
    return entry.protocol == net::kTcp ? is_connected(entry) : entry.traffic[kIn].packets > 1;
}

std::uint32_t idle_limit_s(const nat_entry& entry) {
    // By the state: unknown, awaiting its peer, two of opening, open, and three of closing.
    constexpr std::uint32_t kDivisors[] = {32, 4, 1, 1, 1, 4, 4, 32};
    if (entry.protocol == net::kTcp) return kTcpIdleS / kDivisors[entry.tcp_state];
    return entry.protocol == net::kUdp ? kUdpIdleS : kIcmpIdleS;
}

// Beside how many other silent entries it stays beyond its idle limit.
std::uint32_t most_silent(const nat_entry& entry) {
    if (!is_session(entry)) return 0;
    if (entry.protocol == net::kTcp) return entry.tcp_state == kOpen ? kMostSilent : 0;
    return entry.protocol == net::kUdp ? kMostSilentWithUdp : 0;
}

}  // namespace

nat_entry* find_by_inside(std::uint8_t protocol, End inside, ip_addr outside, End remote) {
    remote = mapped_end(protocol, remote);
    const auto matches = [&](const nat_entry& one) {
        return one.inside == inside && one.protocol == protocol && one.kind == Kind::kNormal &&
               one.outside.address == outside && one.remote == remote && !is_lost(one);
    };
    return active(find(chain_of(inside, remote), &nat_entry::next_by_inside, matches));
}

nat_entry* find_by_outside(std::uint8_t protocol, End outside, End remote) {
    remote = mapped_end(protocol, remote);
    const auto matches = [&](const nat_entry& one) {
        return one.outside == outside && one.protocol == protocol && one.kind == Kind::kNormal &&
               one.remote == remote && !is_lost(one);
    };
    return active(find(chain_of(outside.port), &nat_entry::next_by_port, matches));
}

nat_entry* claim_ftp_data(End outside, End remote) {
    nat_entry* entry = find(chain_of(outside.port), &nat_entry::next_by_port, [&](const auto& one) {
        return one.outside == outside && one.kind == Kind::kFtpData;
    });
    if (entry == nullptr) return nullptr;
    unlink_by_inside(entry);
    entry->kind = Kind::kNormal;
    entry->remote = remote;
    link_by_inside(entry);
    return active(entry);
}

nat_entry* create(std::uint8_t protocol, End inside, End outside, End remote, Kind kind) {
    const bool has_room = !heap_is_short();
    if (has_room && outside.port == 0) outside.port = draw_port(protocol);
    const bool can_be = has_room && outside.port != 0;
    auto* entry = static_cast<nat_entry*>(can_be ? net_calloc(sizeof(nat_entry)) : nullptr);
    if (entry == nullptr) {
        ++stats.no_memory;
        MSG(kMsgLow, "NAT: no memory for an entry");
        return nullptr;
    }
    entry->inside = inside;
    entry->outside = outside;
    entry->remote = mapped_end(protocol, remote);
    entry->protocol = protocol;
    entry->kind = kind;
    if (kind == Kind::kFtpData) entry->tcp_state = kAwaitsPeer;
    link_by_inside(entry);
    entry->next_by_port = std::exchange(chain_of(outside.port), entry);
    g.taken[outside.port] = true;
    ++stats.entries;
    return active(entry);
}

bool is_own_port(std::uint8_t protocol, std::uint16_t port) {
    return net::hooks.holds_port != nullptr && net::hooks.holds_port(protocol, port);
}

void age_entries() {
    ++g.clock;
    if (heap_is_short()) {
        destroy_all([](const nat_entry& one) {
            return !is_session(one) && g.clock - one.last_active > kPassingIdleS;
        });
    }
    g.is_ageing = false;
    const bool is_short = heap_is_short();
    std::uint32_t silent = 0;
    destroy_all([&](const nat_entry& one) {
        const std::uint32_t idle_s = g.clock - one.last_active;
        if (idle_s <= idle_limit_s(one)) {
            g.is_ageing = true;
            return false;
        }
        if (is_short || idle_s > kSessionIdleS || silent >= most_silent(one)) return true;
        ++silent;
        return false;
    });
}

bool is_ageing() { return g.is_ageing; }

void clear_entries() {
    destroy_all([](const nat_entry&) { return true; });
    g.clock = 0;
    g.is_ageing = false;
}

}  // namespace nat

bool nat_holds_port(std::uint16_t port) { return nat::g.taken[port]; }
