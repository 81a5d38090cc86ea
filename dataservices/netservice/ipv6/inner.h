// Between the sources of this folder.
#pragma once

#include <optional>

#include "dataservices/netservice/ipv6/ipv6.h"

namespace ip6 {

using net::Ip6Header;

// Next headers that only this layer knows.
inline constexpr std::uint8_t kHopByHop = 0;
inline constexpr std::uint8_t kIpv6InIpv6 = 41;
inline constexpr std::uint8_t kRouting = 43;
inline constexpr std::uint8_t kFragment = 44;
inline constexpr std::uint8_t kNoNextHeader = 59;
inline constexpr std::uint8_t kDestinationOptions = 60;

// Codes of a parameter problem, and the fields of the header that one may point at.
enum : std::uint8_t { kBadField = 0, kUnknownHeader = 1, kUnknownOption = 2 };
inline constexpr std::uint32_t kPayloadLengthOffset = 4;
inline constexpr std::uint32_t kNextHeaderOffset = 6;

inline constexpr std::uint32_t kLongestPayload = 0xFFFF;
inline constexpr std::uint8_t kOnLinkHopLimit = 255;  // proves that no router has passed it on
inline constexpr std::uint64_t kSecond = net::kTicksPerSecond;

// What routers and error messages may change.
struct Parameters {
    std::uint8_t hop_limit = 255;
    std::uint32_t link_mtu = net::kSmallestMtu6;
    // The last destination whose path has reported an MTU below 1280. Paths change, and anybody can
    // send such a report, so it counts for ten minutes.
    ip6_addr small_path{};
    std::uint64_t small_path_until = 0;
    std::uint64_t base_reachable_time = 30 * kSecond;
    std::uint64_t retransmit_time = kSecond;
};
extern Parameters parameters;

// Neighbour discovery on one interface.
struct Link {
    std::uint64_t reachable_time = 0;
    std::uint64_t reachable_time_drawn = 0;
    bool is_soliciting = false;
    std::uint32_t solicitations = 0;
    std::uint64_t last_solicitation = 0;
};
Link& link_of(const net_if* iface);
void draw_reachable_time(Link& link);

inline ip6_if_stats& stats_of(const net_pkt* packet) { return packet->iface->ipv6.stats; }
inline int refuse(net_pkt* packet, std::uint32_t ip6_if_stats::*counter, int result) {
    ++(stats_of(packet).*counter);
    return net::drop(packet, result);
}

// ---- Headers (input.cpp, output.cpp)

struct FragmentHeader {
    static constexpr std::uint32_t kSize = 8;

    std::uint8_t next_header = 0;
    std::uint32_t offset = 0;  // in bytes
    bool more = false;
    std::uint32_t id = 0;

    bool read(ByteReader& in) {
        next_header = in.u8();
        in.skip(1);
        const std::uint16_t word = in.be16();
        offset = word & ~7u;
        more = (word & 1) != 0;
        id = in.be32();
        return in.ok();
    }
    void write(ByteWriter& out) const {
        out.u8(next_header);
        out.u8(0);
        out.be16(static_cast<std::uint16_t>(offset | more));
        out.be32(id);
    }
};

// A place in the chain of headers.
struct Position {
    std::uint8_t type;
    std::uint32_t offset;
    std::uint32_t named_at;  // the offset of the byte that has told its type

    // Of a packet whose IPv6 header lies at `start`.
    static Position first(const Ip6Header& header, std::uint32_t start = 0) {
        return {header.next_header, start + Ip6Header::kSize, start + kNextHeaderOffset};
    }
    bool is_extension() const {
        return type == kHopByHop || type == kDestinationOptions || type == kRouting ||
               type == kFragment;
    }
};
// Behind the extension header at that place; nothing when it passes the packet's end.
std::optional<Position> step_over(const net_pkt* packet, const Position& extension);
// Behind all of them; nothing also for a later fragment.
std::optional<Position> upper_layer(const net_pkt* packet, Position from);

// Puts the header in front, and fills in the checksum of ICMPv6. Null without a buffer.
[[nodiscard]] net_pkt* add_header(net_pkt* packet, Ip6Header header);
// A frame to a group, to all, or to `unicast`.
int send_frame(net_pkt* packet, const net::MacAddress& unicast);

// ---- Input

// The whole datagram, once this fragment completes it; else null, and `*result` tells why.
net_pkt* reassemble(net_pkt* packet, const Ip6Header& header, const FragmentHeader& fragment,
                    std::uint32_t fragment_offset, int* result);
void drop_reassembly(const Ip6Header& header, std::uint32_t id);
bool create_reassembly_slots();

// Our record for a packet that arrives on that interface; null when it is not to one of ours.
const ip6_inaddr* own_address(const ip6_addr& destination, const net_if* iface);

// ---- Prefixes and routers (routes.cpp)

bool covers(const ip6_addr& prefix, std::uint32_t length, const ip6_addr& address);
ip6_addr cut_to(const ip6_addr& address, std::uint32_t length);
std::uint64_t end_of_lifetime(std::uint32_t seconds);

struct nd_prefix {
    net_if* iface;  // null: free
    ip6_addr prefix;
    std::uint32_t length;
    std::uint32_t flags;
    std::uint32_t path_mtu;
    std::uint64_t valid_until, preferred_until, created;
    std::uint32_t module = 0;  // as that of an `ip_route`
};
inline constexpr std::uint32_t kPrefixSmallPath = 0x04;
inline constexpr std::uint32_t kPrefixOnLink = 0x08;

nd_prefix* find_learnt_prefix(const net_if* iface, const ip6_addr& prefix, std::uint32_t length);
nd_prefix& learn_prefix(net_if* iface, const ip6_addr& prefix, std::uint32_t length);
nd_prefix* on_link_prefix(const ip6_addr& address, const net_if* iface = nullptr);
void expire_prefixes();  // with the addresses that were formed from them
const ip6_addr* default_router(const net_if* iface);  // null when it has none
int create_tables();

// ---- Neighbours (neighbours.cpp)

struct nd_entry {
    enum class State { kFree, kIncomplete, kReachable, kStale, kDelay, kProbe };

