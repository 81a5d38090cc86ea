#include <algorithm>
#include <array>

#include "dataservices/netservice/nat/inner.h"
#include "dataservices/netservice/port/hooks.h"

namespace nat {

nat_statistics stats;

namespace {

using net::Ip4Header;

constexpr std::uint32_t kQuotedBytes = 8;  // behind the quoted header; UDP's header is as long
// An error with its quotation, or TCP's header with its options.
constexpr std::uint32_t kMostHeaderBytes =
    2 * Ip4Header::kLongest + net::IcmpHeader::kSize + kTcpHeaderSize;

struct Network {
    ip_addr address = 0, mask = 0;

    bool covers(ip_addr other) const { return ((other ^ address) & mask) == 0; }
    ip_addr broadcast() const { return address | ~mask; }
};

struct {
    bool is_enabled = false;
    Network inside;
    ip_addr outside = 0;
    net_if* link;  // the outside one, whose address may have changed since
    std::optional<ip_addr> dmz_host;
} g;

// ---- Which way

enum class Way { kOutbound, kInbound, kUnchanged, kForbidden };

bool is_for_many(ip_addr destination) {
    return destination == 0 || destination == net::kBroadcast ||
           destination == g.inside.broadcast() || net::is_multicast(destination);
}

Way classify(const Ip4Header& ip) {
    if (ip.version() != 4) ++stats.not_ipv4;
    const bool is_known =
        ip.protocol == net::kIcmp || ip.protocol == net::kTcp || ip.protocol == net::kUdp;
    const bool is_own_or_nobodys = ip.source == 0 || ip.source == net::kBroadcast ||
                                   ip.source == g.inside.address || ip.source == g.outside;
    if (ip.version() != 4 || !is_known || is_own_or_nobodys || is_for_many(ip.destination)) {
        return Way::kUnchanged;
    }
    if (g.inside.covers(ip.source)) {
        const bool stays =
            g.inside.covers(ip.destination) || net_if_find_by_address(ip.destination);
        return stays ? Way::kUnchanged : Way::kOutbound;
    }
    if (ip.destination == g.outside) return Way::kInbound;
    // The loopback and the other data calls are none of NAT's business. Private networks may give
    // them addresses of the host's network.
    const bool is_own =
        ip.destination != g.inside.address && net_if_find_by_address(ip.destination) != nullptr;
    return g.inside.covers(ip.destination) && !is_own ? Way::kForbidden : Way::kUnchanged;
}

bool is_from_cable(const net_pkt* packet) {
    return packet->iface->index() == net::kEcmIndex && !(packet->flags & kPacketLooped);
}

// A host that still has an address of the cable's earlier network asks all DHCP servers for it, and
// ours must tell it that this is over.
bool asks_dhcp_servers(const net_pkt* packet) {
    constexpr std::uint16_t kServerPort = 67;
    const auto ip = Ip4Header::of(packet);
    net::Peek<4> ports(packet, ip.size());
    ports.reader().skip(2);
    return ip.destination == net::kBroadcast && ip.protocol == net::kUdp && ip.offset() == 0 &&
           ports.reader().be16() == kServerPort;
}

// Whether nobody on the cable can have the address that the packet is said to come from. The module
// would take the sender for a server, or for itself.
bool has_false_source(const net_pkt* packet) {
    const net_if& iface = *packet->iface;
    const ip_addr source = Ip4Header::of(packet).source;
    if (!is_from_cable(packet) || source == 0) return false;
    if (Network{iface.address, iface.mask}.covers(source)) return source == iface.address;
    if (asks_dhcp_servers(packet)) return false;
    ip_addr unused;
    return ip_route_get_if(source, &unused) != &iface;  // a customer module may know a way
}

// The host's packets that no mapping carries: by another protocol, from an address that it has
// elsewhere, or while it has no call and others' are up. No answer would find back, and a network
// may end the call of a module that sends as somebody else.
bool would_leave_as_it_is(const net_pkt* packet) {
    const net_if& iface = *packet->iface;
    const ip_addr destination = Ip4Header::of(packet).destination;
    return is_from_cable(packet) && !Network{iface.address, iface.mask}.covers(destination) &&
           !is_for_many(destination) && net_if_find_by_address(destination) == nullptr;
}

bool has_whole_header(const Datagram& datagram) {
    if (datagram.ip().protocol == net::kTcp) {
        return datagram.has_transport(kTcpHeaderSize) &&
               tcp_header_size(datagram) >= kTcpHeaderSize &&
               datagram.has_transport(tcp_header_size(datagram));
    }
    if (datagram.is_icmp_error()) return datagram.quoted().has_transport(kQuotedBytes);
    return datagram.has_transport(kQuotedBytes);
}

// ---- The path

bool exceeds_mtu(const net_pkt* packet, const net_if& iface) {
    return packet->total_length + iface.link_header > iface.mtu;
}

// The host's packets leave by its own call, and by none when that has ended, whatever networks and
// routes others have.
net_if* way_out() { return g.link->address == g.outside ? g.link : nullptr; }

bool can_go_out(const net_pkt* packet) {
    const auto ip = Ip4Header::of(packet);
    const net_if* out = way_out();
    if (out == nullptr) {
        ++ip_mib.ipOutNoRoutes;
        return false;
    }
    if (!ip.dont_fragment() || !exceeds_mtu(packet, *out)) return true;
    if (!ip.is_fragment()) {
        icmp_destun(net::kFragmentationNeeded, ip.source, packet->iface->address, packet, out);
    }
    ++ip_mib.ipFragFails;
    return false;
}

// The beginning of a packet as it came: an error must quote that.
struct Original {
    explicit Original(const net_pkt* packet)
        : ip(Ip4Header::of(packet)), size(std::min(packet->length, ip.size() + kQuotedBytes)) {
        std::copy_n(packet->data, size, bytes.begin());
    }

