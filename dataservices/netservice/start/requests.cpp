#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/kernel/dxi/block.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "dataservices/netservice/start/inner.h"

using net::kFailed;
using net::kOk;

namespace {

constexpr int kNoSuchName = -2;
constexpr int kNoHardwareAddress = -2;
constexpr int kNoSuchDevice = -3;

template <std::size_t Size>
void copy_name(char (&to)[Size], const net_if& iface) {
    std::snprintf(to, Size, "%.*s", static_cast<int>(Size - 1), iface.name);
}

void restore_ipv4(std::uint32_t module) {
    for (net_if* iface : net::interfaces()) {
        if (iface->replaced.module != module) continue;
        const auto [_, address, mask, gateway] = std::exchange(iface->replaced, {});
        iface->address = address;
        iface->mask = mask;
        iface->gateway = gateway;
        net::derive_addresses(*iface);
    }
}

// The handle is the module. What it has set up leads everybody's packets, and the next call on its
// interface may be anybody's.
constexpr dxi::Owned kRouters{[](std::uint32_t module) {
    const net::Locked lock;
    ip_route_end(module);
    ip6_route_end(module);
    restore_ipv4(module);
}};

// Before the calling module sets something up; false: there is no memory.
bool note_router() {
    const std::uint32_t module = dxi_calling_module();
    return module == 0 || kRouters.is_own(module) || kRouters.adopt(module);
}

int set_ipv4(net_if& iface, const ip_addr* address, const ip_addr* mask, const ip_addr* gateway) {
    if (mask == nullptr || !net_ipaddr_is_valid(net::kIpv4, address)) return net::kBadAddress;
    const bool has_gateway = gateway != nullptr && *gateway != 0;
    if (has_gateway && (!net_ipaddr_is_valid(net::kIpv4, gateway) || *gateway == *address)) {
        return net::kBadAddress;
    }
    if (!note_router()) return kFailed;
    if (iface.replaced.module == 0) {
        iface.replaced = {0, iface.address, iface.mask, iface.gateway};
    }
    iface.replaced.module = dxi_calling_module();
    if (iface.address != 0) iface.address = *address;
    if (iface.mask != 0) iface.mask = *mask;
    if (iface.gateway != 0 && has_gateway) iface.gateway = *gateway;
    net::derive_addresses(iface);
    return kOk;
}

void get_ipv4(const net_if& iface, ip_addr* address, ip_addr* mask, ip_addr* gateway) {
    if (address != nullptr && iface.address != 0) *address = iface.address;
    if (mask != nullptr && iface.mask != 0) *mask = iface.mask;
    if (gateway != nullptr && iface.gateway != 0) *gateway = iface.gateway;
}

int list_routes(dxi_net_ipv4_routes* list) {
    if (list == nullptr) return kFailed;
    list->count = 0;
    for (const ip_route& route : net::routes()) {
        if (route.next_hop == 0 || list->count == std::size(list->entries)) continue;
        dxi_net_ipv4_route& entry = list->entries[list->count++];
        entry = {route.destination, route.mask, route.next_hop, ""};
        copy_name(entry.name, *route.iface);
    }
    return kOk;
}

int list_routes(dxi_net_ipv6_routes* list) {
    if (list == nullptr) return kFailed;
    list->count = 0;
    for (const ip6_route& route : net::routes6()) {
        if (!route.in_use || list->count == std::size(list->entries)) continue;
        dxi_net_ipv6_route& entry = list->entries[list->count++];
        entry = {route.destination,
                 route.next_hop,
                 route.prefix_length,
                 {route.metrics[0], route.metrics[1]},
                 ""};
        copy_name(entry.name, *route.iface);
    }
    return kOk;
}

// ---- Requests whose pointers a row cannot check: their size depends on another argument, or they
// lie inside a record.

std::uint32_t size_of_address(int family) {
    return family == net::kIpv4 ? sizeof(ip_addr) : family == net::kIpv6 ? sizeof(ip6_addr) : 0;
}

int hardware_address(const char* name, std::uint8_t* address, std::uint32_t* length) {
    std::uint8_t bytes[8];
    if (address == nullptr) return kFailed;
    if (const int failed = dxi_Net_Hardware_Address(name, bytes, length)) return failed;
    if (!dxi_module_may_write(address, *length)) return kFailed;
    std::memcpy(address, bytes, *length);
    return kOk;
}

int text_to_address(int family, const char* text, void* address) {
    if (address != nullptr && !dxi_module_may_write(address, size_of_address(family)))
        return kFailed;
    return net::inet_pton(family, text, address);
}

std::int32_t address_to_text(int family, const void* address, char* text, std::uint32_t size) {
    if (!dxi_module_may_read(address, size_of_address(family))) return kFailed;
    if (!dxi_module_may_write(text, size)) return kFailed;
    return reinterpret_cast<std::int32_t>(net::inet_ntop(family, address, text, size));
}

constexpr std::uint32_t kLongestName = 63;
constexpr std::uint32_t kLongestAddress = 127;

// Replaces the interface's name, if there is one, by a copy.
bool take_name(dxi_ping6& ping, char (&copy)[kLongestName + 1]) {
    if (ping.interface_name == nullptr) return true;
    return dxi_copy_text_from_module(copy, sizeof copy, std::exchange(ping.interface_name, copy));
}

int ping6_result(const dxi_ping6* given, dxi_ping_result* result) {
    dxi_ping6 request = *given;
    char name[kLongestName + 1];
    return take_name(request, name) ? dxi_Net_Ping6_Result(&request, result) : kFailed;
}

int ping6_options(const dxi_ping6_options* given, dxi_ping_long_result* result) {
    dxi_ping6_options request = *given;
    char name[kLongestName + 1];
    return take_name(request.ping, name) ? dxi_Net_Ping6_Options(&request, result) : kFailed;
}

using namespace dxi::arguments;
constexpr dxi::Argument kName = text(kLongestName);
constexpr dxi::Argument kChecked = opaque;  // by the function itself

constexpr dxi::Row kRows[] = {
    dxi::row<dxi_Net_IPv4_Config>(kDxiNetIpv4Config, kName, value, out.or_null(), out.or_null(),
                                  out.or_null()),
    dxi::row<dxi_Net_Ping>(kDxiNetPing, value, value),
    dxi::row<dxi_Net_IPv4_Route>(kDxiNetIpv4Route, kName.or_null(), value, in.or_null(),
                                 in.or_null(), in.or_null(), out.or_null()),
    dxi::row<dxi_Net_IPv6_Addresses>(kDxiNetIpv6Addresses, kName, out),
    dxi::row<dxi_Net_Ping6>(kDxiNetPing6, kName.or_null(), in, value),
    dxi::row<dxi_Net_IPv6_Route>(kDxiNetIpv6Route, kName.or_null(), value, in.or_null(),
                                 out.or_null()),
    dxi::row<dxi_Net_IPv6_Prefix>(kDxiNetIpv6Prefix, kName, in, value, value, value),
    dxi::row<dxi_Net_Interface_Index>(kDxiNetInterfaceIndex, kName, out),
    dxi::row<dxi_Net_Interface_List>(kDxiNetInterfaceList, out),
    dxi::row<hardware_address>(kDxiNetHardwareAddress, kName, kChecked, out),
    dxi::row<dxi_Net_Interface_Exists>(kDxiNetInterfaceExists, kName.or_null()),
    dxi::row<text_to_address>(kDxiNetPton, value, text(kLongestAddress).or_null(), kChecked),
    dxi::row<address_to_text>(kDxiNetNtop, value, kChecked, kChecked, value),
    dxi::row<net::inet_addr>(kDxiNetAddr, text(kLongestAddress).or_null()),
    dxi::row<dxi_Net_Pool_Profile>(kDxiNetPoolProfile, out, out, out),
    dxi::row<dxi_Net_Ping_Result>(kDxiNetPingResult, in, out),
    dxi::row<ping6_result>(kDxiNetPing6Result, in, out),
    dxi::row<dxi_Net_Ping_Options>(kDxiNetPingOptions, in, out),
    dxi::row<ping6_options>(kDxiNetPing6Options, in, out),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

int dxi_Net_Interface_List(dxi_net_interfaces* list) {
    if (list == nullptr) return kFailed;
    const net::Locked lock;
    const auto all = net::interfaces();
    static_assert(net::kMostInterfaces <= std::extent_v<decltype(list->entries)>);
    for (const net_if* iface : all) {
        dxi_net_interface& entry = list->entries[iface->index()];
        entry.index = iface->mib.ifIndex;
        entry.is_up = iface->is_up();
        copy_name(entry.name, *iface);
    }
    return static_cast<int>(all.size());
}

int dxi_Net_Interface_Exists(const char* name) { return net_if_find_by_name(name) != nullptr; }

int dxi_Net_Interface_Index(const char* name, std::uint32_t* index) {
    if (name == nullptr || index == nullptr) return kFailed;
    const net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return kNoSuchName;
    *index = iface->mib.ifIndex;
    return kOk;
}

int dxi_Net_Hardware_Address(const char* name, std::uint8_t* address, std::uint32_t* length) {
    if (name == nullptr || address == nullptr || length == nullptr) return kFailed;
    const net::Locked lock;
    const net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr) return kNoSuchDevice;
    if (!(iface->flags & (net::kIfMac48 | net::kIfMac64 | net::kIfBuiltInAddresses))) {
        return kNoHardwareAddress;
    }
    *length = iface->flags & net::kIfMac48 ? 6 : 8;
    std::fill_n(address, *length, 0);
    if (iface->mib.ifPhysAddress != nullptr)
        std::copy_n(iface->mib.ifPhysAddress, *length, address);
    return kOk;
}

int dxi_Net_IPv4_Config(const char* name, std::uint32_t command, ip_addr* address, ip_addr* mask,
                        ip_addr* gateway) {
    const net::Locked lock;
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr || command > kDxiNetSet) return kFailed;
    if (command == kDxiNetSet) return set_ipv4(*iface, address, mask, gateway);
    get_ipv4(*iface, address, mask, gateway);
    return kOk;
}

