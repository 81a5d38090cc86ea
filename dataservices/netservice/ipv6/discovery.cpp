// The messages of neighbour discovery (RFC 4861), in and out.
#include <algorithm>

#include "dataservices/netservice/ipv6/inner.h"

using ip6::nd_entry;
using ip6::PrefixOption;
using net::IcmpHeader;
using net::Ip6Header;
using State = nd_entry::State;

namespace {

enum : std::uint8_t {
    kSourceLinkAddress = 1,
    kTargetLinkAddress = 2,
    kPrefixInformation = 3,
    kRedirectedHeader = 4,
    kMtuOption = 5,
};
constexpr std::uint32_t kOptionUnit = 8;

// In the word of a neighbour advertisement.
constexpr std::uint32_t kIsRouter = 0x8000'0000;
constexpr std::uint32_t kSolicited = 0x4000'0000;
constexpr std::uint32_t kOverride = 0x2000'0000;
// In the flags of a router advertisement.
constexpr std::uint32_t kRouterRanks[] = {1, 2, 1, 0};  // by its two bits of preference

constexpr std::uint32_t kAdvertisementTimesBytes = 8;
// Packets keep their buffers for three such times while a neighbour is silent.
constexpr std::uint32_t kLongestRetransmitMs = 60000;
constexpr std::uint64_t kTwoHours = 2 * 3600 * ip6::kSecond;
constexpr net::MacAddress kLoopedBack = {'L', 'P', 'B', 'A', 'C', 'K'};

// ---- Options

// Calls `use` with the type and the content of each. False when one is empty or cut.
template <typename Use>
bool for_each_option(ByteReader in, Use use) {
    while (in.left() != 0) {
        const std::uint8_t type = in.u8();
        const std::uint32_t size = in.u8() * kOptionUnit;
        if (size == 0) return false;
        ByteReader content(in.bytes(size - 2));
        if (!in.ok()) return false;
        use(type, content);
    }
    return true;
}

template <typename Use>
void for_each_prefix(const ByteReader& options, Use use) {
    for_each_option(options, [&](std::uint8_t type, ByteReader& in) {
        if (type != kPrefixInformation) return;
        PrefixOption option{in.u8(), in.u8(), in.be32(), in.be32(), {}};
        in.skip(4);
        option.prefix = net::read_ip6(in);
        if (in.ok()) use(option);
    });
}

struct Options {
    std::optional<net::MacAddress> source, target;
    std::uint32_t mtu = 0;

    bool read(const ByteReader& options) {
        return options.ok() && for_each_option(options, [&](std::uint8_t type, ByteReader& in) {
                   if (type == kSourceLinkAddress) in.copy(source.emplace().data(), source->size());
                   if (type == kTargetLinkAddress) in.copy(target.emplace().data(), target->size());
                   if (type == kMtuOption && in.skip(2)) mtu = in.be32();
               });
    }
};

// ---- Output

class Message {
  public:
    Message(std::uint8_t type, std::uint32_t word) { IcmpHeader{type, 0, 0, word}.write(out_); }
    Message(const Message&) = delete;

    ByteWriter& out() { return out_; }
    void option(std::uint8_t type, std::uint32_t size) {
        out_.u8(type);
        out_.u8(static_cast<std::uint8_t>(size / kOptionUnit));
    }
    void link_address(std::uint8_t type, const net::MacAddress& mac) {
        option(type, kOptionUnit);
        out_.bytes(mac);
    }

    // With room for `more` bytes behind it.
    net_pkt* packet(net_if* iface, std::uint32_t more = 0) const {
        net_pkt* made = ip6_pkt_alloc(out_.size() + more, false);
        if (made == nullptr) {
            ++iface->ipv6.stats.not_sent;
            return nullptr;
        }
        net_pkt_copy_in(made, 0, bytes_, out_.size());
        made->iface = iface;
        return made;
    }

