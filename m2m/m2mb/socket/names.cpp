// Addresses as texts, and host names.
#include <algorithm>
#include <cstring>
#include <functional>

#include "dataservices/netservice/dns/servers.h"
#include "dataservices/netservice/iface/address.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_socket", TC_SOCKET);

namespace {

// Around the address in the caller's buffer: its list of two pointers, and the list of aliases.
constexpr std::uint32_t kListBytes = 2 * sizeof(void*);
constexpr std::uint32_t kAliasBytes = sizeof(void*);

std::uint32_t size_of(const dxi_ip_address& address) {
    return address.family == net::kIpv4 ? sizeof(ip_addr) : sizeof(ip6_addr);
}

dns::Servers servers_of(std::uint8_t cid) {
    dns::Servers servers;
    for (const M2MB_PDP_IP_TYPE version : {M2MB_PDP_IPV4, M2MB_PDP_IPV6}) {
        ip6_addr given[2];
        if (m2mb_pdp_get_DNS(nullptr, cid, version, &given[0], &given[1]) != m2mb::kDone) continue;
        for (const ip6_addr& one : given) {
            servers.add(version == M2MB_PDP_IPV4 ? sock::kInet : sock::kInet6, &one);
        }
    }
    return servers;
}

int look_up(const char* name, std::uint8_t cid, dxi_ip_address& address) {
    char interface[20] = "";
    if (m2mb_pdp_get_iface_name(cid, interface, sizeof interface) != 0 || interface[0] == '\0') {
        return M2MB_SOCKET_EADDRNOTAVAIL;
    }
    const int result = dns_resolve(name, &address, interface, servers_of(cid));
    if (result != 0) TRACE(ERROR, "M2MB_SOCKET_HOST_NOT_FOUND\n");
    return result;
}

int read_or_look_up(const char* name, std::uint8_t cid, dxi_ip_address& address) {
    for (const int family : {net::kIpv4, net::kIpv6}) {
        if (net::inet_pton(family, name, address.address) != 0) continue;
        if (family == address.family) return M2MB_SOCKET_NO_ERROR;
        TRACE(ERROR, "wrong IP family\n");
        return M2MB_SOCKET_EINVAL;
    }
    return look_up(name, cid, address);
}

M2MB_SOCKET_HOSTENT_T entry_in(char* buffer, const char* name, const dxi_ip_address& address) {
    char* const bytes = buffer + kListBytes;
    char* const aliases = bytes + size_of(address);
    char* const copy = aliases + kAliasBytes;
    char* const list[] = {bytes, nullptr};
    std::memcpy(buffer, list, kListBytes);
    std::memcpy(bytes, address.address, size_of(address));
    std::memset(aliases, 0, kAliasBytes);
    std::strcpy(copy, name);
    return {copy, reinterpret_cast<char**>(aliases),
            address.family == net::kIpv4 ? M2MB_SOCKET_INET : M2MB_SOCKET_INET6,
            static_cast<std::int32_t>(size_of(address)), reinterpret_cast<std::uint8_t**>(buffer)};
}

M2MB_SOCKET_ERROR resolve(const char* name, int family, M2MB_SOCKET_HOSTENT_T& entry, char* buffer,
                          std::uint32_t length, std::uint8_t cid) {
    dxi_ip_address address{};
    address.family = family == M2MB_SOCKET_INET ? net::kIpv4 : net::kIpv6;
    if (length < kListBytes + size_of(address) + kAliasBytes + std::strlen(name) + 1) {
        return M2MB_SOCKET_BUFFER_TOO_SMALL;
    }
    if (const int error = m2mb_socket_find_address(name, cid, address)) {
        return error < 0 ? M2MB_SOCKET_HOST_NOT_FOUND : static_cast<M2MB_SOCKET_ERROR>(error);
    }
    entry = entry_in(buffer, name, address);
    return M2MB_SOCKET_NO_ERROR;
}

}  // namespace

char* m2mb_socket_bsd_inet_ntop(int family, const void* address, char* buffer, std::uint32_t size) {
    if (address == nullptr || buffer == nullptr) return nullptr;
    return net::inet_ntop(family == M2MB_SOCKET_INET ? net::kIpv4 : net::kIpv6, address, buffer,
                          size);
}

int m2mb_socket_bsd_inet_pton(int family, const char* text, void* address) {
    if (family != M2MB_SOCKET_INET && family != M2MB_SOCKET_INET6) return -1;
    return net::inet_pton(family == M2MB_SOCKET_INET ? net::kIpv4 : net::kIpv6, text, address) == 0;
}

// Some name servers answer with 0.0.0.0 for what they block. To connect there means the module.
int m2mb_socket_find_address(const char* name, std::uint8_t cid, dxi_ip_address& address) {
    const int result = read_or_look_up(name, cid, address);
    const bool is_void =
        std::all_of(address.address, address.address + size_of(address), std::logical_not());
    if (result != 0 || !is_void) return result;
    TRACE(ERROR, "void host!\n");
    return dns::kNoSuchName;
}

int m2mb_socket_find_host(const char* name, std::uint8_t cid, dxi_ip_address& address) {
    address.family = m2mb_pdp_has_ipv6_alone(cid) ? net::kIpv6 : net::kIpv4;
    const int result = m2mb_socket_find_address(name, cid, address);
    if (result == 0 || result == dns::kTimeout || address.family == net::kIpv6) return result;
    dxi_ip_address other{net::kIpv6, 0, {}};
    ip6_addr own;
    if (m2mb_pdp_get_my_ip(nullptr, cid, M2MB_PDP_IPV6, &own) != m2mb::kDone ||
        m2mb_socket_find_address(name, cid, other) != 0) {
        return result;
    }
    address = other;
    return 0;
}

int m2mb_socket_bsd_get_host_by_name_2_r_cid(const char* name, int family,
                                             M2MB_SOCKET_HOSTENT_T* entry, char* buffer,
                                             std::uint32_t length, M2MB_SOCKET_HOSTENT_T** result,
                                             int* error, std::uint8_t cid) {
    const bool has_all = result && name && entry && buffer;
    const M2MB_SOCKET_ERROR outcome =
        has_all ? resolve(name, family, *entry, buffer, length, cid) : M2MB_SOCKET_EINVAL;
    if (result != nullptr) *result = outcome == M2MB_SOCKET_NO_ERROR ? entry : nullptr;
    if (error != nullptr) *error = outcome;
    return outcome == M2MB_SOCKET_NO_ERROR ? 0 : -1;
}