int dxi_Net_IPv6_Addresses(const char* name, dxi_net_ipv6_addresses* out) {
    const net::Locked lock;
    const net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr || !iface->has_ipv6() || out == nullptr) return kFailed;
    *out = {};
    for (unsigned slot = 0; slot < net::kAddressSlots; ++slot) {
        const ip6_inaddr* record = iface->ipv6.addresses[slot];
        if (record == nullptr || record->address.is_unspecified()) continue;
        out->addresses[slot] = record->address;
        out->prefix_lengths[slot] = record->prefix_length;
    }
    return kOk;
}

int dxi_Net_IPv4_Route(const char* name, std::uint32_t operation, const ip_addr* destination,
                       const ip_addr* mask, const ip_addr* gateway, dxi_net_ipv4_routes* list) {
    const net::Locked lock;
    if (operation == kDxiRouteList) return list_routes(list);
    const net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr || destination == nullptr || mask == nullptr) return kFailed;
    if (operation == kDxiRouteDelete) {
        return ip_route_del(*destination, *mask, iface->index()) != 0 ? kOk : kFailed;
    }
    if (operation != kDxiRouteAdd || gateway == nullptr || !note_router()) return kFailed;
    return ip_route_add(*destination, *mask, *gateway, iface->index(), net::kRouteLocal,
                        dxi_calling_module())
               ? kOk
               : kFailed;
}

