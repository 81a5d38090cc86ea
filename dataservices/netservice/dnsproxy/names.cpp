/*
 * Keeps the few host names of the local network with an IPv4 and an IPv6 address each, for the
 * proxy to answer from before it asks a server. Names enter by dns_proxy_learn() or
 * dns_proxy_set(), and find_local() looks them up; all three hold the proxy's lock, which the
 * helpers above them rely on. The domain has to be set before names are added, as add() copies it
 * into the entry.
 */
#include "dataservices/netservice/dnsproxy/names.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>

#include "dataservices/netservice/dns/dns.h"

namespace dnsproxy {
namespace {

struct Entry {
    std::array<char, dns::kNameSize> text;  // the host, a dot and the domain
    std::size_t host_length, length;        // 0: it is free
    sock::Address four, six;

    std::string_view name() const { return {text.data(), length}; }
    std::string_view host() const { return {text.data(), host_length}; }
    sock::Address& address(sock::Family family) { return family == sock::kInet ? four : six; }
};

// Under the proxy's lock.
std::array<Entry, 5> table;
char domain[64];

// Skips free entries, so a matcher never sees an empty name.
template <typename Matches>
Entry* find(Matches matches) {
    for (Entry& entry : table) {
        if (entry.length != 0 && matches(entry)) return &entry;
    }
    return nullptr;
}

Entry* find_host(std::string_view host) {
    return find([=](const Entry& one) { return is_same(one.host(), host); });
}

Entry* add(std::string_view host) {
    Entry* entry = std::ranges::find(table, 0u, &Entry::length);
    if (entry == table.end() || host.empty()) return nullptr;
    ByteWriter out(entry->text.data(), entry->text.size() - 1);
    out.text(host);
    out.text(".");
    out.text(domain);
    // `length` is still 0 here, so an entry whose text did not fit stays free.
    if (!out.ok()) return nullptr;
    entry->host_length = host.size();
    entry->length = out.size();
    return entry;
}

}  // namespace

bool is_same(std::string_view a, std::string_view b) {
    // std::tolower is undefined for negative values, so letters pass as unsigned char.
    const auto lower = [](unsigned char letter) { return std::tolower(letter); };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::optional<sock::Address> find_local(std::string_view name, sock::Family family) {
    const net::Locked locked(net::kDnsProxyLock);
    Entry* entry = name.find('.') == name.npos
                       ? find_host(name)
                       : find([=](const Entry& one) { return is_same(one.name(), name); });
    if (entry == nullptr) return {};
    return entry->address(family);
}

}  // namespace dnsproxy

using namespace dnsproxy;

void dns_proxy_set_domain(std::string_view text) {
    const net::Locked locked(net::kDnsProxyLock);
    // copy() returns at most 63, which leaves room for the zero.
    domain[text.copy(domain, sizeof domain - 1)] = 0;
}

std::string_view dns_proxy_domain() { return domain; }

void dns_proxy_learn(const char* host, std::uint32_t length, ip_addr address) {
    const net::Locked locked(net::kDnsProxyLock);
    const std::string_view name(host, strnlen(host, length));  // some clients send a final zero
    Entry* entry = find_host(name);
    // Zeros stand for no address and would match any entry that has only an IPv6 one. A host found
    // by its address keeps the name it has.
    if (entry == nullptr && address != 0) {
        entry = find([=](const Entry& one) { return one.four.four() == address; });
    }
    if (entry == nullptr) entry = add(name);
    if (entry != nullptr) entry->four = sock::Address::v4(address);
}

int dns_proxy_set(const char* host, dns_proxy_operation operation, sock::Family family,
                  const void* address) {
    const net::Locked locked(net::kDnsProxyLock);
    Entry* entry = find_host(host);
    if (operation == kDnsProxyDelete) {
        if (entry != nullptr) *entry = {};
        return 0;
    }
    if (entry == nullptr) entry = add(host);
    if (entry == nullptr) return -1;
    // The family comes first, since it decides how many bytes are used and thus read from
    // `address`.
    sock::Address& kept = entry->address(family) = {family};
    std::memcpy(kept.bytes.data(), address, kept.used().size());
    return 0;
}

int dns_proxy_blocked(const char* host, std::uint32_t length) {
    constexpr std::string_view kBeginnings[] = {"wpad", "isatap", "autodiscover", "autoconf"};
    return std::ranges::any_of(kBeginnings, [=](std::string_view beginning) {
        // A shorter host stays shorter and differs: "WPAD2" is cut to "WPAD" and matches, "wpa"
        // does not.
        return is_same(std::string_view(host, length).substr(0, beginning.size()), beginning);
    });
}