    Ip4Header ip;
    std::uint32_t size;
    std::array<std::uint8_t, Ip4Header::kLongest + kQuotedBytes> bytes;
};

int send(Direction direction, net_pkt* packet, const Original& original) {
    ip_addr next_hop = Ip4Header::of(packet).destination;
    net_if* out = direction == kOut ? way_out() : ip_route_get_if_pkt(packet, &next_hop);
    if (out == nullptr) {
        ++ip_mib.ipOutNoRoutes;
        return net::drop(packet, net::kNoRoute);
    }
    if (original.ip.protocol == net::kTcp && original.ip.offset() == 0) {
        net::fit_segment_size(packet, original.ip.size(), out->mtu - out->link_header);
    }
    const bool is_too_long = exceeds_mtu(packet, *out);
    if (is_too_long && original.ip.dont_fragment()) {
        std::copy_n(original.bytes.begin(), original.size, packet->data);
        icmp_destun(net::kFragmentationNeeded, original.ip.source, packet->iface->address, packet,
                    out);
        ++ip_mib.ipFragFails;
        return net::drop(packet, net::kBadArgument);
    }
    packet->iface = out;
    packet->flags = kPacketForwarded;
    return is_too_long ? ip_fragment(packet, next_hop) : ip_link_send(packet, next_hop);
}

// ---- The verdicts

Verdict by_entry(nat_entry* entry, Direction direction) {
    if (entry == nullptr) return {Verdict::kDrop};
    return {Verdict::kTranslate, direction == kOut ? entry->outside : entry->inside, entry};
}

bool is_reply_to_ping(const Datagram& datagram) {
    return datagram.ip().protocol == net::kIcmp &&
           (datagram.icmp_type() == net::kIcmpEchoReply ||
            datagram.icmp_type() == net::kIcmpTimestampReply);
}

Verdict judge_outbound(const Datagram& datagram) {
    const ip_addr outside = g.outside;
    if (datagram.is_icmp_error()) {
        const Datagram quoted = datagram.quoted();
        const End inside = quoted.destination();
        nat_entry* entry = find_by_inside(quoted.ip().protocol, inside, outside, quoted.source());
        // Only the DMZ host gets what has no mapping. From others it would be about the module's.
        if (entry != nullptr || g.dmz_host != inside.address) return by_entry(entry, kOut);
        return {Verdict::kTranslate, {outside, inside.port}};
    }
    const std::uint8_t protocol = datagram.ip().protocol;
    const End inside = datagram.source(), remote = datagram.destination();
    // Who has asked knows its answer by the identifier.
    if (is_reply_to_ping(datagram)) return {Verdict::kTranslate, {outside, inside.port}};
    nat_entry* entry = find_by_inside(protocol, inside, outside, remote);
    if (entry == nullptr) {
        // The identifier of an echo stays, unless the module asks with it, or another host asks the
        // same server. So does the port of the DMZ host's datagrams: they may be answers.
        const End same = {outside, inside.port};
        const bool may_answer = protocol == net::kUdp && g.dmz_host == inside.address;
        const bool can_stay = (protocol == net::kIcmp || may_answer) &&
                              !is_own_port(protocol, inside.port) &&
                              find_by_outside(protocol, same, remote) == nullptr;
        entry = create(protocol, inside, can_stay ? same : End{outside}, remote);
    }
    return by_entry(entry, kOut);
}

// Whatever asks has a mapping, so an answer without one is the module's own. An error about a
// question is an answer, too.
Verdict judge_inbound(const Datagram& datagram) {
    const bool is_error = datagram.is_icmp_error();
    const Datagram about = is_error ? datagram.quoted() : datagram;
    const std::uint8_t protocol = about.ip().protocol;
    const End outside = is_error ? about.source() : about.destination();
    const End remote = is_error ? about.destination() : about.source();
    const bool has_ports = protocol == net::kTcp || protocol == net::kUdp;
    const bool is_answer = !has_ports && is_error != is_reply_to_ping(about);

    nat_entry* entry =
        has_ports || is_answer ? find_by_outside(protocol, outside, remote) : nullptr;
    if (entry == nullptr && is_bare_syn(datagram)) entry = claim_ftp_data(outside, remote);
    if (entry != nullptr) return by_entry(entry, kIn);

    if (!g.dmz_host || is_answer || (has_ports && is_own_port(protocol, outside.port))) {
        return {Verdict::kLocal};
    }
    const End host = {*g.dmz_host, outside.port};
    if (datagram.ip().protocol != net::kTcp) return {Verdict::kTranslate, host};
    return by_entry(outside.port != 0 ? create(protocol, host, outside, remote) : nullptr, kIn);
}

void count(nat_entry* entry, Direction direction, std::uint32_t bytes) {
    ++(direction == kOut ? stats.packets_out : stats.packets_in);
    (direction == kOut ? stats.bytes_out : stats.bytes_in) += bytes;
    if (entry != nullptr) ++entry->traffic[direction].packets;
}

void take(Direction direction, net_pkt* packet, net_q& local) {
    const bool is_pulled =
        net_pkt_pullup(&packet, std::min(packet->total_length, kMostHeaderBytes)) == 0;
    const Datagram datagram(packet->bytes());
    if (!is_pulled || (datagram.ip().offset() == 0 && !has_whole_header(datagram))) {
        ++ip_mib.ipInDiscards;
        return pk_free(packet);
    }
    if (direction == kOut && !is_ftp_control(datagram) && !can_go_out(packet))
        return pk_free(packet);
    if (datagram.ip().is_fragment()) return take_fragment(direction, packet, local);
    carry_out(judge(direction, packet), direction, packet, local);
}

}  // namespace

Verdict judge(Direction direction, const net_pkt* packet) {
    const Datagram datagram(packet->bytes());
    return direction == kOut ? judge_outbound(datagram) : judge_inbound(datagram);
}

void carry_out(const Verdict& verdict, Direction direction, net_pkt* packet, net_q& local) {
    if (verdict.action == Verdict::kDrop) return pk_free(packet);
    if (verdict.action == Verdict::kLocal) return net_q_put(&local, packet);
    const Original original(packet);
    if (original.ip.protocol == net::kTcp && original.ip.offset() == 0) {
        packet = follow_tcp(*verdict.entry, direction, packet);
        if (packet == nullptr) return;
    }
    Datagram(packet->bytes()).translate(direction, verdict.to);
    count(verdict.entry, direction, packet->total_length);
    send(direction, packet, original);
}

}  // namespace nat

