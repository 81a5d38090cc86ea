// The client's life, its servers, and the end of its records.
#include "dataservices/netservice/dns/client.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/iface/address.h"

namespace dns {

Client* client;
dns_statistics stats;

namespace {

int g_starts;
// Goes on counting when the client stops, so a new client's servers do not start again at the ids
// of the last one's.
std::uint32_t g_last_server;

bool dns_init() {
    void* memory = net_calloc(sizeof(Client));
    if (memory == nullptr) {
        MSG(kMsgError, "DNSC init : dnscstate alloc failed");
        return false;
    }
    // The parentheses matter: they zero the members without initializers, such as each row's
    // `records`, which has to start as an empty list.
    client = new (memory) Client();
    udp_dns_hook = dns_upcall;
    MSG(kMsgHigh, "DNSC init : DNSC Initialized");
    return true;
}

// Runs with the DNS lock held, and `dns_flush` takes it again, so the lock has to allow nesting.
// The flush needs `client`, and the hook goes before the memory does. No destructor runs, so
// `Client` must hold nothing that needs one.
void dns_deinit() {
    dns_flush();
    udp_dns_hook = nullptr;
    net_free(std::exchange(client, nullptr));
    MSG(kMsgHigh, "DNSC deinit : DNSC De-Initialized");
}

// For "fe80::1%rmnet_data1" this is the index of rmnet_data1. Without a "%" or with an unknown
// name it is 0, which `check_server` refuses for a link-local address.
std::uint32_t scope_in(const char* text) {
    const char* sign = std::strchr(text, '%');
    const net_if* iface = sign != nullptr ? net_if_find_by_name(sign + 1) : nullptr;
    return iface != nullptr ? iface->mib.ifIndex : 0;
}

// Gives 0 or the first reason to refuse. A server that is already there is reported as such even
// when its family is full. Scopes are not compared: the same link-local address counts as there
// with any scope.
int check_server(const Row& row, const Server& server) {
    const sock::Address& address = server.address;
    const bool four = address.family == sock::kInet;
    if (!is_unicast(address)) {
        four ? MSG(kMsgHigh, "DNSC add server : Invalid ipv4 dns address")
             : MSG(kMsgHigh, "DNSC add server : Invalid ipv6 dns address");
        return kBadAddress;
    }
    if (address.link_local() && server.scope == 0) {
        MSG(kMsgHigh, "DNSC add server : Cannot get scope id");
        return kNoScope;
    }
    if (row.slot_of(address)) {
        four ? MSG(kMsgHigh, "DNSC add server : server is already added")
             : MSG(kMsgHigh, "DNSC add server : svr is already added");
        return kAlreadyThere;
    }
    if (!row.is_full(address.family)) return 0;
    four ? MSG(kMsgHigh, "DNSC add server : max v4 server limit reached")
         : MSG(kMsgHigh, "DNSC add server : max v6 server limit reached");
    return kFamilyFull;
}

}  // namespace

unsigned Row::servers() const {
    return std::ranges::count_if(slots, [](const auto& slot) { return slot.has_value(); });
}

// Each family may take half of the slots, wherever they lie, so neither can crowd out the other.
bool Row::is_full(sock::Family family) const {
    const unsigned count = std::ranges::count_if(
        slots, [=](const auto& slot) { return slot && slot->address.family == family; });
    return count >= DNS_SLOTS / 2;
}

std::optional<unsigned> Row::slot_of(const sock::Address& address) const {
    for (unsigned slot = 0; slot < slots.size(); ++slot) {
        if (slots[slot] && slots[slot]->address == address) return slot;
    }
    return std::nullopt;
}

// Compares just the length of the known name, so text behind it, as in "rmnet_data1:0", still
// gives row 1. Null gives no row.
std::optional<unsigned> row_of(const char* interface) {
    for (unsigned row = 0; interface != nullptr && row < kRows; ++row) {
        if (std::strncmp(interface, kInterfaces[row], std::strlen(kInterfaces[row])) == 0)
            return row;
    }
    return std::nullopt;
}

std::uint32_t scope_of(unsigned row) {
    const net_if* iface = net_if_find_by_name(kInterfaces[row]);
    return iface != nullptr ? iface->mib.ifIndex : 0;
}

// Silently passes over an address that is there already, is not unicast or finds no room.
void Servers::add(sock::Family family, const void* address) {
    sock::Address given{family};
    std::memcpy(given.bytes.data(), address, given.used().size());
    const bool is_new = std::ranges::count(all(), given) == 0;
    if (is_new && count_ < all_.size() && is_unicast(given)) all_[count_++] = given;
}

std::optional<sock::Address> parse_address(const char* text) {
    char bare[2 * net::kIpv6TextSize] = {};
    const std::size_t length = std::strcspn(text, "%");
    // A text that fills the buffer is refused, as the copy needs one of the buffer's zeros behind
    // it.
    if (length >= sizeof bare) return std::nullopt;
    std::memcpy(bare, text, length);
    for (const sock::Family family : {sock::kInet, sock::kInet6}) {
        sock::Address address{family};
        // This `inet_pton` gives 0 for success, unlike the POSIX one with its 1.
        if (net::inet_pton(family, bare, address.bytes.data()) == 0) return address;
    }
    return std::nullopt;
}

bool is_unicast(const sock::Address& address) {
    return net_ipaddr_is_valid(address.family, address.bytes.data()) == 1;
}

}  // namespace dns

