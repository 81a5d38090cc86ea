// All under the stack lock. The addresses of the pool and the leases are in host order.
#include "dataservices/mobileap/dhcp/dhcp.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <utility>

#include "dataservices/netservice/dnsproxy/dnsproxy.h"
#include "dataservices/netservice/iface/iface.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/udp/udp.h"

namespace {

constexpr std::uint16_t kServerPort = 67, kClientPort = 68;
constexpr int kTag = -473;
constexpr std::uint32_t kCookie = 0x63825363;
constexpr std::size_t kNameAndFileSize = 192;
constexpr std::size_t kLeastReplyRoom = 304;
constexpr std::size_t kMessageSize = 1500;

enum Operation : std::uint8_t { kBootRequest = 1, kBootReply = 2 };
enum Type : std::uint8_t { kDiscover = 1, kOffer, kRequest, kDecline, kAck, kNak, kRelease };
enum Option : std::uint8_t {
    kPad = 0,
    kNetmask = 1,
    kRouter = 3,
    kNameServer = 6,
    kHostName = 12,
    kDomain = 15,
    kBroadcastAddress = 28,
    kRequestedAddress = 50,
    kLeaseTime = 51,
    kMessageType = 53,
    kServerId = 54,
    kEnd = 255,
};

using Client = std::array<std::uint8_t, 16>;  // its hardware address

struct Request {
    std::uint32_t transaction;
    std::uint16_t flags;
    std::uint32_t own_address;
    Client client;
    std::span<const std::uint8_t> options;
    int interface_index;
};

struct Lease {
    std::uint32_t address;
    Client client;
    bool is_in_use;
    std::uint64_t last_asked;  // of `asked`
    bool is_granted = false;   // or seen in use; else only offered
};

struct {
    udp_conn* connection;
    std::optional<std::uint32_t> next_offset;  // nothing: the server is off
    std::uint32_t first, last, server, netmask, broadcast, lease_s;
    std::array<Lease, 10> leases;
    std::uint64_t asked, asked_before_leaving;  // when a client last asked for its lease
} g;

std::uint32_t swapped(std::uint32_t address) { return __builtin_bswap32(address); }

// ---- The pool

void dhcps_set_pool(std::uint32_t first, std::uint32_t last, std::uint32_t lease_s) {
    const auto all = net::interfaces();
    const auto cable = std::ranges::find_if(
        all, [](const net_if* one) { return std::string_view(one->name).starts_with("ecm"); });
    if (cable == all.end()) return g.next_offset.reset();
    if (first != g.first || !g.next_offset) g.next_offset = 0;
    g.first = first;
    g.last = last;
    g.lease_s = lease_s;
    g.server = swapped((*cable)->address);
    g.netmask = swapped((*cable)->mask);
    g.broadcast = g.server | ~g.netmask;
}

// In ticks; no two requests come at the same time.
std::uint64_t time_of_request() { return g.asked = std::max(g.asked + 1, net::long_ticks()); }

// The client's lease, also one that it has released. This counts as asking for it.
std::optional<std::uint32_t> dhcps_lease_for_mac(const Client& client) {
    Lease* lease = std::ranges::find(g.leases, client, &Lease::client);
    if (lease == g.leases.end()) return {};
    lease->last_asked = time_of_request();
    if (lease->address >= g.first && lease->address <= g.last) return lease->address;
    lease->is_in_use = false;
    return {};
}

// A lease takes the free place whose client has been silent for longest. So all ten hold an address
// before the pool has no fresh one left, and only theirs are offered again.
bool dhcps_lease_add(const Client& client, std::uint32_t address) {
    const auto order = [](const Lease& one) { return std::pair(one.is_in_use, one.last_asked); };
    Lease& lease = *std::ranges::min_element(g.leases, {}, order);
    if (lease.is_in_use) return false;
    lease = {address, client, true, time_of_request()};
    return true;
}

void dhcps_lease_mark(std::uint32_t address, bool is_in_use) {
    for (Lease& lease : g.leases) {
        if (lease.address == address) lease.is_in_use = is_in_use;
    }
}

void grant(std::uint32_t address) {
    dhcps_lease_mark(address, true);
    std::ranges::find(g.leases, address, &Lease::address)->is_granted = true;
}

// The client has seen that somebody else uses its address. Others get that only when all places are
// taken.
void dhcps_lease_decline(const Client& client) {
    Lease* lease = std::ranges::find(g.leases, client, &Lease::client);
    if (lease != g.leases.end()) *lease = {lease->address, {}, true, time_of_request()};
}

bool is_leased(std::uint32_t address) {
    return std::ranges::find(g.leases, address, &Lease::address) != g.leases.end();
}

// Whoever renews a lease, or answers for its address, uses that, also when the module has restarted
// and forgotten it. A client to which it was only offered meanwhile gets another.
void recall_lease(const Client& client, std::uint32_t address) {
    if (address < g.first || address > g.last || dhcps_lease_for_mac(client)) return;
    Lease* lease = std::ranges::find(g.leases, address, &Lease::address);
    if (lease == g.leases.end()) {
        dhcps_lease_add(client, address);
    } else if (!lease->is_granted) {
        *lease = {address, client, true, time_of_request(), true};
    }
}

void on_neighbour(ip_addr address, const net::MacAddress& mac) {
    Client client{};
    std::ranges::copy(mac, client.begin());
    if (is_leased(swapped(address))) recall_lease(client, swapped(address));
}

// The search does not begin again at the pool's start.
std::optional<std::uint32_t> dhcps_next_free() {
    for (std::uint64_t address = std::uint64_t{g.first} + *g.next_offset; address <= g.last;
         ++address) {
        if (is_leased(address)) continue;
        g.next_offset = address - g.first;
        return address;
    }
    return {};
}

// The lease that has not been asked for for longest, if it is free to go: its client has given it
// back or declined it, it has run out, or a host has left since. An offer runs out soon: its client
// may only have looked for servers.
Lease* find_abandoned() {
    constexpr std::uint32_t kOfferS = 10;
    Lease* found = nullptr;
    for (Lease& lease : g.leases) {
        const std::uint64_t seconds = lease.is_granted ? g.lease_s : kOfferS;
        const bool has_run_out =
            net::long_ticks() >= lease.last_asked + seconds * net::kTicksPerSecond;
        const bool has_left = lease.last_asked <= g.asked_before_leaving;
        const bool is_declined = lease.client == Client{};
        const bool is_held = lease.is_in_use && !has_run_out && !has_left && !is_declined;
        if (lease.address == 0 || is_held) continue;
        if (found == nullptr || lease.last_asked < found->last_asked) found = &lease;
    }
    return found;
}

// With all ten leases in use the address is offered all the same, and then refused.
std::optional<std::uint32_t> address_to_offer(const Client& client) {
    if (const auto known = dhcps_lease_for_mac(client)) return known;
    const auto fresh = dhcps_next_free();
    const bool has_place = std::ranges::count(g.leases, false, &Lease::is_in_use) != 0;
    if (!fresh || !has_place) {
        if (Lease* old = find_abandoned()) {
            *old = {old->address, client, true, time_of_request()};
            return old->address;
        }
    }
    if (!fresh) return {};
    ++*g.next_offset;
    dhcps_lease_add(client, *fresh);
    return fresh;
}

// ---- Answers

void write_options(ByteWriter& out, std::uint32_t lease_s, Type type) {
    out.u8(kMessageType);
    out.u8(1);
    out.u8(type);
    const std::pair<Option, std::uint32_t> words[] = {
        {kNetmask, g.netmask}, {kServerId, g.server}, {kBroadcastAddress, g.broadcast},
        {kRouter, g.server},   {kLeaseTime, lease_s}, {kNameServer, g.server}};
    for (const auto& [option, word] : words) {
        out.u8(option);
        out.u8(sizeof word);
        out.be32(word);
    }
    const std::string_view domain = dns_proxy_domain();
    out.u8(kDomain);
    out.u8(domain.size());
    out.text(domain);
    out.u8(kEnd);
}

// Its length; 0 when there is none.
std::size_t dhcps_build_reply(std::span<std::uint8_t> buffer, const Request& request,
                              std::uint32_t lease_s, Type type) {
    constexpr std::uint8_t kEthernet = 1, kMacSize = 6;
    if (buffer.size() < kLeastReplyRoom) return 0;
    const auto address =
        type == kOffer ? address_to_offer(request.client) : dhcps_lease_for_mac(request.client);
    if (!address && type != kNak) return 0;
    ByteWriter out(buffer);
    out.u8(kBootReply);
    out.u8(kEthernet);
    out.u8(kMacSize);
    out.u8(0);  // hops
    out.be32(request.transaction);
    out.be16(0);  // seconds
    out.be16(request.flags);
    out.be32(0);  // the client's own address
    out.be32(type != kNak ? *address : 0);
    out.be32(type != kNak ? g.server : 0);
    out.be32(0);  // a relay
    out.bytes(request.client);
    out.fill(0, kNameAndFileSize);
    out.be32(kCookie);
    write_options(out, lease_s, type);
    return out.ok() ? out.size() : 0;
}

void reply(const Request& request, Type type) {
    net::Packet packet(udp_alloc(kMessageSize));
    if (packet == nullptr) return;
    const std::size_t length = dhcps_build_reply(packet->bytes(), request, g.lease_s, type);
    if (length == 0) return;
    net_pkt_trim_tail(packet.get(), kMessageSize - length);
    packet->foreign_host = net::kBroadcast;
    udp_send_on_if(kClientPort, kServerPort, packet.release(), request.interface_index);
}

// ---- Requests

template <typename Visit>
void for_each_option(const Request& request, Visit visit) {
    for (ByteReader in(request.options); in.left() >= 2;) {
        const std::uint8_t option = in.u8();
        if (option == kPad) continue;
        const auto data = in.bytes(in.u8());
        if (option == kEnd || !in.ok()) break;
        visit(option, data);
    }
}

// Clients send the options in any order. The reader gives 0 for one that is missing.
ByteReader find_option(const Request& request, Option wanted) {
    std::span<const std::uint8_t> found;
    for_each_option(request, [&](std::uint8_t option, auto data) {
        if (option == wanted) found = data;
    });
    return ByteReader(found);
}

void dhcps_handle_discover(const Request& request) {
    reply(request, kOffer);
    const auto offered = dhcps_lease_for_mac(request.client);
    if (offered) arp_ask(swapped(*offered), net_if_get_by_index(request.interface_index));
}

void dhcps_handle_request(const Request& request) {
    // A host's bridge may lead to another server. Who takes that one's offer gives ours back. Some
    // name the server also when they renew a lease, and it may be the gateway's earlier address.
    const std::uint32_t server = find_option(request, kServerId).be32();
    if (request.own_address == 0 && server != 0 && server != g.server) {
        return dhcps_lease_mark(dhcps_lease_for_mac(request.client).value_or(0), false);
    }

    std::optional<std::uint32_t> leased;  // once the client has named an address
    bool is_granted = false;
    const auto claim = [&](std::uint32_t address) {
        leased = dhcps_lease_for_mac(request.client);
        if (leased != address) return;
        grant(address);
        is_granted = true;
    };
    if (request.own_address != 0) {
        recall_lease(request.client, request.own_address);
        claim(request.own_address);
    }

    std::span<const std::uint8_t> name;
    for_each_option(request, [&](std::uint8_t option, auto data) {
        if (option == kRequestedAddress && data.size() >= 4) claim(ByteReader(data).be32());
        if (option == kHostName && !data.empty()) name = data;
    });
    const auto* text = reinterpret_cast<const char*>(name.data());
    if (!name.empty() && dns_proxy_blocked(text, name.size()) == 0) {
        dns_proxy_learn(text, name.size(), swapped(leased.value_or(0)));
    }
    reply(request, is_granted ? kAck : kNak);
}

void dhcps_input(std::span<const std::uint8_t> message, int interface_index) {
    ByteReader in(message);
    Request request;
    request.interface_index = interface_index;
    const std::uint8_t operation = in.u8();
    in.skip(3);  // kind and length of the hardware address, hops
    request.transaction = in.be32();
    in.skip(2);  // seconds
    request.flags = in.be16();
    request.own_address = in.be32();
    in.skip(12);  // three addresses that only servers and relays fill
    in.copy(request.client.data(), request.client.size());
    in.skip(kNameAndFileSize);
    if (operation != kBootRequest || in.be32() != kCookie) return;
    request.options = in.rest();

    const std::uint8_t type = find_option(request, kMessageType).u8();
    if (type == kDiscover) dhcps_handle_discover(request);
    if (type == kRequest) dhcps_handle_request(request);
    if (type == kDecline) dhcps_lease_decline(request.client);
    if (type == kRelease) dhcps_lease_mark(request.own_address, false);
}

int dhcps_udp_upcall(net_pkt* packet, void* tag, const udp_pseudo_header&) {
    if (tag != reinterpret_cast<void*>(kTag)) return net::kBadArgument;
    const net_if* iface = packet->iface;
    if (iface == nullptr) return net::kDropped;
    const net::Locked lock;
    const net::Packet flat(net::flatten(packet));
    if (flat != nullptr && g.next_offset && iface->mib.ifType != net::kRmnet) {
        dhcps_input(flat->bytes(), iface->index());
    }
    return net::kOk;
}

}  // namespace

int dhcps_set_range(ip_addr gateway, ip_addr netmask, ip_addr first, ip_addr last,
                    std::uint32_t lease_s) {
    const net::Locked lock;
    if (net_if_apply_ipv4("ecm5", {gateway, netmask, 0, 0}) != net::kOk) return net::kFailed;
    dhcps_set_pool(swapped(first), swapped(last), lease_s);
    g.leases = {};
    return net::kOk;
}

void dhcps_host_has_left() {
    const net::Locked lock;
    g.asked_before_leaving = g.asked;
}

void dhcps_enter_hooks() {
    net::hooks.dhcp_open = [] {
        g.connection =
            udp_open(0, kClientPort, kServerPort, dhcps_udp_upcall, reinterpret_cast<void*>(kTag));
        return g.connection != nullptr;
    };
    net::hooks.dhcp_close = [] { udp_close(std::exchange(g.connection, nullptr)); };
    net::hooks.neighbour_seen = on_neighbour;
}
