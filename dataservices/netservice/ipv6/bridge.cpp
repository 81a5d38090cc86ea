// The pass-through: the tethered host takes its IPv6 addresses from the modem's network, as if it
// were on the link of its data call itself.
#include <algorithm>
#include <string_view>
#include <utility>

#include "dataservices/netservice/ipv6/inner.h"

using net::Ip6Header;

namespace {

bool is_on;
bool has_call;   // of its own; else the host's packets go nowhere
int link_index;  // of that call

struct Known {
    ip6_addr address;
    net::MacAddress mac{};
    std::uint64_t next_news = 0;  // when it may be told again that its prefix is an old one
};

struct {
    ip6_addr link_local;
    // Addresses behind the cable, also of the host's containers and of users behind it. The one
    // that has sent last comes first.
    std::array<Known, 128> known;
    ip6_addr router, prefix;  // of the network's last advertisement
    ip6_addr old_prefix;      // to be withdrawn with the next one
} host;

net_if* cable() { return net_if_get_by_index(net::kEcmIndex); }
net_if* link() { return net_if_get_by_index(link_index); }

Known* find(const ip6_addr& address) {
    return std::ranges::find(host.known, address, &Known::address);
}

bool is_the_hosts(const ip6_addr& address) { return find(address) != host.known.end(); }

net::MacAddress mac_of(const ip6_addr& address) {
    const Known* known = find(address);
    return known != host.known.end() ? known->mac : cable()->peer;
}

void note(const ip6_addr& address, const net::MacAddress& mac) {
    if (address.is_link_local()) host.link_local = address;
    Known* place = find(address);
    if (place == host.known.end()) *--place = {.address = address};
    place->mac = mac;
    std::rotate(host.known.begin(), place, place + 1);
}

int send_to_host(net_pkt* packet, bool to_all) {
    packet = net::flatten(packet);
    if (packet == nullptr) return net::kNoBuffer;
    packet->iface = cable();
    packet->flags = to_all ? kPacketBroadcast : 0;
    return ip6::send_frame(packet, mac_of(Ip6Header::of(packet).destination));
}

// In the router's name: some hosts keep for each router what it has said, and would end the address
// also when the next call has brought the same one.
int withdraw(const ip6_addr& prefix) {
    if (cable() == nullptr || !cable()->is_up() || prefix.is_unspecified()) return net::kFailed;
    net_pkt* packet = ip6::make_withdrawal(cable(), host.router, prefix);
    return packet != nullptr ? send_to_host(packet, true) : net::kNoBuffer;
}

// Of a message right behind the IPv6 header.
std::optional<std::uint8_t> icmp_type(const net_pkt* packet, const Ip6Header& header) {
    net::IcmpHeader icmp;
    if (header.next_header != net::kIcmp6 || !net::read_at(packet, Ip6Header::kSize, icmp))
        return {};
    return icmp.type;
}

// All that a host sends shows its address. Before it takes one, it asks whether that is free, and
// sends this from none.
void learn_from_host(const net_pkt* packet, const Ip6Header& header) {
    if (!header.source.is_unspecified()) return note(header.source, cable()->peer);
    if (icmp_type(packet, header) != net::kNeighbourSolicitation) return;
    net::Peek<sizeof(ip6_addr)> field(packet, Ip6Header::kSize + net::IcmpHeader::kSize);
    note(net::read_ip6(field.reader()), cable()->peer);
}

void learn_from_advertisement(const net_pkt* packet, const ip6_addr& router) {
    const auto option = ip6::first_prefix(packet);
    if (!option) return;
    const ip6_addr prefix = ip6::cut_to(option->prefix, 64);
    withdraw(std::exchange(host.old_prefix, {}));
    if (prefix != host.prefix) withdraw(host.prefix);  // of another address that the call had
    host.prefix = prefix;
    host.router = router;
    if (host.link_local.is_unspecified()) return;
    ip6_addr predicted = host.link_local;
    std::copy_n(host.prefix.bytes.begin(), 8, predicted.bytes.begin());
    note(predicted, mac_of(host.link_local));
}

// The modem tells the module how long a packet may be; the network need not tell the host.
int refuse_long(net_pkt* packet, const Ip6Header& header) {
    net_pkt* message = ip6::make_error(packet, net::kIcmp6TooBig, 0, link()->ipv6.link_mtu);
    if (message != nullptr) {
        message = ip6::add_header(message, {.next_header = net::kIcmp6,
                                            .hop_limit = ip6::kOnLinkHopLimit,
                                            .source = header.destination,
                                            .destination = header.source});
    }
    if (message != nullptr) send_to_host(message, false);
    return net::drop(packet, net::kBadArgument);
}

// What hosts of one network say to each other. Nobody would hear it, but it counts on the data
// plan.
bool is_local_talk(const Ip6Header& header) {
    constexpr ip6_addr kDhcpServers = net::ipv6({0xFF02, 0, 0, 0, 0, 0, 1, 2});
    return header.destination.is_multicast() && header.next_header != net::kIcmp6 &&
           header.destination != kDhcpServers;
}

// A host that slept may have missed the network's new prefix. The routers say it once more, and
// with that the old one ends. For each address, as others may still sleep, and again, as an answer
// may get lost; but connections go on trying from an old one for a while.
void note_old_prefix(const ip6_addr& source) {
    constexpr std::uint64_t kPause = 600 * ip6::kSecond;
    const ip6_addr prefix = ip6::cut_to(source, 64);
    const bool is_old =
        source.is_global() && !host.prefix.is_unspecified() && prefix != host.prefix;
    Known& sender = host.known.front();
    if (!is_old || net::long_ticks() < sender.next_news) return;
    sender.next_news = net::long_ticks() + kPause;
    host.old_prefix = prefix;
    ip6_send_router_solicit(link());
}

int to_modem(net_pkt* packet, const Ip6Header& header) {
    // A server would take it for the module's.
    if (ip6::own_address(header.source, link()) != nullptr)
        return ip6::refuse(packet, &ip6_if_stats::address_errors, net::kNotBridged);
    learn_from_host(packet, header);
    if (is_local_talk(header)) return net::drop(packet, net::kNotBridged);
    if (!has_call || link()->ipv6.state != net::kUp) return net::drop(packet, net::kFailed);
    note_old_prefix(header.source);
    if (packet->total_length > link()->ipv6.link_mtu) return refuse_long(packet, header);
    if (header.next_header == net::kTcp)
        net::fit_segment_size(packet, Ip6Header::kSize, link()->ipv6.link_mtu);
    packet->iface = link();
    packet->flags = kPacketForwarded;
    return ip6_link_send(packet, header.destination);
}

// The module needs the network's routers as well as the host.
void share_advertisement(const net_pkt* packet, const Ip6Header& header) {
    learn_from_advertisement(packet, header.source);
    net_pkt* copy = net::copy_packet(packet);
    if (copy != nullptr) send_to_host(copy, header.destination.is_multicast());
}

// DHCPv6 tells the name servers where the routers name none. Its answer goes to the link-local
// address that has asked.
bool is_dhcp_answer(const net_pkt* packet, const Ip6Header& header) {
    constexpr std::uint16_t kClientPort = 546;
    net::Peek<4> ports(packet, Ip6Header::kSize);
    ports.reader().skip(2);
    return header.next_header == net::kUdp && ports.reader().be16() == kClientPort;
}

int to_host(net_pkt* packet, const Ip6Header& header) {
    const auto type = icmp_type(packet, header);
    if (header.source.is_link_local() && type) {
        if (type == net::kNeighbourAdvertisement) return send_to_host(packet, false);
        return net::drop(packet, net::kNotBridged);
    }
    if (!header.destination.is_global() && !is_dhcp_answer(packet, header)) {
        return net::drop(packet, net::kFailed);
    }
    if (!is_the_hosts(header.destination)) return net::drop(packet, net::kNotBridged);
    return send_to_host(packet, false);
}

}  // namespace

