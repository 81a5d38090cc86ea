#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <utility>

#include "core/kernel/start_thread.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/socket/endpoint.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/net/net.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"

TRACE_SOURCE("network_abstraction_appfield", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kCacheEntries = 5;
constexpr std::size_t kHostSize = 256;
constexpr std::uint32_t kPlainPort = 5683, kSecurePort = 5684;

NetworkAddress* g_caches[kTaskRecords + 1][kCacheEntries];  // by the task's index

std::span<NetworkAddress*> cache() { return g_caches[peek_task_index()]; }

template <typename Test>
AddressPtr find_cached(Test is_it) {
    for (NetworkAddress* entry : cache()) {
        if (entry != nullptr && is_it(*entry)) return hold(*entry);
    }
    return nullptr;
}

AddressPtr find_named(std::string_view authority) {
    return find_cached([=](const NetworkAddress& entry) {
        return entry.authority != nullptr && entry.authority == authority;
    });
}

AddressPtr make_address(const Address& address) {
    NetworkAddress* record = make_secret<NetworkAddress>().release();
    if (record == nullptr) return nullptr;
    record->address = address;
    return hold(*record);
}

AddressPtr enter(const Address& peer, std::string_view authority) {
    AddressPtr record = cached_address(peer);
    const bool is_new = record == nullptr;
    if (is_new && (record = make_address(peer)) == nullptr) return nullptr;
    record->address.secure = peer.secure;
    if (record->authority == nullptr && !authority.empty()) {
        record->authority = reinterpret_cast<char*>(copy_bytes(authority.data(), authority.size()));
    }
    const auto place = std::ranges::find(cache(), nullptr);
    if (!is_new || place == cache().end()) return record;
    record->cache_entry = &*place;
    *place = record.get();
    if (record->authority != nullptr) {
        AGENT_TRACE(DEBUG, "Address add: %s\n", record->authority);
    } else {
        AGENT_TRACE(DEBUG, "Address add (received)\n");
    }
    return record;
}

// ---- URIs

struct Target {
    std::string_view host;
    bool is_literal;  // it stood in brackets
    std::uint32_t port;
    bool is_secure;
};

std::optional<Target> parse_authority(std::string_view text) {
    const bool is_secure = text.starts_with("coaps://");
    if (!is_secure && !text.starts_with("coap://")) return std::nullopt;
    text.remove_prefix(text.find("//") + 2);

    const bool is_literal = text.starts_with('[');
    const std::size_t end = text.find(is_literal ? ']' : ':');
    if (is_literal && end == text.npos) return std::nullopt;
    Target target{text.substr(0, end).substr(is_literal), is_literal,
                  is_secure ? kSecurePort : kPlainPort, is_secure};
    if (const std::size_t colon = text.find(':', end); colon != text.npos) {
        target.port = 0;
        for (const char digit : text.substr(colon)) {
            if (digit >= '0' && digit <= '9') target.port = target.port * 10 + (digit - '0');
            if (target.port > UINT16_MAX) return std::nullopt;
        }
    }
    if (target.host.empty() || target.host.size() >= kHostSize || target.port == 0) {
        return std::nullopt;
    }
    return target;
}

std::optional<Address> literal(const char* text, std::uint16_t port) {
    std::uint8_t four[4] = {}, six[16];
    if (std::strcmp(text, "0.0.0.0") == 0 ||
        m2mb_socket_bsd_inet_pton(M2MB_SOCKET_INET, text, four) > 0) {
        return Address::of_ipv4(four, port, false);
    }
    if (m2mb_socket_bsd_inet_pton(M2MB_SOCKET_INET6, text, six) <= 0) return std::nullopt;
    return Address::of_ipv6(six, port, false);
}

// ---- Names. A name server may be silent for long, and the agent has other servers.

constexpr int kLookups = 8;
constexpr std::uint32_t kLookupStack = 8192;
constexpr std::uint16_t kLookupPriority = 220;
constexpr std::uint64_t kFreshMs = 10'000;  // an answer is asked for anew afterwards

// Changed without a kernel call in between, so it needs no lock.
struct Lookup {
    bool is_fresh() const { return Lwm2mCore_GetTickCountMs() - done_ms < kFreshMs; }

    char name[kHostSize] = "";  // empty: it is unused
    int cid = 0;
    bool is_running = false;
    std::uint64_t done_ms = 0;
    AddressFamily family{};  // of what was found
    std::uint8_t four[4], six[16];
} g_lookups[kLookups];

bool look_up(const Lookup& lookup, sock::Family family, std::span<std::uint8_t> out) {
    dxi_ip_address found{family, 0, {}};
    const auto ask = [&] { return m2mb_socket_find_address(lookup.name, lookup.cid, found); };
    int result = ask();
    // In deep coverage an answer takes up to twenty seconds. A module that sleeps would lose it.
    if (result == dns::kTimeout) result = ask();
    if (result == 0) std::memcpy(out.data(), found.address, out.size());
    return result == 0;
}

void look_up_name(void* argument) {
    constexpr std::uint32_t kLateFamilyMs = 2000;  // IPv4 may come that long behind IPv6
    Lookup& lookup = *static_cast<Lookup*>(argument);
    if (m2mb_pdp_has_ipv6_alone(lookup.cid)) m2mb_os_taskSleep(m2mb_os_ms2ticks(kLateFamilyMs));
    const bool is_ipv6_first = m2mb_pdp_has_ipv6_alone(lookup.cid);
    for (const bool is_ipv6 : {is_ipv6_first, !is_ipv6_first}) {
        if (is_ipv6 ? look_up(lookup, sock::kInet6, lookup.six)
                    : look_up(lookup, sock::kInet, lookup.four)) {
            lookup.family = is_ipv6 ? kIpv6 : kIpv4;
            break;
        }
    }
    lookup.done_ms = Lwm2mCore_GetTickCountMs();
    lookup.is_running = false;
}

// The one that runs or has just ended, or a new one. Null: there is no place, or no memory.
Lookup* lookup_of(const char* name) {
    const int cid = brant_lwm2m_task_cid(nullptr);
    const auto is_it = [&](const Lookup& one) {
        return (one.is_running || one.is_fresh()) && one.cid == cid &&
               std::strcmp(one.name, name) == 0;
    };
    if (Lookup* known = std::ranges::find_if(g_lookups, is_it); known != std::end(g_lookups)) {
        return known;
    }
    Lookup* vacant = std::ranges::find_if(g_lookups, [](const Lookup& one) {
        return !one.is_running && (one.name[0] == '\0' || !one.is_fresh());
    });
    if (vacant == std::end(g_lookups)) return nullptr;
    *vacant = {};
    std::strcpy(vacant->name, name);
    vacant->cid = cid;
    vacant->is_running = true;
    kron_thread_t thread = nullptr;
    if (start_thread(&thread, "LWM2M_Names", kLookupPriority, kLookupStack, look_up_name, vacant) ==
        0) {
        return vacant;
    }
    *vacant = {};
    return nullptr;
}

void copy_name(const Target& target, char (&name)[kHostSize]) {
    brant_lwm2m_utils_copy_n(name, target.host.data(), target.host.size());
}

std::optional<Address> find_host(const Target& target) {
    char name[kHostSize];
    copy_name(target, name);
    if (const auto address = literal(name, target.port); address || target.is_literal) {
        return address;
    }
    const Lookup* lookup = lookup_of(name);
    if (lookup == nullptr || lookup->is_running) return std::nullopt;
    if (lookup->family == kIpv4) {
        const auto& four = lookup->four;
        AGENT_TRACE(LOG, "Resolved address: %d.%d.%d.%d", four[0], four[1], four[2], four[3]);
        return Address::of_ipv4(four, target.port, false);
    }
    if (lookup->family == kIpv6) return Address::of_ipv6(lookup->six, target.port, false);
    return std::nullopt;
}

void format(char* out, std::size_t size, const char* scheme, const Address& address) {
    char host[sizeof "ffff:ffff:ffff:ffff:ffff:ffff:255.255.255.255"];
    if (address.family == kIpv4) {
        m2mb_socket_bsd_inet_ntop(M2MB_SOCKET_INET, address.ipv4, host, sizeof host);
        std::snprintf(out, size, "%s%s:%d", scheme, host, address.host_port());
    } else if (address.family == kIpv6) {
        m2mb_socket_bsd_inet_ntop(M2MB_SOCKET_INET6, address.ipv6, host, sizeof host);
        std::snprintf(out, size, "%s[%s]:%d", scheme, host, address.host_port());
    } else {
        AGENT_TRACE(ERROR, "Unsupported address family: %d\n", address.family);
        if (size != 0) out[0] = '\0';
    }
}

}  // namespace

