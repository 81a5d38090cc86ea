#include "dataservices/netservice/raw/raw.h"

#include <utility>

#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"

namespace {

ip_raw_ep* endpoints;  // newest first
std::uint32_t last_serial;

// What endpoints are matched by; the other family's addresses are zero.
struct Key {
    int family;
    std::uint8_t protocol;
    ip_addr source, destination;
    ip6_addr source6, destination6;
};

Key key4(const net_pkt* packet) {
    const auto header = net::Ip4Header::of(packet);
    return {net::kIpv4, header.protocol, header.source, header.destination, {}, {}};
}

Key key6(const net_pkt* packet, std::uint8_t next_header) {
    const auto header = net::Ip6Header::of(packet);
    return {net::kIpv6, next_header, 0, 0, header.source, header.destination};
}

bool has_local(const ip_raw_ep& endpoint) {
    return endpoint.local != 0 || !endpoint.local6.is_unspecified();
}

bool is_local(const ip_raw_ep& endpoint, const Key& key) {
    return endpoint.local == key.destination && endpoint.local6 == key.destination6;
}

bool lets_pass(const ip_raw_ep& endpoint, const Key& key) {
    for (const ip_raw_source* listed = endpoint.pass_through; listed; listed = listed->next) {
        if (key.family == net::kIpv4 ? listed->address == key.source
                                     : listed->address6 == key.source6) {
            return true;
        }
    }
    return false;
}

bool wants_all(const ip_raw_ep& endpoint, const Key& key) {
    return endpoint.family == key.family && endpoint.protocol == net::kCaptureAll &&
           has_local(endpoint) && is_local(endpoint, key) && !lets_pass(endpoint, key);
}

bool captures(const ip_raw_ep& endpoint, const Key& key) {
    return !endpoint.gets_copies && wants_all(endpoint, key);
}

bool listens(const ip_raw_ep& endpoint, const Key& key) {
    return endpoint.gets_copies && wants_all(endpoint, key);
}

bool matches(const ip_raw_ep& endpoint, const Key& key) {
    if (endpoint.family != key.family || endpoint.callback == nullptr) return false;
    if (endpoint.remote != 0 && endpoint.remote != key.source) return false;
    if (!endpoint.remote6.is_unspecified() && endpoint.remote6 != key.source6) return false;
    if (endpoint.protocol == net::kCaptureAll) return captures(endpoint, key);
    return (endpoint.protocol == net::kAnyProtocol || endpoint.protocol == key.protocol) &&
           (!has_local(endpoint) || is_local(endpoint, key));
}

// The list may change during a callback, so the walk goes by serial numbers, not by pointers.
const ip_raw_ep* next_match(const Key& key, std::uint32_t older_than,
                            bool (*is_match)(const ip_raw_ep&, const Key&) = matches) {
    const ip_raw_ep* endpoint = endpoints;
    while (endpoint != nullptr && (endpoint->serial >= older_than || !is_match(*endpoint, key))) {
        endpoint = endpoint->next;
    }
    return endpoint;
}

int call(const ip_raw_ep& endpoint, net_pkt* packet) {
    const ip_raw_callback callback = endpoint.callback;
    void* owner = endpoint.owner;
    const net::Unlocked open;
    return callback(packet, owner);
}

struct Delivery {
    int result = net::kNotTaken;
    bool was_accepted = false;
};

Delivery distribute(net_pkt* packet, const Key& key) {
    Delivery delivery;
    std::uint32_t serial = UINT32_MAX;
    while (const ip_raw_ep* endpoint = next_match(key, serial)) {
        serial = endpoint->serial;
        const bool is_last = next_match(key, serial) == nullptr;
        net_pkt* given = is_last ? packet : net::copy_packet(packet);
        if (given == nullptr) continue;
        const int result = call(*endpoint, given);
        delivery.was_accepted |= result == net::kOk;
        if (is_last) delivery.result = result;
        if (result != net::kOk && (!is_last || result != net::kNotTaken)) pk_free(given);
        if (is_last) break;
    }
    return delivery;
}

// What a link has added behind the datagram is not the endpoint's.
void copy_to_listeners(const net_pkt* packet, const Key& key, std::uint32_t length) {
    std::uint32_t serial = UINT32_MAX;
    while (const ip_raw_ep* endpoint = next_match(key, serial, listens)) {
        serial = endpoint->serial;
        net_pkt* copy = net::copy_packet(packet);
        if (copy == nullptr) return;
        if (length < copy->total_length) net_pkt_trim_tail(copy, copy->total_length - length);
        if (call(*endpoint, copy) != net::kOk) pk_free(copy);
    }
}

bool is_captured(const Key& key) {
    for (const ip_raw_ep* endpoint = endpoints; endpoint != nullptr; endpoint = endpoint->next) {
        if (captures(*endpoint, key)) return true;
    }
    return false;
}

ip_raw_ep* open(const ip_raw_ep& wanted) {
    auto* endpoint = static_cast<ip_raw_ep*>(net_calloc(sizeof(ip_raw_ep)));
    if (endpoint == nullptr) return nullptr;
    const net::Locked lock;
    *endpoint = wanted;
    endpoint->serial = ++last_serial;
    endpoint->next = std::exchange(endpoints, endpoint);
    return endpoint;
}

}  // namespace

