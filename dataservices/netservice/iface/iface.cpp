/*
 * Keeps the table of network interfaces, configures their addresses and hands outgoing packets to
 * their drivers. Interfaces are appended by add_interface; net_if_finish then fills in defaults
 * and opens the drivers, and the apply and clear functions change addresses and status later,
 * under the stack lock. Searches by a property share first_where, so the lowest index wins.
 * Broadcast and network addresses are derived values, recomputed after the address or mask
 * changes. Outgoing Ethernet frames get their header in transmit_frame, which ends in transmit,
 * where the counting and the choice of the driver's send function happen.
 */
#include "dataservices/netservice/iface/iface.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/port/port.h"

namespace {

constexpr std::uint32_t kEthernetMtu = 1514;
constexpr std::uint32_t kSmallestMtu4 = 68;

// Only the first count entries are set. Entries are appended and not moved, so an index stays
// good.
std::array<net_if*, net::kMostInterfaces> table;
unsigned count;
std::uint32_t largest_header;
std::uint32_t largest_frame;
// A zero marks a free place.
std::array<std::uint16_t, 4> link_types;

template <typename Test>
net_if* first_where(Test test) {
    const auto all = net::interfaces();
    const auto found = std::ranges::find_if(all, [&](net_if* iface) { return test(*iface); });
    return found != all.end() ? *found : nullptr;
}

void set_status(net_if& iface, std::uint32_t status) {
    iface.mib.ifAdminStatus = iface.mib.ifOperStatus = status;
    iface.mib.ifLastChange = net_cticks();
}

void open_driver(net_if& iface) {
    if (iface.open(iface.index()) != 0) {
        iface.mib.ifOperStatus = net::kDown;
        return;
    }
    const bool is_ethernet = iface.mib.ifType == net::kEthernet;
    if (is_ethernet) iface.flags |= net::kIfEthernet;
    // Only the administrative status is set here; ifOperStatus stays as the driver's open left it.
    iface.mib.ifAdminStatus = net::kUp;
    // A name that is already there is kept. Otherwise the number is the index plus one: an
    // Ethernet interface at index 5 becomes et6.
    if (iface.name[0] != '\0') return;
    std::snprintf(iface.name, sizeof iface.name, "%s%d", is_ethernet ? "et" : "if",
                  iface.index() + 1);
}

// The order matters: the driver opens before ifMtu is copied and before the mask and the derived
// addresses are set, so an MTU or address that open fills in reaches all of them.
void finish(net_if& iface) {
    if (iface.mib.ifType == net::kEthernet && iface.mtu == 0) {
        iface.mtu = kEthernetMtu;
        iface.ipv6.mtu = net::kSmallestMtu6;
    }
    // Tunnels do not count towards the maxima that largest_link_header and largest_mtu report.
    if (iface.mib.ifType != net::kTunnel4 && iface.mib.ifType != net::kTunnel6) {
        largest_header = std::max(largest_header, iface.link_header);
        largest_frame = std::max(largest_frame, iface.mtu);
    }
    if (iface.open != nullptr) open_driver(iface);
    iface.mib.ifMtu = iface.mtu;
    net_if_default_mask(iface.index());
    net::derive_addresses(iface);
}

// A packet to send is flattened into one buffer, so no MTU may be larger than that.
std::uint32_t bounded_mtu(std::uint32_t mtu, std::uint32_t smallest) {
    // The lower bound is applied last and therefore wins: 500 with a smallest value of 1280 gives
    // 1280, even if the packet buffer were smaller than that.
    return std::max(std::min(mtu, pk_largest_size()), smallest);
}

// Keeps what the record is for, and changes its address.
bool renumber(net_if& iface, unsigned slot, const ip6_addr& address) {
    const bool is_link_local = slot == net::kLinkLocalSlot;
    // Creating resets the prefix length, flags and lifetimes of a record that was there before, so
    // the fields below must be set afterwards.
    ip6_inaddr* record = ip6_if_addr_create(&iface, slot, address);
    if (record == nullptr) return false;
    // A length of 128 covers the global address alone, so it makes no other address a neighbour.
    record->prefix_length = is_link_local ? 64 : 128;
    record->flags =
        net::kAddressUsable | (is_link_local ? net::kAddressLinkLocal : net::kAddressPermanent);
    return true;
}

}  // namespace

