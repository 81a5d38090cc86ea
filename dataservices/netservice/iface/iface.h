// The network interfaces: four links to the modem, the loopback and the USB cable. They are created
// at the start and never go. Their fields are read and written under the stack lock.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>

#include "dataservices/netservice/port/protocols.h"

namespace net {

inline constexpr int kMostInterfaces = 6;
inline constexpr int kRmnetInterfaces = 4;  // indexes 0 to 3
inline constexpr int kLoopbackIndex = 4;
inline constexpr int kEcmIndex = 5;
inline constexpr std::uint32_t kNameSize = 20;

// ifType.
inline constexpr std::uint32_t kEthernet = 6;
inline constexpr std::uint32_t kPpp = 23;
inline constexpr std::uint32_t kSoftwareLoopback = 24;
inline constexpr std::uint32_t kSlip = 28;
inline constexpr std::uint32_t kTunnel4 = 207;
inline constexpr std::uint32_t kTunnel6 = 208;
inline constexpr std::uint32_t kRmnet = 209;

// ifAdminStatus, ifOperStatus and the state of IPv6.
inline constexpr std::uint32_t kDisabled = 0;  // IPv6: another node has our link-local address
inline constexpr std::uint32_t kUp = 1;
inline constexpr std::uint32_t kDown = 2;

// Bits of `net_if::flags`.
inline constexpr std::uint32_t kIfEthernet = 0x01;
inline constexpr std::uint32_t kIfMulticast = 0x02;
inline constexpr std::uint32_t kIfNoLinkHeader = 0x08;  // the driver sets the type of a packet
inline constexpr std::uint32_t kIfTakesChains = 0x10;
inline constexpr std::uint32_t kIfMac48 = 0x20;
inline constexpr std::uint32_t kIfMac64 = 0x40;
inline constexpr std::uint32_t kIfIpv6 = 0x80;
inline constexpr std::uint32_t kIfBuiltInAddresses = 0x1000;  // fe80::1 and ::1

// Slots of an interface's IPv6 addresses. Those from 1 up to the router's are for global and
// unique-local ones.
inline constexpr unsigned kLinkLocalSlot = 0;
inline constexpr unsigned kGlobalSlot = 1;
inline constexpr unsigned kRouterSlot = 3;  // not ours: the default router's
inline constexpr unsigned kAddressSlots = 4;

// Bits of `ip6_inaddr::flags`.
inline constexpr std::uint32_t kAddressUsable = 0x01;
inline constexpr std::uint32_t kAddressDuplicate = 0x02;
inline constexpr std::uint32_t kAddressFromHardware = 0x08;
inline constexpr std::uint32_t kAddressLinkLocal = 0x20;
inline constexpr std::uint32_t kAddressPermanent = 0x40;  // or formed from a prefix

inline constexpr std::uint64_t kNever = UINT64_MAX;  // the end of an unlimited lifetime
inline constexpr std::uint32_t kSmallestMtu6 = 1280;

}  // namespace net

struct net_if_entry {       // ifEntry of RFC 1213
    std::uint32_t ifIndex;  // the index + 1
    const char* ifDescr;
    std::uint32_t ifType, ifMtu, ifSpeed;
    const std::uint8_t* ifPhysAddress;
    std::uint32_t ifAdminStatus, ifOperStatus, ifLastChange;
    std::uint32_t ifInOctets, ifInUcastPkts, ifInNUcastPkts, ifInDiscards, ifInErrors;
    std::uint32_t ifInUnknownProtos;
    std::uint32_t ifOutOctets, ifOutUcastPkts, ifOutNUcastPkts, ifOutDiscards, ifOutErrors;
    std::uint32_t ifOutQLen;
};
static_assert(sizeof(net_if_entry) == 21 * 4);

// A record whose address is :: waits for one, and is nobody's source or destination.
struct ip6_inaddr {
    ip6_addr address;
    std::uint32_t prefix_length;
    net_if* iface;
    std::uint32_t flags;
    std::uint64_t preferred_until, valid_until, created;  // `net::long_ticks`
};

// A joined multicast group of either family; the other family's address is zero.
struct ip_mcast_group {
    ip_addr address;
    ip6_addr address6;
    net_if* iface;
    std::uint32_t references;
    ip_mcast_group* next;
};

struct ip6_if_stats {
    std::uint32_t received, header_errors, address_errors, discarded, delivered, forwarded;
    std::uint32_t no_routes, sent, not_sent;
    std::uint32_t reassembled, reassembly_failures, fragments_made;
    std::uint32_t icmp_received, icmp_errors;
    std::uint32_t errors_received[5], errors_sent[5];  // by ICMPv6 type
    std::uint32_t redirects_sent;
};

struct net_if {
    net_if* next;
    char name[net::kNameSize];

    // The driver. It has one of the two ways to send; the rest may be null.
    int (*open)(int index);  // 0: ready
    int (*raw_send)(net_if* iface, const std::uint8_t* data, std::uint32_t length);
    int (*packet_send)(net_pkt* packet);  // takes the packet
    int (*register_type)(std::uint16_t type, net_if* iface);
    void (*poll)(int index);
    void (*multicast_filter)(const ip_mcast_group* group);  // at the first join and the last leave