void NetworkAddress_Release(NetworkAddress** reference) {
    NetworkAddress* record = std::exchange(*reference, nullptr);
    if (record == nullptr || --record->references != 0) return;
    if (record->cache_entry != nullptr) {
        *record->cache_entry = nullptr;
        if (record->authority != nullptr) {
            AGENT_TRACE(DEBUG, "Address free: %s\n", record->authority);
        } else {
            AGENT_TRACE(DEBUG, "Address free\n");
        }
    }
    m2mb_os_free(record->authority);
    FreeSecret()(record);
}

namespace lwm2m {

AddressPtr address_of(const Address& peer) { return enter(peer, {}); }

AddressPtr cached_address(const Address& peer) {
    return find_cached([&](const NetworkAddress& entry) {
        return Lwm2mCore_AddressOrder(&entry.address, &peer) == 0;
    });
}

std::string_view authority_of(std::string_view uri) {
    const std::size_t slashes = uri.find("//");
    return slashes == uri.npos ? uri : uri.substr(0, uri.find('/', slashes + 2));
}

}  // namespace lwm2m

AddressPtr NetworkAddress_Resolve(std::string_view uri) {
    const std::string_view authority = authority_of(uri);
    const std::optional<Target> target = parse_authority(authority);
    if (!target) return nullptr;
    const AddressPtr known = find_named(authority);
    std::optional<Address> peer = known != nullptr ? known->address : find_host(*target);
    if (!peer) return nullptr;
    peer->secure = target->is_secure;
    return enter(*peer, authority);
}

