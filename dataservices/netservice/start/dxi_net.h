// Interfaces, routes and addresses as text, for the firmware and, by the request ids, for customer
// modules. Unless a call says otherwise it answers 0, or -1 for a missing argument or interface.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/netservice/ping/dxi_ping.h"
#include "dataservices/netservice/port/addresses.h"

enum : std::uint32_t {
    kDxiNetIpv4Config = dxi::kNetworkIds.first,
    kDxiNetPing,
    kDxiNetIpv4Route,
    kDxiNetIpv6Addresses,
    kDxiNetPing6,
    kDxiNetIpv6Route,
    kDxiNetIpv6Prefix,
    kDxiNetInterfaceIndex,
    kDxiNetInterfaceList,
    kDxiNetHardwareAddress,
    kDxiNetInterfaceExists,
    kDxiNetPton,
    kDxiNetNtop,
    kDxiNetAddr,
    kDxiNetBufferAllocate,  // these three are the TLS layer's
    kDxiNetBufferFree,
    kDxiNetBufferCopy,
    kDxiNetPoolProfile = kDxiNetBufferCopy + 3,
    kDxiNetPingResult,
    kDxiNetPing6Result,
    kDxiNetPingOptions,
    kDxiNetPing6Options,
};
static_assert(kDxiNetPoolProfile == 66216 && kDxiNetPing6Options == 66220);

inline constexpr std::uint32_t kDxiNetNameSize = 20;

// ---- Interfaces

struct dxi_net_interface {
    std::uint32_t index;  // from 1
    char name[13];
    std::uint8_t is_up;
};
static_assert(sizeof(dxi_net_interface) == 20);
struct dxi_net_interfaces {
    dxi_net_interface entries[6];
};
int dxi_Net_Interface_List(dxi_net_interfaces* list);                 // how many there are
int dxi_Net_Interface_Exists(const char* name);                       // 1 or 0
int dxi_Net_Interface_Index(const char* name, std::uint32_t* index);  // from 1; -2: no such name
// Writes 6 or 8 bytes. -2: the interface has none; -3: no such name.
int dxi_Net_Hardware_Address(const char* name, std::uint8_t* address, std::uint32_t* length);

enum : std::uint32_t { kDxiNetGet = 0, kDxiNetSet = 1 };
// Both touch only the values that the interface holds already; the gateway may be null or 0. What a
// module sets holds for everybody, until it ends or a data call brings other values.
// -20021: not an address for an interface or its gateway.
int dxi_Net_IPv4_Config(const char* name, std::uint32_t command, ip_addr* address, ip_addr* mask,
                        ip_addr* gateway);

struct dxi_net_ipv6_addresses {  // link-local, two global ones, the default router; zeros for none
    ip6_addr addresses[4];
    std::uint32_t prefix_lengths[4];
};
static_assert(sizeof(dxi_net_ipv6_addresses) == 80);
int dxi_Net_IPv6_Addresses(const char* name, dxi_net_ipv6_addresses* out);

// ---- Routes and prefixes. They lead the packets of everybody, and those that a module has added
// end with it. A list holds the routes of all interfaces; it needs neither a name nor a route.

enum : std::uint32_t { kDxiRouteAdd = 0, kDxiRouteDelete = 1, kDxiRouteList = 2 };

struct dxi_net_ipv4_route {
    ip_addr destination, mask, gateway;
    char name[kDxiNetNameSize];
};
struct dxi_net_ipv4_routes {
    std::uint32_t count;
    dxi_net_ipv4_route entries[16];
};
static_assert(sizeof(dxi_net_ipv4_routes) == 4 + 16 * 32);
// To delete needs no gateway; a mask of 0 then removes all routes of the interface.
int dxi_Net_IPv4_Route(const char* name, std::uint32_t operation, const ip_addr* destination,
                       const ip_addr* mask, const ip_addr* gateway, dxi_net_ipv4_routes* list);

struct dxi_net_ipv6_route {
    ip6_addr destination, next_hop;
    std::uint32_t prefix_length;
    std::uint32_t metrics[2];
    char name[kDxiNetNameSize];  // only written
};
struct dxi_net_ipv6_routes {
    std::uint32_t count;
    dxi_net_ipv6_route entries[50];
};
static_assert(sizeof(dxi_net_ipv6_routes) == 4 + 50 * 64);
int dxi_Net_IPv6_Route(const char* name, std::uint32_t operation, const dxi_net_ipv6_route* route,
                       dxi_net_ipv6_routes* list);
// Makes the prefix one of that interface's link. Lifetimes from 223696 s on never end.
int dxi_Net_IPv6_Prefix(const char* name, const ip6_addr* prefix, std::uint32_t length,
                        std::uint32_t valid_s, std::uint32_t preferred_s);

// ---- The packet pools

struct dxi_net_pool {
    std::uint32_t count, size;
};
struct dxi_net_pools {
    dxi_net_pool classes[3];
};
int dxi_Net_Pool_Profile(dxi_net_pools* pools, std::uint32_t* classes, std::uint32_t* profile);

// ---- Texts, with the families `net::kIpv4` and `net::kIpv6`

namespace net {

int inet_pton(int family, const char* text, void* out);  // 0; 1: no address; -1: no such family
char* inet_ntop(int family, const void* address, char* out, std::uint32_t size);  // or null
ip_addr inet_addr(const char* text);                                              // or 0

}  // namespace net