net::MacAddress net_if::mac() const {
    net::MacAddress bytes{};
    if (mib.ifPhysAddress != nullptr) std::copy_n(mib.ifPhysAddress, bytes.size(), bytes.begin());
    return bytes;
}

net_if* net_if_find_by_name(const char* name) {
    if (name == nullptr) return nullptr;
    // The comparison ends after kNameSize bytes, so it stays within the name field even if that
    // has no terminator.
    return first_where([&](net_if& i) { return std::strncmp(i.name, name, net::kNameSize) == 0; });
}

net_if* net_if_get_by_index(int index) {
    // The cast lets one comparison refuse both ends: -1 becomes 4294967295, which is not below
    // count.
    return static_cast<unsigned>(index) < count ? table[index] : nullptr;
}

net_if* net_if_find_by_address(ip_addr address) {
    // Interfaces without an address hold 0, so a search for 0 would otherwise find the first of
    // them.
    return first_where([&](net_if& iface) { return address != 0 && iface.address == address; });
}

int net_if_is_bcast_addr(ip_addr address) {
    const auto is_its_broadcast = [=](const net_if& i) {
        return !i.has_no_link_layer() && i.address != 0 && i.broadcast == address;
    };
    return first_where(is_its_broadcast) != nullptr;
}

int net_if_is_link_bcast(const net_if* iface, const net::MacAddress& destination) {
    return !iface->has_no_link_layer() && destination == net::kLinkBroadcast;
}

int net_if_apply_ipv4(const char* name, const net_if_ipv4_config& config) {
    // This looks at the argument alone and needs no lock. A bad address is reported even if the
    // name is unknown too.
    if (!net_ipaddr_is_valid(net::kIpv4, &config.address)) return net::kBadAddress;
    const net::Locked lock;
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return net::kFailed;
    iface->address = config.address;
    iface->mask = config.mask;
    iface->gateway = config.gateway;
    // Forgets the values saved from before a customer module's change, which would otherwise come
    // back over those of this call.
    iface->replaced = {};
    if (config.mtu != 0) {
        // The IPv4 MTU includes the link header, so the lower bound does too: with a header of 14
        // bytes it is 82.
        iface->mib.ifMtu = iface->mtu = bounded_mtu(config.mtu, kSmallestMtu4 + iface->link_header);
    }
    net::derive_addresses(*iface);
    set_status(*iface, net::kUp);
    return net::kOk;
}

int net_if_clear_ipv4(const char* name) {
    const net::Locked lock;
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return net::kFailed;
    iface->address = iface->mask = iface->gateway = 0;
    iface->replaced = {};
    net::derive_addresses(*iface);
    set_status(*iface, net::kDown);
    return net::kOk;
}

int net_if_apply_ipv6(const char* name, const ip6_addr& address, std::uint32_t mtu) {
    if (!net_ipaddr_is_valid(net::kIpv6, &address)) return net::kBadAddress;
    const net::Locked lock;
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return net::kFailed;

    ip6_addr link_local = address;
    // The six elements not given are zero, so the first 64 bits become fe80:0:0:0 and the rest
    // stays: fd00::15 yields fe80::15.
    std::ranges::copy(std::array<std::uint8_t, 8>{0xFE, 0x80}, link_local.bytes.begin());
    if (!renumber(*iface, net::kGlobalSlot, address)) return net::kFailed;
    if (!renumber(*iface, net::kLinkLocalSlot, link_local)) return net::kFailed;
    // Both values are set, so a smaller limit learned from a path during an earlier call does not
    // outlast a new MTU.
    if (mtu != 0) iface->ipv6.mtu = iface->ipv6.link_mtu = bounded_mtu(mtu, net::kSmallestMtu6);
    iface->ipv6.state = net::kUp;
    iface->ipv6.configured = true;
    return net::kOk;
}

int net_if_clear_ipv6(const char* name) {
    const net::Locked lock;
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return net::kFailed;
    // The records stay in their slots with the address ::, which takes them out of use and leaves
    // their solicited-node groups. No group is joined for ::, so with a record in place this needs
    // no memory.
    renumber(*iface, net::kGlobalSlot, {});
    renumber(*iface, net::kLinkLocalSlot, {});
    // The router belonged to the call: while it stayed, this link would attract the packets of
    // calls on later ones.
    ip6_if_addr_delete(iface, net::kRouterSlot);
    iface->ipv6.state = net::kDown;
    iface->mib.ifLastChange = net_cticks();
    return net::kOk;
}

