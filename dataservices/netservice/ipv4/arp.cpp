#include <algorithm>

#include "dataservices/netservice/ipv4/inner.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/port/shares.h"

namespace {

constexpr std::uint32_t kLifetime = 60 * net::kTicksPerSecond;
constexpr std::uint32_t kInUseFor = net::kTicksPerSecond;
constexpr std::uint32_t kRetryAfter = net::kTicksPerSecond;
constexpr std::uint32_t kMostRequests = 3;
// More than the ten users to whom the module gives an address: a customer module may tell a hall of
// displays one after the other. With too few entries each pushes another out before its answer has
// come, and some are never reached.
constexpr std::size_t kEntries = 64;
constexpr std::uint32_t kMostPending = kEntries;  // for all neighbours, so that each has its packet

struct Message {
    static constexpr std::uint32_t kSize = 28;
    static constexpr std::uint16_t kRequest = 1;
    static constexpr std::uint16_t kReply = 2;
    // Hardware and protocol type, and the lengths of their addresses.
    static constexpr std::uint32_t kEthernetAndIpv4 = 0x0001'0800;
    static constexpr std::uint16_t kLengths = 0x0604;

    std::uint16_t operation = 0;
    net::MacAddress sender_mac{};
    ip_addr sender = 0;
    net::MacAddress target_mac{};
    ip_addr target = 0;

    bool read(ByteReader& in) {
        if (in.be32() != kEthernetAndIpv4 || in.be16() != kLengths) return false;
        operation = in.be16();
        in.copy(sender_mac.data(), sender_mac.size());
        sender = in.le32();
        in.copy(target_mac.data(), target_mac.size());
        target = in.le32();
        return in.ok() && (operation == kRequest || operation == kReply);
    }
    void write(ByteWriter& out) const {
        out.be32(kEthernetAndIpv4);
        out.be16(kLengths);
        out.be16(operation);
        out.bytes(sender_mac);
        out.le32(sender);
        out.bytes(target_mac);
        out.le32(target);
    }
};

struct arp_entry {
    ip_addr address;  // 0: free
    net::MacAddress mac;
    net_if* iface;
    net_q pending;
    std::uint32_t expiry;
    std::uint32_t in_use_until;
    std::uint32_t retry;
    std::uint32_t requests;
    bool is_resolved;
};
std::array<arp_entry, kEntries> table;

void clear(arp_entry& entry) {
    net::free_all(entry.pending);
    entry = {};
}

arp_entry* find(ip_addr address, const net_if* iface) {
    for (arp_entry& entry : table) {
        if (address != 0 && entry.address == address && entry.iface == iface) return &entry;
    }
    return nullptr;
}

arp_entry& create(ip_addr address, net_if* iface) {
    const std::uint32_t now = net_cticks();
    auto entry = std::ranges::find(table, 0u, &arp_entry::address);
    if (entry == table.end()) {
        entry = std::ranges::min_element(table, {}, [&](const arp_entry& used) {
            return static_cast<std::int32_t>(used.in_use_until - now);
        });
    }
    clear(*entry);
    entry->address = address;
    entry->iface = iface;
    entry->expiry = now + kLifetime;
    entry->in_use_until = now + kInUseFor;
    net::wake(net::Signal::kArpNatTick);
    return *entry;
}

int et_send(net_pkt* packet, arp_entry& entry) {
    entry.in_use_until = net_cticks() + kInUseFor;
    return net::transmit_frame(packet, entry.mac, net::kTypeIpv4);
}

void resolve(arp_entry& entry, const net::MacAddress& mac) {
    entry.mac = mac;
    entry.is_resolved = true;
    entry.expiry = net_cticks() + kLifetime;
    while (net_pkt* packet = net_q_get(&entry.pending)) et_send(packet, entry);
}

int send(net_if* iface, const Message& message, const net::MacAddress& to) {
    net_pkt* packet = net::alloc_packet(0, Message::kSize);
    if (packet == nullptr) return net::kNoEntry;
    net::write_first(packet, message);
    packet->iface = iface;
    if (to == net::kLinkBroadcast) packet->flags = kPacketBroadcast;
    return net::transmit_frame(packet, to, net::kTypeArp);
}

// An attempt counts also when it cannot be sent, so that the entry comes to its end.
int send_request(arp_entry& entry) {
    ++entry.requests;
    entry.retry = net_cticks() + kRetryAfter;
    net_if* iface = entry.iface;
    const bool is_own = entry.address == iface->address && !net::is_loopback(entry.address);
    if (is_own || pk_free_count() < net::left_by::kNeighbour) {
        net::free_all(entry.pending);
        return is_own ? net::kNoRoute : net::kNoEntry;
    }
    arp_ask(entry.address, iface);
    return net::kQueued;
}

// The neighbour who keeps the most gives way.
void make_room() {
    std::uint32_t waiting = 0;
    for (const arp_entry& entry : table) waiting += entry.pending.length;
    if (waiting < kMostPending) return;
    const auto longest = std::ranges::max_element(
        table, {}, [](const arp_entry& entry) { return entry.pending.length; });
    pk_free(net_q_get(&longest->pending));
}

bool is_for_all(ip_addr address, const net_if& iface) {
    return net::octet(address, 3) == 255 || address == iface.broadcast ||
           net::is_multicast(address);
}

void age(arp_entry& entry, std::uint32_t now) {
    if (net::is_due(entry.expiry, now)) {
        net::free_all(entry.pending);
        if (net::is_due(entry.in_use_until, now)) return clear(entry);
        entry.expiry = now;  // or it would look like the future again, 31 hours on
    }
    if (entry.is_resolved || !net::is_due(entry.retry, now)) return;
    if (entry.requests >= kMostRequests) return clear(entry);
    send_request(entry);
}

}  // namespace