int dxi_Net_IPv6_Route(const char* name, std::uint32_t operation, const dxi_net_ipv6_route* route,
                       dxi_net_ipv6_routes* list) {
    const net::Locked lock;
    if (operation == kDxiRouteList) return list_routes(list);
    net_if* iface = net_if_find_by_name(name);
    if (iface == nullptr || route == nullptr) return kFailed;
    if (operation == kDxiRouteDelete) {
        return ip6_route_del(iface, route->destination, route->prefix_length);
    }
    if (operation != kDxiRouteAdd || !note_router()) return kFailed;
    return ip6_route_add({iface,
                          route->destination,
                          route->prefix_length,
                          route->next_hop,
                          {route->metrics[0], route->metrics[1]},
                          true,
                          dxi_calling_module()});
}

int dxi_Net_IPv6_Prefix(const char* name, const ip6_addr* prefix, std::uint32_t length,
                        std::uint32_t valid_s, std::uint32_t preferred_s) {
    if (prefix == nullptr || !note_router()) return kFailed;
    const net::Locked lock;
    return ip6_prefix_add(net_if_find_by_name(name), *prefix, length, valid_s, preferred_s,
                          dxi_calling_module());
}

int dxi_Net_Pool_Profile(dxi_net_pools* pools, std::uint32_t* classes, std::uint32_t* profile) {
    if (pools == nullptr || classes == nullptr || profile == nullptr) return kFailed;
    const auto in_use = net::pool_profile(net::kPoolProfile);
    std::ranges::transform(in_use, pools->classes, [](const pk_class& pool) {
        return dxi_net_pool{pool.count, pool.size};
    });
    *classes = in_use.size();
    *profile = net::kPoolProfile;
    return kOk;
}

const kron_dxi_handler dxi_net_dispatch = [](std::uint32_t id, auto... words) -> std::int32_t {
    if (id < kDxiNetBufferAllocate || id > kDxiNetBufferCopy)
        return dxi::handler<kBlock>(id, words...);
    const kron_dxi_handler tls = net::hooks.ssl_buffer_requests;
    return tls != nullptr ? tls(id, words...) : kFailed;
};