int net_if_finish() {
    for (net_if* iface : net::interfaces()) finish(*iface);
    // Without any header or MTU to go by, Ethernet's sizes stand in, so neither maximum is 0 after
    // this call.
    if (largest_header == 0) largest_header = net::EthernetHeader::kSize;
    if (largest_frame == 0) largest_frame = kEthernetMtu;
    return net::kOk;
}

void net_if_default_mask(int index) {
    net_if* iface = net_if_get_by_index(index);
    if (iface == nullptr || iface->mask != 0) return;
    const unsigned first = net::octet(iface->address, 0);
    iface->mask = net::ipv4(255, first < 128 ? 0 : 255, first < 192 ? 0 : 255, 0);
}

int net_if_register_type(std::uint16_t type) {
    // The search stops at the type itself or at the first free place, so registering a type again
    // takes no second place, though the drivers are told again.
    const auto place =
        std::ranges::find_if(link_types, [&](std::uint16_t t) { return t == type || t == 0; });
    if (place == link_types.end()) return net::kNoEntry;
    *place = type;
    for (net_if* iface : net::interfaces()) {
        if (iface->register_type == nullptr) continue;
        // The first refusal ends the walk, and later interfaces are not asked.
        if (const int refused = iface->register_type(type, iface)) return refused;
    }
    return net::kOk;
}

namespace net {

std::atomic<std::uint32_t> packets_under_way;
std::array<std::atomic<std::uint8_t>, 256> under_way_of;
const net_if* preferred;

std::span<net_if* const> interfaces() { return {table.data(), count}; }

void prefer(const char* name) {
    const Locked lock;
    // An unknown name stores null, which brings back the choice of the first interface.
    preferred = net_if_find_by_name(name);
}

std::uint32_t largest_link_header() { return largest_header; }
std::uint32_t largest_mtu() { return largest_frame; }

net_if* broadcast_interface(ip_addr local) {
    if (net_if* own = net_if_find_by_address(local)) return own;
    net_if* ethernet = first_where([](net_if& i) { return i.is_up() && (i.flags & kIfEthernet); });
    return ethernet != nullptr ? ethernet : first_where([](net_if& i) { return i.is_up(); });
}

net_if* add_interface() {
    auto* iface = static_cast<net_if*>(net_calloc(sizeof(net_if)));
    if (iface == nullptr || count == table.size()) kron_abort_entry("net alloc");
    if (count != 0) table[count - 1]->next = iface;
    table[count] = iface;
    // The increment makes the entry visible through interfaces(). ifIndex counts from 1, so the
    // first interface has ifIndex 1 and index 0.
    iface->mib.ifIndex = ++count;
    // This points into the interface itself, so a name that open_driver makes up later shows here
    // as well.
    iface->mib.ifDescr = iface->name;
    return iface;
}

void derive_addresses(net_if& iface) {
    iface.broadcast = iface.address != 0 ? iface.address | ~iface.mask : 0;
    iface.network = iface.address & iface.mask;
}

int transmit(net_pkt* packet) {
    net_if& iface = *packet->iface;
    // Counting comes before the driver's turn, because packet_send takes the packet and it may not
    // be read afterwards.
    iface.mib.ifOutOctets += packet->total_length;
    ++(packet->flags & (kPacketBroadcast | kPacketMulticast) ? iface.mib.ifOutNUcastPkts
                                                             : iface.mib.ifOutUcastPkts);
    if (iface.packet_send != nullptr) return iface.packet_send(packet);
    // raw_send gets only the bytes and does not take the packet, so this object holds it until the
    // return.
    const Packet sent(packet);
    return iface.raw_send != nullptr ? iface.raw_send(&iface, packet->data, packet->length)
                                     : kNoWayToSend;
}

int transmit_frame(net_pkt* packet, const MacAddress& destination, std::uint16_t type) {
    constexpr std::uint32_t kSize = EthernetHeader::kSize;
    static_assert(kSize <= kPacketLinkRoom);
    if (packet->data < packet->buffer) kron_abort_entry("et_send: prepend");
    packet->data -= kSize;
    packet->length += kSize;
    // The header belongs to the buffer and to the whole packet, so both lengths grow, and transmit
    // counts its bytes too.
    packet->total_length += kSize;
    // Made after data has moved back, so that the header lands in front of the payload.
    ByteWriter out(packet->bytes());
    EthernetHeader{destination, packet->iface->mac(), type}.write(out);
    return transmit(packet);
}

}  // namespace net