  private:
    std::uint8_t bytes_[64];
    ByteWriter out_{bytes_};
};

net_pkt* with_header(net_pkt* packet, const ip6_addr& source, const ip6_addr& destination) {
    if (packet == nullptr) return nullptr;
    return ip6::add_header(packet, {.next_header = net::kIcmp6,
                                    .hop_limit = ip6::kOnLinkHopLimit,
                                    .source = source,
                                    .destination = destination});
}

// Straight to the link: these messages are never routed or fragmented.
int send(net_pkt* packet, const ip6_addr& source, const ip6_addr& destination) {
    packet = with_header(packet, source, destination);
    return packet != nullptr ? ip6_link_send(packet, destination) : net::kNoBuffer;
}

ip6_addr link_local_of(const net_if* iface) {
    const ip6_inaddr* record = iface->ipv6.addresses[net::kLinkLocalSlot];
    return record != nullptr ? record->address : ip6_addr{};
}

// ---- Input. Each of these is false for a message that is not valid.

// On the cable the module is the router. A host there may be one too, but not for the module: what
// it advertises changes no way and no other link.
bool is_upstream(const net_if* iface) { return iface->mib.ifType != net::kEthernet; }

struct Received {
    net_if* iface;
    const Ip6Header& header;
    std::uint32_t word;
    ByteReader body;
};

std::optional<unsigned> slot_of(const net_if* iface, const ip6_addr& address) {
    for (unsigned slot = 0; slot < net::kRouterSlot && !address.is_unspecified(); ++slot) {
        const ip6_inaddr* record = iface->ipv6.addresses[slot];
        if (record != nullptr && record->address == address) return slot;
    }
    return {};
}

// Another node claims the address in that slot. Whether we give it up.
bool yield(net_if* iface, unsigned slot) {
    ip6_inaddr& record = *iface->ipv6.addresses[slot];
    if (record.flags & (net::kAddressUsable | net::kAddressDuplicate)) return false;
    if (slot != net::kLinkLocalSlot) {
        ip6_if_addr_delete(iface, slot);
        return true;
    }
    record.flags |= net::kAddressDuplicate;
    iface->ipv6.state = net::kDisabled;
    return true;
}

bool neighbour_solicitation(Received& in) {
    const ip6_addr target = net::read_ip6(in.body);
    const ip6_addr& sender = in.header.source;
    Options options;
    if (!options.read(in.body) || target.is_multicast()) return false;
    if (sender.is_unspecified() && options.source) return false;
    const auto slot = slot_of(in.iface, target);
    if (!slot || options.source == kLoopedBack) return true;

    if (sender.is_unspecified()) {
        if (!yield(in.iface, *slot))
            ip6_send_neighbor_advert(in.iface, net::kAllNodes, target, false);
        return true;
    }
    if (options.source) ip6::hear_of(in.iface, sender, *options.source);
    ip6_send_neighbor_advert(in.iface, sender, target, true);
    return true;
}

// RFC 4861, 7.2.5. False when the advertisement is not believed.
bool update(nd_entry& entry, const std::optional<net::MacAddress>& mac, std::uint32_t flags) {
    if (!entry.has_mac() && !mac) return false;
    const bool is_new = !entry.has_mac() || (mac && *mac != entry.mac);
    if (is_new && entry.has_mac() && !(flags & kOverride)) {
        if (entry.state == State::kReachable) ip6::set_state(entry, State::kStale);
        return false;
    }
    if (flags & kSolicited) {
        ip6::learn(entry, mac.value_or(entry.mac), State::kReachable);
    } else if (is_new) {
        ip6::learn(entry, *mac, State::kStale);
    }
    return true;
}

bool neighbour_advertisement(Received& in) {
    const ip6_addr target = net::read_ip6(in.body);
    Options options;
    if (!options.read(in.body) || target.is_multicast()) return false;
    if (in.header.destination.is_multicast() && (in.word & kSolicited)) return false;
    ip6::request_timer();
    if (const auto slot = slot_of(in.iface, target)) {
        yield(in.iface, *slot);
        return true;
    }
    nd_entry* entry = nd_find(target, in.iface);
    if (entry != nullptr && update(*entry, options.target, in.word) && !(in.word & kIsRouter)) {
        ip6::end_router_role(in.iface, target);
    }
    return true;
}

bool router_solicitation(Received& in) {
    Options options;
    if (!options.read(in.body)) return false;
    if (!options.source) return true;
    if (in.header.source.is_unspecified()) return false;
    ip6::hear_of(in.iface, in.header.source, *options.source);
    return true;
}

// The two-hour rule of RFC 4862: a forged advertisement cannot end a prefix at once.
std::uint64_t renewed(std::uint64_t valid_until, std::uint32_t advertised_s) {
    const std::uint64_t advertised = ip6::end_of_lifetime(advertised_s);
    return std::max(advertised, std::min(valid_until, net::long_ticks() + kTwoHours));
}

ip6_inaddr* record_for(net_if* iface, const ip6_addr& address, bool may_create) {
    if (const auto slot = slot_of(iface, address)) return iface->ipv6.addresses[*slot];
    if (!may_create || !(address.is_global() || address.is_unique_local())) return nullptr;
    for (unsigned slot = net::kGlobalSlot; slot < net::kRouterSlot; ++slot) {
        const ip6_inaddr* used = iface->ipv6.addresses[slot];
        if (used != nullptr && !used->address.is_unspecified()) continue;
        ip6_inaddr* record = ip6_if_addr_create(iface, slot, address);
        if (record != nullptr) record->valid_until = 0;
        return record;
    }
    return nullptr;
}

void form_address(net_if* iface, const PrefixOption& option) {
    if (option.length > 64 || iface->mib.ifPhysAddress == nullptr) return;
    const ip6_addr address =
        net::with_interface_id(ip6::cut_to(option.prefix, option.length), *iface);
    ip6_inaddr* record = record_for(iface, address, option.valid_s != 0);
    if (record == nullptr) return;
    record->prefix_length = option.length;
    record->flags |= net::kAddressPermanent;
    record->preferred_until = ip6::end_of_lifetime(option.preferred_s);
    record->valid_until = renewed(record->valid_until, option.valid_s);
}

void take_prefix(net_if* iface, const PrefixOption& option) {
    if (!(option.flags & PrefixOption::kOnLink) || option.length < 1 || option.length > 128) return;
    if (option.prefix.is_link_local() || option.preferred_s > option.valid_s) return;
    ip6::nd_prefix* entry = ip6::find_learnt_prefix(iface, option.prefix, option.length);
    if (entry == nullptr && option.valid_s != 0 && is_upstream(iface)) {
        entry = &ip6::learn_prefix(iface, option.prefix, option.length);
    }
    if (entry != nullptr) {
        entry->valid_until = renewed(entry->valid_until, option.valid_s);
        entry->preferred_until = ip6::end_of_lifetime(option.preferred_s);
    }
    if (option.flags & PrefixOption::kAutonomous) form_address(iface, option);
}

void take_router(const Received& in, const Options& options, std::uint8_t flags,
                 std::uint16_t lifetime_s) {
    const ip6_addr& router = in.header.source;
    nd_entry* entry = options.source ? ip6::hear_of(in.iface, router, *options.source)
                                     : nd_find(router, in.iface);
    if (lifetime_s == 0) return ip6::end_router_role(in.iface, router);

    const std::uint64_t until = ip6::end_of_lifetime(lifetime_s);
    ip6::set_default_router(in.iface, router, until);
    ip6::link_of(in.iface).is_soliciting = false;
    if (entry == nullptr) return;
    entry->is_router = true;
    entry->router_until = until;
    entry->router_rank = kRouterRanks[flags >> 3 & 3];
}

bool router_advertisement(Received& in) {
    const auto hop_limit = static_cast<std::uint8_t>(in.word >> 24);
    const auto flags = static_cast<std::uint8_t>(in.word >> 16);
    const std::uint32_t reachable_ms = in.body.be32();
    const std::uint32_t retransmit_ms = in.body.be32();
    Options options;
    if (!in.header.source.is_link_local() || !options.read(in.body)) return false;

    ip6::Link& link = ip6::link_of(in.iface);
    if (hop_limit != 0 && is_upstream(in.iface)) ip6::parameters.hop_limit = hop_limit;
    if (retransmit_ms != 0) {
        ip6::parameters.retransmit_time =
            net::ticks_of_ms(std::min(retransmit_ms, kLongestRetransmitMs));
    }
    if (reachable_ms != 0) {
        ip6::parameters.base_reachable_time = net::ticks_of_ms(reachable_ms);
        ip6::draw_reachable_time(link);
    }
    if (options.mtu >= net::kSmallestMtu6 && options.mtu <= pk_largest_size()) {
        in.iface->ipv6.mtu = in.iface->ipv6.link_mtu = options.mtu;
        if (is_upstream(in.iface)) ip6::parameters.link_mtu = options.mtu;
    }
    if (is_upstream(in.iface)) take_router(in, options, flags, static_cast<std::uint16_t>(in.word));
    for_each_prefix(in.body, [&](const PrefixOption& option) { take_prefix(in.iface, option); });
    return true;
}

bool dispatch(std::uint8_t type, Received& in) {
    switch (type) {
        case net::kRouterSolicitation:
            return router_solicitation(in);
        case net::kRouterAdvertisement:
            return router_advertisement(in);
        case net::kNeighbourSolicitation:
            return neighbour_solicitation(in);
        case net::kNeighbourAdvertisement:
            return neighbour_advertisement(in);
        default:
            return true;  // a router follows no redirect
    }
}

}  // namespace

