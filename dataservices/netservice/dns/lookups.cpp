// The kinds of question.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/dns/client.h"
#include "dataservices/netservice/iface/address.h"

using namespace dns;
using sock::Address;

namespace {

constexpr std::size_t kLongestLabel = 63;
// Limits the name that `dns_gethostbyname2` returns for a literal address.
constexpr std::size_t kLongestLiteralName = 31;

// The cast matters for characters above 127: as negative numbers they would be outside what
// `isalnum` accepts.
bool is_alphanumeric(char character) {
    return std::isalnum(static_cast<unsigned char>(character)) != 0;
}

// A hyphen may stand first but not last: "-a" passes, "a-" does not. The test for an empty label
// has to precede `back()`, which needs a character.
bool is_label(std::string_view label) {
    return !label.empty() && label.size() <= kLongestLabel && is_alphanumeric(label.back()) &&
           std::ranges::all_of(label, [](char one) { return is_alphanumeric(one) || one == '-'; });
}

// `net::inet_pton` reports success with 0, unlike the POSIX function of that name, which returns
// 1.
std::optional<Address> literal(const char* name, sock::Family family) {
    Address address{family};
    return net::inet_pton(family, name, address.bytes.data()) == 0 ? std::optional(address)
                                                                   : std::nullopt;
}

// The frame around both kinds of look-up: it tests for servers, strips the name, calls `ask` and
// logs the outcome. Without servers `ask` is not called, and `record` stays as the caller has
// cleared it.
template <typename Ask>
int resolve(const char* name, unsigned row, const Servers& servers, const dns_record* record,
            Ask ask) {
    if (!has_servers(row, servers)) {
        MSG(kMsgHigh, "in46_reshost : DNSC not initialized or DNS servers not set");
        return kNoSuchName;
    }
    // Reads 257 characters at most, which fit `bare` with its closing zero. A longer name keeps at
    // least 256 even without its final dot, so it stays too long and does not turn into a shorter
    // valid one.
    std::string_view given(name, strnlen(name, kNameSize + 1));
    // One dot only: "a.com." is asked as "a.com".
    if (given.ends_with('.')) given.remove_suffix(1);
    char bare[kNameSize + 2] = {};
    given.copy(bare, given.size());

    MSG_TEXT(kMsgMedium, "in46_reshost : Resolving DNS for %s", bare);
    const int result = ask(bare);
    if (result == 0) {
        MSG_TEXT(kMsgMedium, "in46_reshost : DNS Resolution successfull for %s", bare);
    } else if (result == kTimeout) {
        MSG(kMsgHigh, "in46_reshost : DNS timeout");
    } else {
        MSG(kMsgHigh, "in46_reshost : DNS error, rcode = %d\n", record->status);
    }
    return result;
}

// Any type but `kA` counts as IPv6 here, so it makes sense for the two address types only.
unsigned count_of(const dns_record& record, Type type) {
    return type == kA ? record.count4 : record.count6;
}

Address address_of(const dns_record& record, Type type, unsigned index) {
    return type == kA ? Address::v4(record.addresses4[index])
                      : Address::v6(record.addresses6[index]);
}

// The last to be silent comes last.
void put_silent_last(dns_record& record) {
    const net::Locked locked;  // the order must not change while it sorts
    // Stable, so that addresses with equal values keep the order of the answer: silences of 0, 50
    // and 0 put the second address last and leave the other two in order.
    std::ranges::stable_sort(std::span(record.addresses4, record.count4), {},
                             [](ip_addr one) { return sock::last_silence(Address::v4(one)); });
    std::ranges::stable_sort(
        std::span(record.addresses6, record.count6), {},
        [](const ip6_addr& one) { return sock::last_silence(Address::v6(one)); });
}

// Needs at least one address, since the first gives family and length, and at most
// `kMostAddresses`. Assigning the whole entry zeroes its storage, which supplies the nulls that
// end both lists and the zero that ends the name.
dxi_hostent* fill(dxi_hostent* entry, std::string_view name, std::span<const Address> addresses) {
    auto& storage = entry->storage;
    *entry = {storage.name,        storage.aliases,
              addresses[0].family, int(addresses[0].used().size()),
              storage.addresses,   {}};
    name.copy(storage.name, sizeof storage.name - 1);
    for (unsigned i = 0; i < addresses.size(); ++i) {
        // The inner assignment enters the pointer in the list and also yields the place to copy
        // to.
        std::ranges::copy(addresses[i].used(), storage.addresses[i] = storage.bytes[i]);
    }
    return entry;
}

// Makes the zone's server the one for updates, and forgets what the update will change.
int find_update_server(const char* zone, const char* name) {
    dns_record soa;
    if (const int result = dns_query(zone, kSoa, nullptr, 0, &soa)) return result;
    const net::Locked locked(net::kDnsLock);
    // The query ran without this lock, so the client may have been stopped since.
    if (client == nullptr) return kNoServer;
    // `any()` means that the answer brought no address for the zone's name server; updates then go
    // to the server that has answered.
    client->update_server = {soa.authority.any() ? *soa.answered_by : soa.authority, 0};
    // The zone's own record goes too, so the next update asks afresh. Pending records of the name
    // stay, as their queries are still under way.
    remove_records(client->rows[0], [&](const dns_record& one) {
        return one.id == soa.id || (one.status != kPending && same_name(one.name, name));
    });
    return 0;
}

}  // namespace