bool NetworkAddress_IsResolving(std::string_view uri) {
    const std::optional<Target> target = parse_authority(authority_of(uri));
    char name[kHostSize];
    if (!target) return false;
    copy_name(*target, name);
    if (target->is_literal || literal(name, target->port)) return false;
    const Lookup* lookup = lookup_of(name);
    return lookup != nullptr && lookup->is_running;
}

bool NetworkAddress_IsResolvingAny() { return std::ranges::any_of(g_lookups, &Lookup::is_running); }

void NetworkAddress_ForgetName(std::string_view uri) {
    const AddressPtr known = find_named(authority_of(uri));
    if (known != nullptr) m2mb_os_free(std::exchange(known->authority, nullptr));
}

void NetworkAddress_NoteSilence(const NetworkAddress& peer) {
    const Address& address = peer.address;
    sock::note_silence(address.family == kIpv4
                           ? sock::Address::v4(std::bit_cast<ip_addr>(address.ipv4))
                           : sock::Address::v6({std::to_array(address.ipv6)}));
}

AddressPtr NetworkAddress_FromLiteral(const char* text, std::uint16_t port) {
    const std::optional<Address> address = text != nullptr ? literal(text, port) : std::nullopt;
    return address ? make_address(*address) : nullptr;
}

int NetworkAddress_Cmp(const NetworkAddress* a, const NetworkAddress* b) {
    if (a == nullptr || b == nullptr) return kFailed;
    return Lwm2mCore_AddressOrder(&a->address, &b->address);
}

void NetworkAddress_StorePSK(NetworkAddress* address, std::string_view identity,
                             std::span<const std::uint8_t> key) {
    if (address == nullptr) return;
    if (!identity.empty() && identity.size() < NetworkAddress::kPskSize) {
        brant_lwm2m_utils_copy_n(address->identity, identity.data(), identity.size());
    }
    if (!key.empty() && key.size() < NetworkAddress::kPskSize) {
        std::ranges::copy(key, address->key);
        address->key_length = key.size();
    }
}

void NetworkAddress_ToSockAddr(const NetworkAddress* address, Address* out) {
    if (address != nullptr && out != nullptr) *out = address->address;
}

void Lwm2mCore_FormatUriOfAddress(char* out, std::size_t size, const Address* address) {
    format(out, size, address->secure != 0 ? "coaps://" : "coap://", *address);
}

const char* Lwm2mCore_FormatAddressText(const Address* address) {
    auto& text = scratch().address_text;
    format(text, sizeof text, "", *address);
    return text;
}