    std::uint32_t link_header;
    std::uint32_t mtu;  // of IPv4, and with the link header
    ip_addr address, mask, gateway;
    ip_addr broadcast, network;  // follow from the address and the mask
    // What a customer module has replaced: it is back when that ends, unless a data call has
    // brought other values since.
    struct {
        std::uint32_t module;  // 0: nothing
        ip_addr address, mask, gateway;
    } replaced;
    net_if_entry mib;
    std::uint32_t flags;
    net::MacAddress peer;  // who has sent last on a cable, at first the host

    struct {
        std::array<ip6_inaddr*, net::kAddressSlots> addresses;
        std::uint32_t link_mtu;  // without the link header
        std::uint32_t mtu;       // the same until a path refuses longer packets of the module
        std::uint32_t state;
        bool configured;  // input is accepted
        ip6_if_stats stats;
    } ipv6;

    ip_mcast_group* groups;  // newest first

    int index() const { return static_cast<int>(mib.ifIndex) - 1; }
    bool is_up() const { return mib.ifOperStatus == net::kUp; }
    bool has_ipv6() const { return flags >= net::kIfIpv6; }
    bool has_no_link_layer() const {
        return mib.ifType == net::kPpp || mib.ifType == net::kSlip || mib.ifType == net::kRmnet;
    }
    net::MacAddress mac() const;  // zeros without one
};

net_if* net_if_find_by_name(const char* name);  // null when there is none, here and below
net_if* net_if_get_by_index(int index);
net_if* net_if_find_by_address(ip_addr address);       // never one for 0
ip6_inaddr* net_if_find_ip6(const ip6_addr& address);  // one of our own, on any interface

// 1 for the directed broadcast of some interface. A data call has none: the modem makes its mask
// up, and what looks like the broadcast address may be another module in a private network.
int net_if_is_bcast_addr(ip_addr address);
int net_if_is_link_bcast(const net_if* iface, const net::MacAddress& destination);

// ---- What a data call brings. These take the stack lock themselves. 0; -1 for no such interface;
// `kBadAddress` when the address is none that an interface can have. An MTU of 0 leaves the old
// one; others are brought within what the family and the packet buffers allow.

struct net_if_ipv4_config {
    ip_addr address, mask, gateway;
    std::uint32_t mtu;
};
int net_if_apply_ipv4(const char* name, const net_if_ipv4_config& config);
int net_if_clear_ipv4(const char* name);
// The link-local address gets the same last 64 bits.
int net_if_apply_ipv6(const char* name, const ip6_addr& address, std::uint32_t mtu);
int net_if_clear_ipv6(const char* name);

// ---- Multicast groups, counted by reference

ip_mcast_group* ip_mcast_find(ip_addr group, const net_if* iface);
ip_mcast_group* ip_mcast_join(const ip_addr* group, net_if* iface);  // null for 0 or no memory
void ip_mcast_leave(ip_mcast_group* record);
ip_mcast_group* ip6_mcast_find(const ip6_addr& group, const net_if* iface);
ip_mcast_group* ip6_mcast_join(const ip6_addr& group, net_if* iface);  // null when it is no group
void ip6_mcast_leave(ip_mcast_group* record);

// ---- For drivers, the network layers and the start-up

// Puts a record with unlimited lifetimes into the slot, in the place of what was there, and joins
// its solicited-node group. Null without memory.
ip6_inaddr* ip6_if_addr_create(net_if* iface, unsigned slot, const ip6_addr& address);
void ip6_if_addr_delete(net_if* iface, unsigned slot);

int net_if_finish();
void net_if_default_mask(int index);           // the mask of the address's class, when it has none
int net_if_register_type(std::uint16_t type);  // 0, `kNoEntry` for a fifth, or a driver's refusal

namespace net {

std::span<net_if* const> interfaces();  // by index

// Takes the stack lock. Traffic that names no interface takes this one where it can.
void prefer(const char* name);
extern const net_if* preferred;  // null: the first one

// For such traffic. Null when none passes the test.
template <typename Test>
net_if* first_interface(Test test) {
    net_if* first = nullptr;
    for (net_if* iface : interfaces()) {
        if ((first == nullptr || iface == preferred) && test(iface)) first = iface;
    }
    return first;
}

std::uint32_t largest_link_header();
std::uint32_t largest_mtu();

// For 255.255.255.255: the interface with that address, else the first Ethernet that is up, else
// the first that is up. Null when there is none.
net_if* broadcast_interface(ip_addr local);

net_if* add_interface();               // the next of the six, zeroed; fatal without memory
void derive_addresses(net_if& iface);  // after a change of its IPv4 address or mask

// Hands a finished frame to the driver of `packet->iface`, and counts it. The driver's result.
int transmit(net_pkt* packet);
// The same with an Ethernet header in front of a packet that lies in one buffer.
int transmit_frame(net_pkt* packet, const MacAddress& destination, std::uint16_t type);

// Sent, and not yet taken by the modem: all packets, and by their senders the datagrams of modules
// and what is forwarded.
extern std::atomic<std::uint32_t> packets_under_way;
extern std::array<std::atomic<std::uint8_t>, 256> under_way_of;

ip6_addr solicited_node_group(const ip6_addr& address);
// Forms the link-local address from the hardware address, anew. False without one, or no memory.
bool form_link_local(net_if& iface);
// The prefix's first 64 bits, and the identifier that follows from the hardware address.
ip6_addr with_interface_id(ip6_addr prefix, const net_if& iface);

}  // namespace net
