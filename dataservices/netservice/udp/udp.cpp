// The list of connections, and output.
#include <algorithm>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/udp/inner.h"

using sock::Address;
using sock::Endpoint;

udp_upcall udp_rx_hook;
int (*udp_dns_hook)(net_pkt* packet, const udp_pseudo_header& header);

namespace udp {

udp_conn* connections;
udp_statistics stats;

namespace {

udp_conn** link_to(const udp_conn* connection) {
    udp_conn** link = &connections;
    while (*link != nullptr && *link != connection) link = &(*link)->next;
    return link;
}

bool is_twin(const udp_conn& old, const udp_conn& wanted) {
    if (old.local.address.family != wanted.local.address.family) return false;
    if (old.local.port != wanted.local.port || old.foreign.port != wanted.foreign.port)
        return false;
    const bool same_peer = old.foreign.address == wanted.foreign.address;
    if (old.local.address.family == sock::kInet6) return old.local.address.any() || same_peer;
    return same_peer && old.local.address == wanted.local.address;
}

udp_conn* open(const udp_conn& wanted) {
    const net::Locked locked;
    for (const udp_conn* old = connections; old != nullptr; old = old->next) {
        if (is_twin(*old, wanted)) return nullptr;
    }
    return add_connection(wanted);
}

std::optional<Address> choose_source(const net_sock* so, const Address& to, net_if* iface) {
    if (iface == nullptr) return sock::source_for(so, to);
    if (to.family == sock::kInet) return Address::v4(iface->address);
    const ip6_inaddr* record = ip6_find_route_if(to.six(), iface);
    return record != nullptr ? std::optional(Address::v6(record->address)) : std::nullopt;
}

void write_header(net_pkt* packet, const Endpoint& from, const Endpoint& to) {
    ByteWriter out(packet->data, kHeaderSize);
    out.be16(from.port);
    out.be16(to.port);
    out.be16(packet->total_length);
    ByteWriter checksum_field = out;
    out.be16(0);
    const std::uint16_t sum = sock::checksum(from.address, to.address, net::kUdp, packet);
    checksum_field.be16(sum != 0 ? sum : 0xFFFF);  // 0 would say that there is none
}

}  // namespace

udp_conn* add_connection(const udp_conn& connection) {
    auto* added = static_cast<udp_conn*>(net_calloc(sizeof(udp_conn)));
    if (added == nullptr) return nullptr;
    *added = connection;
    *link_to(nullptr) = added;
    return added;
}

int output(const net_sock* so, Endpoint from, const Endpoint& to, net_pkt* packet) {
    const bool lacks_interface = to.address.limited_broadcast() && packet->iface == nullptr;
    const auto source = from.address.any() || from.address.multicast()
                            ? choose_source(so, to.address, packet->iface)
                            : from.address;
    if (!source || lacks_interface) {
        MSG(kMsgHigh, "UDP: no address to send from, dropped the datagram to port %u", to.port);
        ++stats.out_no_source;
        pk_free(packet);
        return net::kNoSource;
    }
    from.address = *source;

    packet = net::prepend(packet, kHeaderSize);
    if (packet == nullptr) {
        MSG(kMsgHigh, "UDP: no buffer, dropped the datagram to port %u", to.port);
        ++stats.out_no_buffer;
        return net::kNoBuffer;
    }
    write_header(packet, from, to);
    sock::attach_options(so, packet);
    ++stats.udpOutDatagrams;
    const int result = sock::send_ip(net::kUdp, from.address, to.address, packet);
    if (result != 0) ++stats.out_failed;
    return result;
}

}  // namespace udp

udp_conn* udp_open(ip_addr foreign, std::uint16_t foreign_port, std::uint16_t local_port,
                   udp_upcall upcall, void* user) {
    return udp::open({nullptr,
                      {{sock::kInet}, local_port},
                      {Address::v4(foreign), foreign_port},
                      upcall,
                      user,
                      false,
                      false});
}

udp_conn* udp6_open(const ip6_addr* local, std::uint16_t foreign_port, std::uint16_t local_port,
                    udp_upcall upcall, void* user) {
    const Address own = Address::v6(local != nullptr ? *local : ip6_addr{});
    return udp::open(
        {nullptr, {own, local_port}, {{sock::kInet6}, foreign_port}, upcall, user, false, false});
}

void udp_close(udp_conn* connection) {
    const net::Locked locked;
    udp_conn** link = udp::link_to(connection);
    if (*link == nullptr) return;
    *link = connection->next;
    net_free(connection);
}

net_pkt* udp_alloc(std::uint32_t length, std::uint32_t option_length) {
    return net::alloc_packet(net::Ip4Header::kSize + option_length + udp::kHeaderSize, length);
}

net_pkt* udp6_alloc(std::uint32_t length) {
    return net::alloc_packet(net::Ip6Header::kSize + udp::kHeaderSize, length);
}

std::uint32_t udp_max_payload(sock::Family family) {
    const std::uint32_t kept_for_headers = family == sock::kInet ? 40 : 64;
    return std::min<std::uint32_t>(pk_largest_size(), UINT16_MAX) - kept_for_headers;
}

int udp_send(std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet) {
    const net::Locked locked;
    return udp::output(nullptr, {{sock::kInet}, local_port},
                       {Address::v4(packet->foreign_host), foreign_port}, packet);
}

int udp6_send(const ip6_addr& destination, std::uint32_t scope_index, std::uint16_t foreign_port,
              std::uint16_t local_port, net_pkt* packet) {
    const net::Locked locked;
    if (packet->iface == nullptr && (destination.is_link_local() || destination.is_multicast())) {
        packet->iface = net::interface_of_scope(scope_index);
    }
    return udp::output(nullptr, {{sock::kInet6}, local_port},
                       {Address::v6(destination), foreign_port}, packet);
}

int udp_send_on_if(std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet,
                   int interface_index) {
    const net::Locked locked;
    packet->iface = net_if_get_by_index(interface_index);
    if (packet->iface != nullptr && packet->iface->address != 0) {
        return udp_send(foreign_port, local_port, packet);
    }
    MSG(kMsgHigh, "The interface on which you trying resolution is not in call or down");
    pk_free(packet);
    return net::kFailed;
}

int udp6_send_on_if(const ip6_addr& destination, std::uint32_t scope_index,
                    std::uint16_t foreign_port, std::uint16_t local_port, net_pkt* packet,
                    int interface_index) {
    const net::Locked locked;
    net_if* iface = packet->iface = net_if_get_by_index(interface_index);
    const ip6_inaddr* own = iface != nullptr ? ip6_find_route_if(destination, iface) : nullptr;
    if (own != nullptr && !own->address.is_unspecified()) {
        return udp6_send(destination, scope_index, foreign_port, local_port, packet);
    }
    MSG(kMsgHigh, "The interface on which you trying resolution is not in call or down\n");
    pk_free(packet);
    return net::kFailed;
}

bool udp_port_in_use(std::uint16_t local_port) {
    for (const udp_conn* one = udp::connections; one != nullptr; one = one->next) {
        if (one->local.port == local_port) return true;
    }
    return false;
}

udp_statistics udp_stats_get() {
    const net::Locked locked;
    return udp::stats;
}
