// Interfaces, routes, pings, addresses as text, and regions.
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

int dxi_Net_Interface_List(dxi_net_interfaces* list) {
    return module::request(kDxiNetInterfaceList, list);
}
int dxi_Net_Interface_Exists(const char* name) {
    return module::request(kDxiNetInterfaceExists, name);
}
int dxi_Net_Interface_Index(const char* name, std::uint32_t* index) {
    return module::request(kDxiNetInterfaceIndex, name, index);
}
int dxi_Net_Hardware_Address(const char* name, std::uint8_t* address, std::uint32_t* length) {
    return module::request(kDxiNetHardwareAddress, name, address, length);
}
int dxi_Net_IPv4_Config(const char* name, std::uint32_t command, ip_addr* address, ip_addr* mask,
                        ip_addr* gateway) {
    return module::request(kDxiNetIpv4Config, name, command, address, mask, gateway);
}
int dxi_Net_IPv6_Addresses(const char* name, dxi_net_ipv6_addresses* out) {
    return module::request(kDxiNetIpv6Addresses, name, out);
}

int dxi_Net_IPv4_Route(const char* name, std::uint32_t operation, const ip_addr* destination,
                       const ip_addr* mask, const ip_addr* gateway, dxi_net_ipv4_routes* list) {
    return module::request(kDxiNetIpv4Route, name, operation, destination, mask, gateway, list);
}
int dxi_Net_IPv6_Route(const char* name, std::uint32_t operation, const dxi_net_ipv6_route* route,
                       dxi_net_ipv6_routes* list) {
    return module::request(kDxiNetIpv6Route, name, operation, route, list);
}
int dxi_Net_IPv6_Prefix(const char* name, const ip6_addr* prefix, std::uint32_t length,
                        std::uint32_t valid_s, std::uint32_t preferred_s) {
    return module::request(kDxiNetIpv6Prefix, name, prefix, length, valid_s, preferred_s);
}

int dxi_Net_Pool_Profile(dxi_net_pools* pools, std::uint32_t* classes, std::uint32_t* profile) {
    return module::request(kDxiNetPoolProfile, pools, classes, profile);
}

int dxi_Net_Ping(ip_addr destination, std::uint32_t size) {
    return module::request(kDxiNetPing, destination, size);
}
int dxi_Net_Ping6(const char* interface_name, const ip6_addr* destination, std::uint32_t size) {
    return module::request(kDxiNetPing6, interface_name, destination, size);
}
int dxi_Net_Ping_Result(const dxi_ping4* request, dxi_ping_result* result) {
    return module::request(kDxiNetPingResult, request, result);
}
int dxi_Net_Ping6_Result(const dxi_ping6* request, dxi_ping_result* result) {
    return module::request(kDxiNetPing6Result, request, result);
}
int dxi_Net_Ping_Options(const dxi_ping4_options* request, dxi_ping_long_result* result) {
    return module::request(kDxiNetPingOptions, request, result);
}
int dxi_Net_Ping6_Options(const dxi_ping6_options* request, dxi_ping_long_result* result) {
    return module::request(kDxiNetPing6Options, request, result);
}

int net::inet_pton(int family, const char* text, void* out) {
    return module::request(kDxiNetPton, family, text, out);
}
char* net::inet_ntop(int family, const void* address, char* out, std::uint32_t size) {
    const bool is_written =
        module::request(kDxiNetNtop, family, address, out, size) == reinterpret_cast<int>(out);
    return is_written ? out : nullptr;
}
ip_addr net::inet_addr(const char* text) { return module::request(kDxiNetAddr, text); }

int net_utils_add_shm_region(std::uint32_t handle, std::uint32_t type, void* record,
                             std::uint32_t size) {
    return module::request(kDxiAddRegion, handle, type, record, size);
}
int net_utils_get_shm_region(std::uint32_t handle, std::uint32_t type, void** record) {
    return module::request(kDxiGetRegion, handle, type, record);
}

int module::offer_region(RegionPool& region, void* area, std::uint32_t size, std::uint32_t handle,
                         std::uint32_t type) {
    if (region.record.pool == nullptr) {
        const kernel::Status made =
            kernel::byte_pool_create(&region.pool, "region", area, size, sizeof region.pool);
        if (made != kernel::kSuccess) return -1;
        region.record.pool = &region.pool;
    }
    return net_utils_add_shm_region(handle, type, &region.record, size);
}