int nd_input(net_pkt* packet, const Ip6Header& header, std::uint32_t offset) {
    // A message comes in one frame: RFC 6980 forbids to fragment it.
    ByteReader in(packet->bytes());
    IcmpHeader icmp;
    const bool is_sound = packet->next_segment == nullptr && in.skip(offset) && icmp.read(in) &&
                          icmp.code == 0 && header.hop_limit == ip6::kOnLinkHopLimit;
    Received received{packet->iface, header, icmp.word, in};
    if (is_sound && dispatch(icmp.type, received)) return net::drop(packet, net::kOk);
    return ip6::refuse(packet, &ip6_if_stats::icmp_errors, net::kBadArgument);
}

int ip6_send_router_solicit(net_if* iface) {
    if (iface == nullptr || !iface->has_ipv6()) return net::kBadArgument;
    ip6::Link& link = ip6::link_of(iface);
    link.is_soliciting = true;
    link.solicitations = 1;
    link.last_solicitation = net::long_ticks();
    net::wake(net::Signal::kArpNatTick);
    return send(Message(net::kRouterSolicitation, 0).packet(iface), {}, net::kAllRouters);
}

int ip6_send_neighbor_solicit(net_if* iface, const ip6_addr& source, const ip6_addr& address,
                              const ip6_addr& target, bool with_link_address, bool is_unicast) {
    Message message(net::kNeighbourSolicitation, 0);
    message.out().bytes(target.bytes);
    if (with_link_address) message.link_address(kSourceLinkAddress, iface->mac());
    return send(message.packet(iface), source,
                is_unicast ? address : net::solicited_node_group(address));
}

