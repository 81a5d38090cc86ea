// What an interface answers to: its multicast groups and its IPv6 addresses.
#include <algorithm>

#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/port/port.h"

namespace {

// The universal/local bit in the first byte of a hardware address, which IPv6 interface
// identifiers carry inverted.
constexpr std::uint8_t kUniversalBit = 0x02;

// Both addresses have to match. Callers pass zero for the family they do not mean, which keeps the
// two families apart in one list.
ip_mcast_group* find(const net_if* iface, ip_addr address, const ip6_addr& address6) {
    ip_mcast_group* group = iface != nullptr ? iface->groups : nullptr;
    while (group != nullptr && (group->address != address || group->address6 != address6)) {
        group = group->next;
    }
    return group;
}

ip_mcast_group* join(net_if* iface, ip_addr address, const ip6_addr& address6) {
    if (iface == nullptr) return nullptr;
    if (ip_mcast_group* known = find(iface, address, address6)) {
        // A repeated join only raises the count; the driver has known the group since the first.
        ++known->references;
        return known;
    }
    auto* group = static_cast<ip_mcast_group*>(net_calloc(sizeof(ip_mcast_group)));
    if (group == nullptr) return nullptr;
    *group = {address, address6, iface, 1, iface->groups};
    // The group is linked before the filter is called, so a driver that walks the interface's list
    // finds it there.
    iface->groups = group;
    if (iface->multicast_filter != nullptr) iface->multicast_filter(group);
    return group;
}

// Creating and leaving ask this same question, so each join of a solicited-node group has its
// matching leave. The router's address is not ours to answer for.
bool has_group(unsigned slot, const ip6_addr& address) {
    return slot != net::kRouterSlot && !address.is_unspecified();
}

// Must run while the slot still holds the old record and address, since the group is computed from
// them.
void leave_group_of(net_if* iface, unsigned slot) {
    const ip6_addr& address = iface->ipv6.addresses[slot]->address;
    if (!has_group(slot, address)) return;
    ip6_mcast_leave(ip6_mcast_find(net::solicited_node_group(address), iface));
}

}  // namespace

ip_mcast_group* ip_mcast_find(ip_addr group, const net_if* iface) { return find(iface, group, {}); }

ip_mcast_group* ip_mcast_join(const ip_addr* group, net_if* iface) {
    return group != nullptr && *group != 0 ? join(iface, *group, {}) : nullptr;
}

void ip_mcast_leave(ip_mcast_group* record) {
    if (record == nullptr || --record->references != 0) return;
    ip_mcast_group** link = &record->iface->groups;
    while (*link != record) link = &(*link)->next;
    *link = record->next;
    // The group is out of the list by now but not yet freed, so the filter can still read it.
    if (record->iface->multicast_filter != nullptr) record->iface->multicast_filter(record);
    net_free(record);
}

ip_mcast_group* ip6_mcast_find(const ip6_addr& group, const net_if* iface) {
    return find(iface, 0, group);
}

ip_mcast_group* ip6_mcast_join(const ip6_addr& group, net_if* iface) {
    return group.is_multicast() ? join(iface, 0, group) : nullptr;
}

void ip6_mcast_leave(ip_mcast_group* record) { ip_mcast_leave(record); }

ip6_inaddr* net_if_find_ip6(const ip6_addr& address) {
    if (address.is_unspecified()) return nullptr;
    for (net_if* iface : net::interfaces()) {
        // The router's slot comes last, so the slots before it are exactly our own.
        for (ip6_inaddr* record : std::span(iface->ipv6.addresses).first(net::kRouterSlot)) {
            if (record != nullptr && record->address == address) return record;
        }
    }
    return nullptr;
}

ip6_inaddr* ip6_if_addr_create(net_if* iface, unsigned slot, const ip6_addr& address) {
    // A reference to the slot's pointer: the allocation below fills the slot itself. An existing
    // record is reused, and pointers to it stay valid.
    ip6_inaddr*& record = iface->ipv6.addresses[slot];
    if (record != nullptr) {
        leave_group_of(iface, slot);
    } else {
        record = static_cast<ip6_inaddr*>(net_calloc(sizeof(ip6_inaddr)));
        if (record == nullptr) return nullptr;
    }
    *record = {address, 64, iface, 0, net::kNever, net::kNever, net::long_ticks()};
    if (has_group(slot, address) && !ip6_mcast_join(net::solicited_node_group(address), iface)) {
        // The record stays in its slot, but with ::, so that a later change or deletion does not
        // leave a group that was never joined.
        record->address = {};
        return nullptr;
    }
    return record;
}

void ip6_if_addr_delete(net_if* iface, unsigned slot) {
    if (iface->ipv6.addresses[slot] == nullptr) return;
    leave_group_of(iface, slot);
    net_free(iface->ipv6.addresses[slot]);
    iface->ipv6.addresses[slot] = nullptr;
}

namespace net {

ip6_addr solicited_node_group(const ip6_addr& address) {
    ip6_addr group = ipv6({0xFF02, 0, 0, 0, 0, 1, 0xFF00, 0});
    // The last three bytes are taken over: fd00::12:3456 gives ff02::1:ff12:3456. Addresses with
    // the same ending share a group, as the two that net_if_apply_ipv6 sets do, and hold two
    // references to it.
    std::copy_n(address.bytes.end() - 3, 3, group.bytes.end() - 3);
    return group;
}

bool form_link_local(net_if& iface) {
    if (iface.mib.ifPhysAddress == nullptr || !(iface.flags & (kIfMac48 | kIfMac64))) return false;
    ip6_inaddr* record =
        ip6_if_addr_create(&iface, kLinkLocalSlot, with_interface_id(ipv6({0xFE80}), iface));
    // Set after creation, which clears the flags.
    if (record != nullptr) record->flags = kAddressPermanent | kAddressFromHardware;
    return record != nullptr;
}

// The caller makes sure that there is a hardware address. With six bytes, FFFE goes into the
// middle: 02:11:22:33:44:55 becomes 0011:22ff:fe33:4455, the first byte changing from 02 to 00 by
// the inverted bit.
ip6_addr with_interface_id(ip6_addr prefix, const net_if& iface) {
    const auto identifier = std::span(prefix.bytes).last(8);
    const std::uint8_t* hardware = iface.mib.ifPhysAddress;
    ByteWriter out(identifier);
    if (iface.flags & kIfMac64) {
        out.bytes(hardware, 8);
    } else {
        out.bytes(hardware, 3);
        out.be16(0xFFFE);
        out.bytes(hardware + 3, 3);
    }
    if (iface.mib.ifType != kPpp) identifier.front() ^= kUniversalBit;
    return prefix;
}

}  // namespace net
