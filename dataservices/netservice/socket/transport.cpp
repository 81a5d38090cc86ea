#include "dataservices/netservice/socket/transport.h"

#include <algorithm>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"

namespace sock {
namespace {

net_if* multicast_interface(const net_sock* so) {
    return so != nullptr && so->so_mopts != nullptr ? so->so_mopts->iface : nullptr;
}

net_if* scope_interface(const net_sock* so) {
    return net::interface_of_scope(
        so != nullptr && so->so_ipopts != nullptr ? so->so_ipopts->scope_index : 0);
}

ip_addr source4(const net_sock* so, const Address& destination) {
    const net_if* chosen = nullptr;
    if (destination.limited_broadcast()) chosen = net::broadcast_interface(0);
    if (destination.multicast()) chosen = multicast_interface(so);
    return chosen != nullptr ? chosen->address : ip_route_src_addr(destination.four());
}

const ip6_inaddr* source6(const net_sock* so, const Address& destination) {
    net_if* chosen = nullptr;
    if (destination.multicast()) {
        chosen = multicast_interface(so);
        if (chosen == nullptr) chosen = net::interface_for(destination.six());
    } else if (destination.link_local()) {
        chosen = scope_interface(so);
    }
    return ip6_find_route_if(destination.six(), chosen);
}

int send6(std::uint8_t protocol, const Address& source, const Address& destination,
          net_pkt* packet) {
    unsigned flags = net::kIp6All;
    net_if* own = interface_with(source);
    if (destination.multicast()) {
        packet->flags |= kPacketMulticast;
        if (packet->multicast_options != nullptr && packet->multicast_options->iface != nullptr) {
            packet->iface = packet->multicast_options->iface;
        }
        if (packet->iface == nullptr) packet->iface = own;
        if (packet->iface != nullptr) flags &= ~net::kIp6Route;
    } else if (own != nullptr && own->has_no_link_layer() && !destination.link_local() &&
               interface_with(destination) == nullptr) {
        // A network drops what comes from another network's address: the source decides.
        packet->iface = own;
        flags &= ~net::kIp6Route;
    }
    return ip6_build_header(packet, source.six(), destination.six(), flags, protocol);
}

Complaint::Kind kind_of(const net::TransportError& error) {
    using enum Complaint::Kind;
    if (error.family == net::kIpv4) {
        if (error.type != net::kIcmpUnreachable) return kOther;
        if (error.code == net::kPortUnreachable) return kPortClosed;
        if (error.code == net::kProtocolUnreachable) return kProtocolUnknown;
        return error.code <= net::kHostUnreachable ? kUnreachable : kOther;
    }
    constexpr std::uint8_t kUnknownNextHeader = 1;
    if (error.type == net::kIcmp6ParameterProblem && error.code == kUnknownNextHeader) {
        return kProtocolUnknown;
    }
    if (error.type != net::kIcmp6Unreachable) return kOther;
    if (error.code == net::kPortUnreachable6) return kPortClosed;
    const bool no_way = error.code == net::kNoRoute6 || error.code == net::kAddressUnreachable6;
    return no_way ? kUnreachable : kOther;
}

}  // namespace

Arrival Arrival::v4(net_pkt* packet) {
    const auto header = net::Ip4Header::of(packet);
    return {packet, Address::v4(header.source), Address::v4(header.destination), header.size()};
}

Arrival Arrival::v6(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset) {
    return {packet, Address::v6(header.source), Address::v6(header.destination), offset};
}

bool Arrival::is_broadcast() const {
    if (destination.family != kInet) return false;
    if (destination.limited_broadcast()) return true;
    const net_if* iface = packet->iface;
    const ip_addr to = destination.four();
    // With a mask of 31 or 32 bits, the interface's own address is one of the two.
    return iface != nullptr && to != iface->address &&
           (to == iface->broadcast || to == iface->network);
}

net_if* interface_with(const Address& own) {
    if (own.family == kInet) return net_if_find_by_address(own.four());
    const ip6_inaddr* record = own.any() ? nullptr : net_if_find_ip6(own.six());
    return record != nullptr ? record->iface : nullptr;
}

std::optional<Address> source_for(const net_sock* so, const Address& destination) {
    Address source{destination.family};
    if (destination.family == kInet) {
        source = Address::v4(source4(so, destination));
    } else if (const ip6_inaddr* record = source6(so, destination)) {
        source = Address::v6(record->address);
    }
    return source.any() ? std::nullopt : std::optional(source);
}

int check_local_address(const net_sock* so, const Address& address) {
    if (address.any()) return 0;
    if (address.family == kInet) return interface_with(address) ? 0 : kAddressNotAvailable;
    if (address.multicast()) return multicast_interface(so) ? 0 : kAddressNotAvailable;

    const net_if* iface = address.link_local() ? scope_interface(so) : interface_with(address);
    if (iface == nullptr) return kAddressNotAvailable;
    const bool usable = std::ranges::any_of(iface->ipv6.addresses, [&](const ip6_inaddr* own) {
        return own != nullptr && own->address == address.six() &&
               (own->flags & net::kAddressDuplicate) == 0;
    });
    return usable ? 0 : kAddressNotAvailable;
}

std::uint16_t checksum(const Address& source, const Address& destination, std::uint8_t protocol,
                       const net_pkt* packet, std::uint32_t offset) {
    if (source.family == kInet) {
        return net::transport_checksum(source.four(), destination.four(), protocol, packet, offset);
    }
    return ip6_cksum(source.six(), destination.six(), protocol, packet, offset);
}

void attach_options(const net_sock* so, net_pkt* packet) {
    if (so == nullptr) return;
    if (so->so_type != kStream) packet->flags |= dxi_calling_module() << kPacketSenderShift;
    packet->multicast_options = so->so_mopts;
    packet->ip_options = so->so_ipopts;
    if (so->so_domain == kInet6 && so->so_ipopts != nullptr) packet->flags |= kPacketIp6Options;
}

int send_ip(std::uint8_t protocol, const Address& source, const Address& destination,
            net_pkt* packet) {
    if (destination.family == kInet6) {
        return std::min(send6(protocol, source, destination, packet), net::kOk);
    }
    packet->local_host = source.four();
    packet->foreign_host = destination.four();
    return std::min(ip_add_header(protocol, packet), net::kOk);
}

Complaint::Complaint(const net::TransportError& error) : kind(kind_of(error)) {
    const bool four = error.family == net::kIpv4;
    local = {four ? Address::v4(error.local) : Address::v6(error.local6), error.local_port};
    remote = {four ? Address::v4(error.remote) : Address::v6(error.remote6), error.remote_port};
}

}  // namespace sock