std::optional<int> ip6_ecm_bridge(net_pkt* packet, const Ip6Header& header) {
    if (!is_on || (packet->flags & kPacketLooped)) return {};
    if (std::string_view(packet->iface->name).starts_with("ecm")) return to_modem(packet, header);
    if (packet->iface != link() || !has_call || !cable()->is_up()) return {};
    if (ip6::own_address(header.destination, packet->iface) != nullptr) return {};
    if (header.source.is_link_local() && icmp_type(packet, header) == net::kRouterAdvertisement) {
        share_advertisement(packet, header);
        return {};
    }
    return to_host(packet, header);
}

void ip6_ecm_bridge_enable(bool on) {
    if (cable() == nullptr) return;
    is_on = on;
    cable()->mib.ifAdminStatus = cable()->mib.ifOperStatus = on ? net::kUp : net::kDown;
    cable()->ipv6.state = on ? net::kUp : net::kDown;  // the module itself talks to nobody there
    if (!on) cable()->peer = {};
}

void ip6_ecm_bridge_set_rmnet(bool on, int index) {
    has_call = on;
    link_index = index;
}
bool ip6_ecm_bridge_is_on() { return is_on; }
bool ip6_ecm_bridge_leads_to(const net_if* iface) { return is_on && has_call && iface == link(); }
void ip6_ecm_bridge_forget() { host = {}; }

int ip6_ecm_withdraw_prefix() { return withdraw(std::exchange(host.prefix, {})); }