int arp_init() { return net_if_register_type(net::kTypeArp); }

int arp_resolve_send(net_pkt* packet, ip_addr next_hop) {
    if (next_hop == 0) return net::drop(packet, net::kNoEntry);
    net_if* iface = packet->iface;
    arp_entry* known = find(next_hop, iface);
    arp_entry& entry = known != nullptr ? *known : create(next_hop, iface);
    if (is_for_all(next_hop, *iface)) resolve(entry, net::kLinkBroadcast);
    if (next_hop == net::kLoopback) resolve(entry, iface->mac());
    if (entry.is_resolved) return et_send(packet, entry);

    // Outside the pools: the buffers that wait for silent neighbours would be missing to everybody.
    if (net_pkt* copy = pk_copy_apart(packet)) {
        copy->flags = packet->flags;
        make_room();
        net_q_put(&entry.pending, copy);
    }
    pk_free(packet);
    return known != nullptr ? net::kQueued : send_request(entry);
}

void arp_ask(ip_addr address, net_if* iface) {
    send(iface, {Message::kRequest, iface->mac(), iface->address, {}, address},
         net::kLinkBroadcast);
}

int arp_input(net_pkt* packet) {
    net_if* iface = packet->iface;
    Message message;
    const bool is_sound = net::read_at(packet, 0, message);
    pk_free(packet);
    if (!is_sound) {
        ++iface->mib.ifInErrors;
        return net::kBadArgument;
    }

    arp_entry* entry = find(message.sender, iface);
    const bool is_for_us = message.target == iface->address && iface->address != 0;
    if (is_for_us && message.operation == Message::kRequest) {
        send(iface,
             {Message::kReply, iface->mac(), iface->address, message.sender_mac, message.sender},
             message.sender_mac);
    }
    if (message.sender == iface->address) {  // somebody else has our address
        ++iface->mib.ifInDiscards;
        return net::kDropped;
    }
    if (is_for_us && message.sender != 0) {
        if (entry == nullptr) entry = &create(message.sender, iface);
        if (net::hooks.neighbour_seen != nullptr)
            net::hooks.neighbour_seen(message.sender, message.sender_mac);
    }
    if (entry != nullptr) resolve(*entry, message.sender_mac);
    return is_for_us ? net::kOk : net::kDropped;
}

int arp_delete(ip_addr address, const net_if* iface) {
    int removed = 0;
    for (arp_entry& entry : table) {
        if (entry.address == 0 || (address != 0 && entry.address != address)) continue;
        if (iface != nullptr && entry.iface != iface) continue;
        clear(entry);
        ++removed;
    }
    return removed;
}

int arp_age() {
    if (const int busy = net_resource_lock(net::kStackLock, net::kNoWait)) return busy;
    const std::uint32_t now = net_cticks();
    for (arp_entry& entry : table) {
        if (entry.address != 0) age(entry, now);
    }
    return net_resource_unlock(net::kStackLock);
}

int arp_busy() {
    if (net_resource_lock(net::kStackLock, net::kNoWait) != 0) return net::kFailed;
    const bool in_use =
        std::ranges::any_of(table, [](const arp_entry& e) { return e.address != 0; });
    net_resource_unlock(net::kStackLock);
    return in_use ? net::kFailed : net::kOk;
}