bool dns_validate_hostname(const char* name) {
    std::string_view rest(name, strnlen(name, kNameSize));
    // `strnlen` stops at 256, so that size stands for anything too long; 255 characters are the
    // most that pass.
    if (rest.empty() || rest.size() >= kNameSize) return false;
    if (literal(name, sock::kInet)) {
        MSG(kMsgHigh, "Numeric IPv4 Address \n");
        return false;
    }
    if (literal(name, sock::kInet6)) {
        MSG(kMsgHigh, "Numeric IPv6 Address \n");
        return false;
    }
    if (!is_alphanumeric(rest.front())) return false;
    if (rest.size() == kNameSize - 1 && rest.ends_with('.')) rest.remove_suffix(1);
    for (std::size_t dot; (dot = rest.find('.')) != rest.npos; rest.remove_prefix(dot + 1)) {
        if (!is_label(rest.substr(0, dot))) return false;
    }
    if (!is_label(rest)) return false;
    MSG(kMsgLow, " dnc_validate_hostname execution success \n");
    return true;
}

int in46_reshost(const char* name, Type type, dns_record* out, unsigned row,
                 const Servers& servers) {
    *out = {};
    const int result = resolve(name, row, servers, out, [&](const char* bare) {
        return query(bare, type, out, row, servers);
    });
    // Sorts the caller's copy, so that `dnsc_reshost`, which takes the first address, gets one
    // that has not been silent lately if there is a choice.
    put_silent_last(*out);
    return result;
}

// Passes `attempt` through to `query_once` and, unlike `in46_reshost`, leaves the addresses in the
// order in which they come.
int in46_reshost_nowait(const char* name, Type type, dns_record* out, unsigned row,
                        unsigned attempt, const Servers& servers) {
    *out = {};
    return resolve(name, row, servers, out, [&](const char* bare) {
        return query_once(bare, type, out, row, attempt, servers);
    });
}

std::uint32_t dns_seconds_left(const dns_record& record) {
    const std::uint64_t now = net::long_ticks();
    // The maximum keeps an expiry in the past from wrapping to a huge number; it gives 0. Parts of
    // a second are dropped.
    return (std::max(record.expiry, now) - now) / net::kTicksPerSecond;
}

int dnsc_reshost(const char* name, dxi_ip_address* address, Type type, std::uint32_t* ttl_s,
                 unsigned row, const Servers& servers) {
    dns_record record;
    int result = in46_reshost(name, type, &record, row, servers);
    const Address first = address_of(record, type, 0);
    // A multicast address, for instance, counts as a failure although the look-up worked. A failed
    // look-up keeps its own code, because `result` is tested first.
    if (result == 0 && !is_unicast(first)) result = kBadAddress;
    if (result != 0) {
        MSG(kMsgHigh, "DNSC reshost : DNS resolution Failed! err = %d", result);
        return result;
    }
    *address = {first.family, 0, {}};
    std::ranges::copy(first.bytes, address->address);
    if (ttl_s != nullptr) *ttl_s = dns_seconds_left(record);
    MSG(kMsgMedium, "DNSC reshost : DNS resolution Successfull!");
    return 0;
}

dxi_hostent* dns_gethostbyname(const char* name, dxi_hostent* entry) {
    return dns_gethostbyname2(name, sock::kInet, entry);
}

dxi_hostent* dns_gethostbyname2(const char* name, int family, dxi_hostent* entry) {
    if (family != sock::kInet && family != sock::kInet6) return nullptr;
    // An IPv4 literal is answered on the spot, without any server.
    if (const auto address = family == sock::kInet ? literal(name, sock::kInet) : std::nullopt) {
        return fill(entry, std::string_view(name).substr(0, kLongestLiteralName), {&*address, 1});
    }
    const Type type = family == sock::kInet ? kA : kAaaa;
    dns_record record;
    if (in46_reshost(name, type, &record, row_for_any()) != 0 || count_of(record, type) == 0)
        return nullptr;
    // Large enough for any record, since reading a response stops storing at `kMostAddresses` of
    // each family.
    Address addresses[kMostAddresses];
    for (unsigned i = 0; i < count_of(record, type); ++i)
        addresses[i] = address_of(record, type, i);
    return fill(entry, record.canonical, {addresses, count_of(record, type)});
}

int dns_gettxt(const char* name, Texts* out) {
    dns_record record;
    if (const int result = dns_query(name, kTxt, nullptr, 0, &record)) return result;
    // Another task's answer may have taken the table of texts since.
    const net::Locked locked(net::kDnsLock);
    // The texts lie in one table of the client and not in the record, so they are copied only
    // while the record for this name is still there and answered.
    if (!dns_find(name, kTxt, &record, 0) || record.status != kAnswered) return kNoRecord;
    *out = client->texts;
    return 0;
}

int dns_reverse(const char* dotted_address, char (&name)[kNameSize]) {
    const auto address = literal(dotted_address, sock::kInet);
    if (!address) return kNoSuchName;
    const auto& octets = address->bytes;
    char question[sizeof "255.255.255.255.in-addr.arpa"];
    std::snprintf(question, sizeof question, "%u.%u.%u.%u.in-addr.arpa", octets[3], octets[2],
                  octets[1], octets[0]);
    dns_record record;
    if (const int result = dns_query(question, kPtr, nullptr, 0, &record)) return result;
    std::strcpy(name, record.canonical);
    return name[0] != '\0' ? 0 : kNoSuchName;
}

int dns_update(const char* name, const Address& address, std::uint32_t ttl_s) {
    const char* dot = std::strchr(name, '.');
    // Without a dot there is no zone to ask. The validation also limits the name to 255 characters
    // before it is copied below.
    if (dot == nullptr || !dns_validate_hostname(name)) return kNoSuchName;
    // The zone is what follows the first dot, "example.com" for "host.example.com". Its server
    // must be known before the update itself is sent.
    if (const int result = find_update_server(dot + 1, name)) return result;
    Update update{{}, address, ttl_s};
    std::strcpy(update.name, name);
    return dns_query(dot + 1, kUpdate, &update, 0);
}