using nat::g;

void nat_config_ifaces(bool enable, int inside_index, int outside_index) {
    const net::Locked lock;
    const net_if* inside = net_if_get_by_index(inside_index);
    net_if* outside = net_if_get_by_index(outside_index);
    if (!enable || inside == nullptr || outside == nullptr) return nat_db_clear();
    if (outside->address != g.outside) nat::clear_entries();
    g.is_enabled = true;
    g.link = outside;
    g.inside = {inside->address, inside->mask};
    g.outside = outside->address;
}

void nat_pause() {
    const net::Locked lock;
    g.is_enabled = false;
}

void nat_set_config(ip_addr dmz_host, bool is_on) {
    const net::Locked lock;
    g.dmz_host = is_on ? std::optional(dmz_host) : std::nullopt;
}

void nat_db_clear() {
    const net::Locked lock;
    g.is_enabled = false;
    nat::clear_fragments();
    nat::clear_entries();
    nat::stats = {};
}

nat_statistics nat_stats_get() {
    const net::Locked lock;
    return nat::stats;
}

int nat_input(net_pkt* packet, net_pkt** list, int* count) {
    using nat::Way;
    if (nat::has_false_source(packet)) {
        ++ip_mib.ipInAddrErrors;
        return net::drop(packet, 0);
    }
    const Way way = g.is_enabled ? nat::classify(net::Ip4Header::of(packet)) : Way::kUnchanged;
    if (way == Way::kUnchanged) {
        if (!nat::would_leave_as_it_is(packet)) return 1;
        ++ip_mib.ipOutNoRoutes;
        return net::drop(packet, 0);
    }
    if (way == Way::kForbidden) {
        ++nat::stats.aimed_inside;
        return net::drop(packet, 0);
    }
    net_q local{};
    nat::take(way == Way::kOutbound ? nat::kOut : nat::kIn, packet, local);
    *list = local.head;
    *count = static_cast<int>(local.length);
    return local.length != 0;
}

void nat_age() {
    nat::age_fragments();
    nat::age_entries();
}

int nat_busy() { return nat::is_ageing() || nat::holds_fragments() ? -1 : 0; }

void nat_enter_hooks() {
    net::hooks.nat_input = nat_input;
    net::hooks.nat_age = nat_age;
    net::hooks.nat_busy = nat_busy;
    net::hooks.nat_db_clear = nat_db_clear;
    net::hooks.nat_holds_port = nat_holds_port;
}