using namespace dns;

int dnsc_start() {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) {
        if (!dns_init()) {
            MSG(kMsgError, "DNSC start : DNSc info alloc failed");
            return kFailed;
        }
        MSG(kMsgHigh, "DNSC started");
    }
    // Reached by successful starts alone, so a failed one needs no stop. After two starts, the
    // first stop leaves the client running and the second ends it.
    ++g_starts;
    MSG(kMsgHigh, "DNSC start : Ref count = %d", g_starts);
    return 0;
}

int dnsc_stop() {
    const net::Locked locked(net::kDnsLock);
    // Returns before the count is touched, so a surplus stop cannot take it below 0.
    if (client == nullptr) return 0;
    --g_starts;
    MSG(kMsgHigh, "DNSC stop : Ref count = %d", g_starts);
    if (g_starts != 0) return 0;
    dns_deinit();
    MSG(kMsgHigh, "DNSC stopped");
    return 0;
}

int dnsc_add_server(const char* text, unsigned slot, unsigned row) {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr || text == nullptr || slot >= DNS_SLOTS || row >= kRows) {
        MSG(kMsgHigh, "DNSC add server : Bad parameter");
        return kFailed;
    }
    const auto address = parse_address(text);
    if (!address) {
        MSG(kMsgHigh, "DNSC add server : Invalid ip address");
        return kBadAddress;
    }
    const Server server{*address, scope_in(text)};
    if (const int refusal = check_server(client->rows[row], server)) return refusal;
    // Replaces whatever server the slot held. The new id tells users of the old one that it is
    // gone, even if they remember the slot.
    client->rows[row].slots[slot] = {*address, server.scope, ++g_last_server, net_cticks()};
    return 0;
}

void dns_flush() {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) return;
    // Pending records go as well, so tasks that sleep until an answer comes have to be woken. The
    // servers stay.
    for (Row& row : client->rows) remove_records(row, [](const dns_record&) { return true; });
    wake_waiters();
}

void dns_stats_get(dns_statistics* out) {
    const net::Locked locked(net::kDnsLock);
    *out = stats;
}

void dns_stats_reset() {
    const net::Locked locked(net::kDnsLock);
    stats = {};
}

bool dns_cleanup() {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) return false;
    const std::uint64_t now = net::long_ticks();
    for (Row& row : client->rows) {
        // A record stays while a task may still look at it, even past its expiry: with
        // `awaited_until` 120 and `expiry` 90 it is kept at 100 and goes at 120. A name error does
        // not wait for its expiry, so it goes as soon as nobody awaits it.
        remove_records(row, [&](const dns_record& record) {
            return now >= record.awaited_until &&
                   (now >= record.expiry || record.status == kNameError);
        });
    }
    return std::ranges::any_of(client->rows, [](const Row& row) { return row.records != nullptr; });
}