    State state;
    net_if* iface;
    ip6_addr address;
    ip6_addr last_source;  // of our packets to it
    net::MacAddress mac;
    bool is_router;
    std::uint32_t router_rank;
    std::uint64_t router_until;
    std::uint32_t path_mtu;
    std::uint32_t probes;
    std::uint64_t created, since, last_used;  // `since`: in this state, or the last probe
    net_q pending;

    bool has_mac() const { return state != State::kIncomplete; }
};

bool create_neighbour_cache();
void set_state(nd_entry& entry, nd_entry::State state);
// Sends what waits for it.
void learn(nd_entry& entry, const net::MacAddress& mac, nd_entry::State state);
// What a solicitation says of its sender: a new or changed link address is stale. Null for a group.
nd_entry* hear_of(net_if* iface, const ip6_addr& address, const net::MacAddress& mac);
// When it was the default router, the best other one takes its place.
void end_router_role(net_if* iface, const ip6_addr& address);
void set_default_router(net_if* iface, const ip6_addr& address, std::uint64_t until);
int resolve_and_send(net_pkt* packet, const ip6_addr& next_hop);
void request_timer();
void run_timer_if_due();

// ---- Options of neighbour discovery (discovery.cpp)

struct PrefixOption {
    static constexpr std::uint8_t kOnLink = 0x80;
    static constexpr std::uint8_t kAutonomous = 0x40;

    std::uint8_t length;
    std::uint8_t flags;
    std::uint32_t valid_s, preferred_s;
    ip6_addr prefix;
};
// Of those that hosts may go on using, in a router advertisement that follows the packet's IPv6
// header.
std::optional<PrefixOption> first_prefix(const net_pkt* advertisement);
// The advertisement by which a router withdraws a prefix, with its IPv6 header. Null without a
// buffer.
net_pkt* make_withdrawal(net_if* iface, const ip6_addr& router, const ip6_addr& prefix);

// An ICMPv6 error about a packet, still without its IPv6 header. Null without a buffer.
net_pkt* make_error(const net_pkt* packet, std::uint8_t type, std::uint8_t code,
                    std::uint32_t word);

}  // namespace ip6

// `offset` is that of the message. `is_tunnelled`: its hop limit proves nothing.
int icmp6_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset,
                bool is_tunnelled);
int nd_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset);
// Nothing: the packet is not for the pass-through, and is still the caller's.
std::optional<int> ip6_ecm_bridge(net_pkt* packet, const net::Ip6Header& header);
bool ip6_ecm_bridge_leads_to(const net_if* iface);

// Sets the packet's interface and next hop. It stays the caller's; 0 or `kNoRoute`.
int ip6_route_next_hop(net_pkt* packet, bool is_own);

ip6::nd_entry* nd_find(const ip6_addr& address, const net_if* iface);
ip6::nd_entry* nd_create(net_if* iface, const ip6_addr& address);
void nd_delete(ip6::nd_entry* entry);
void nd_timer();

// To `address` when `is_unicast`, else to its solicited-node group.
int ip6_send_neighbor_solicit(net_if* iface, const ip6_addr& source, const ip6_addr& address,
                              const ip6_addr& target, bool with_link_address, bool is_unicast);
int ip6_send_neighbor_advert(net_if* iface, const ip6_addr& destination, const ip6_addr& target,
                             bool is_solicited);
// The forwarded packet stays the caller's.
int ip6_send_redirect(const net_pkt* forwarded, const ip6_addr& destination,
                      const ip6_addr& next_hop, net_if* iface);