ip_raw_ep* ip_raw_open(std::uint8_t protocol, ip_addr local, ip_addr remote,
                       ip_raw_callback callback, void* owner) {
    return open(
        {nullptr, local, remote, {}, {}, callback, owner, net::kIpv4, protocol, 0, false, nullptr});
}

ip_raw_ep* ip6_raw_open(std::uint8_t protocol, const ip6_addr* local, const ip6_addr* remote,
                        ip_raw_callback callback, void* owner) {
    return open({nullptr, 0, 0, local != nullptr ? *local : ip6_addr{},
                 remote != nullptr ? *remote : ip6_addr{}, callback, owner, net::kIpv6, protocol, 0,
                 false, nullptr});
}

void ip_raw_close(ip_raw_ep* endpoint) {
    const net::Locked lock;
    for (ip_raw_ep** link = &endpoints; *link != nullptr; link = &(*link)->next) {
        if (*link != endpoint) continue;
        *link = endpoint->next;
        ip_raw_set_pass_through(endpoint, nullptr);
        return net_free(endpoint);
    }
}

ip_raw_ep* ip_raw_find(const void* owner) {
    ip_raw_ep* endpoint = endpoints;
    while (endpoint != nullptr && endpoint->owner != owner) endpoint = endpoint->next;
    return endpoint;
}

void ip_raw_set_pass_through(ip_raw_ep* endpoint, ip_raw_source* list) {
    ip_raw_source* old = std::exchange(endpoint->pass_through, list);
    while (old != nullptr) net_free(std::exchange(old, old->next));
}

int ip_raw_write(const ip_raw_ep* endpoint, net_pkt* packet, ip_addr destination,
                 bool header_included) {
    packet->foreign_host = destination;
    packet->local_host = endpoint->local;
    if (destination == net::kBroadcast) {
        packet->iface = net::broadcast_interface(endpoint->local);
        if (packet->iface == nullptr) return net::drop(packet, net::kNoInterface);
        packet->local_host = packet->iface->address;
    }
    if (header_included) return ip_write_raw(packet);
    if (packet->local_host == 0) packet->local_host = ip_route_src_addr(destination);
    return ip_add_header(endpoint->protocol, packet);
}

int ip6_raw_send(net_pkt* packet, const ip6_addr& destination, std::uint8_t next_header,
                 std::uint32_t scope_index) {
    if (packet->iface == nullptr && destination.is_link_local()) {
        packet->iface = net::interface_of_scope(scope_index);
    }
    const ip6_inaddr* source = ip6_find_route_if(destination, packet->iface);
    if (source == nullptr) return net::drop(packet, net::kNoSource);
    packet->iface = source->iface;
    if (destination.is_multicast()) packet->flags |= kPacketMulticast;
    return ip6_build_header(packet, source->address, destination, net::kIp6All, next_header);
}

int ip6_raw_send_hdrincl(net_pkt* packet) { return ip6_send(packet, net::kIp6Route); }

int ip_raw_input(net_pkt* packet) {
    const Delivery delivery = distribute(packet, key4(packet));
    if (delivery.result == net::kNotTaken) ++ip_mib.ipInUnknownProtos;
    if (!delivery.was_accepted) --ip_mib.ipInDelivers;
    return delivery.result;
}

int ip6_raw_input(net_pkt* packet, std::uint8_t next_header) {
    return distribute(packet, key6(packet, next_header)).result;
}

void ip_raw_copy(const net_pkt* packet) {
    if (endpoints == nullptr || packet->length < net::Ip4Header::kSize) return;
    const std::uint32_t length = net::Ip4Header::of(packet).total_length;
    if (length >= net::Ip4Header::kSize) copy_to_listeners(packet, key4(packet), length);
}

void ip6_raw_copy(const net_pkt* packet) {
    if (endpoints == nullptr || packet->length < net::Ip6Header::kSize) return;
    const std::uint32_t length = net::Ip6Header::kSize + net::Ip6Header::of(packet).payload_length;
    copy_to_listeners(packet, key6(packet, 0), length);
}

bool ip_raw_captures(const net_pkt* packet) {
    return endpoints != nullptr && packet->length >= net::Ip4Header::kSize &&
           is_captured(key4(packet));
}

bool ip6_raw_captures(const net_pkt* packet) {
    return endpoints != nullptr && packet->length >= net::Ip6Header::kSize &&
           is_captured(key6(packet, 0));
}