int ip6_send_neighbor_advert(net_if* iface, const ip6_addr& destination, const ip6_addr& target,
                             bool is_solicited) {
    Message message(net::kNeighbourAdvertisement,
                    kOverride | kIsRouter | (is_solicited ? kSolicited : 0));
    message.out().bytes(target.bytes);
    message.link_address(kTargetLinkAddress, iface->mac());
    return send(message.packet(iface), target, destination);
}

int ip6_send_redirect(const net_pkt* forwarded, const ip6_addr& destination,
                      const ip6_addr& next_hop, net_if* iface) {
    const nd_entry* target = nd_find(next_hop, iface);
    if (target == nullptr) return net::kNoBuffer;
    Message message(net::kIcmp6Redirect, 0);
    message.out().bytes(next_hop.bytes);
    message.out().bytes(destination.bytes);
    if (target->has_mac()) message.link_address(kTargetLinkAddress, target->mac);

    // The message is never fragmented, so the link's MTU bounds it too.
    constexpr std::uint32_t kFixedBytes = 96;
    const std::uint32_t most =
        std::min(pk_largest_size() - net::largest_link_header(), iface->ipv6.mtu);
    const std::uint32_t quoted = std::min(
        forwarded->total_length, most - kFixedBytes - (target->has_mac() ? kOptionUnit : 0));
    const std::uint32_t padded = (quoted + kOptionUnit - 1) / kOptionUnit * kOptionUnit;
    message.option(kRedirectedHeader, kOptionUnit + padded);
    message.out().fill(0, 6);

    net_pkt* packet = message.packet(iface, padded);
    if (packet == nullptr) return net::kNoBuffer;
    const std::uint8_t zeros[kOptionUnit] = {};
    net_pkt_copy_chain(packet, message.out().size(), forwarded, 0, quoted);
    net_pkt_copy_in(packet, message.out().size() + quoted, zeros, padded - quoted);
    ++ip6::stats_of(forwarded).redirects_sent;
    return send(packet, link_local_of(iface), Ip6Header::of(forwarded).source);
}

std::optional<PrefixOption> ip6::first_prefix(const net_pkt* advertisement) {
    ByteReader in(advertisement->bytes());
    if (!in.skip(Ip6Header::kSize + IcmpHeader::kSize + kAdvertisementTimesBytes)) return {};
    std::optional<PrefixOption> first;
    for_each_prefix(in, [&](const PrefixOption& option) {
        if (option.preferred_s != 0) first = first.value_or(option);
    });
    return first;
}

net_pkt* ip6::make_withdrawal(net_if* iface, const ip6_addr& router, const ip6_addr& prefix) {
    constexpr std::uint32_t kHopLimit = 64;
    constexpr std::uint32_t kValidSeconds = 2;
    constexpr std::uint32_t kPreferredSeconds = 1;
    Message message(net::kRouterAdvertisement, kHopLimit << 24);
    ByteWriter& out = message.out();
    out.fill(0, kAdvertisementTimesBytes);
    message.link_address(kSourceLinkAddress, iface->mac());
    message.option(kPrefixInformation, 4 * kOptionUnit);
    out.u8(64);
    out.u8(PrefixOption::kOnLink | PrefixOption::kAutonomous);
    out.be32(kValidSeconds);
    out.be32(kPreferredSeconds);
    out.be32(0);
    out.bytes(prefix.bytes);
    return with_header(message.packet(iface), router, net::kAllNodes);
}
