// The requests of raw sockets, over the stack's raw endpoints.
#include <utility>

#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/raw/raw.h"
#include "dataservices/netservice/udp/inner.h"

using namespace sock;

namespace {

ip_raw_ep* endpoint_of(const net_sock* so) { return static_cast<ip_raw_ep*>(so->so_pcb); }

// Endpoints and their lists have a field for each family.
Address either(const net_sock* so, ip_addr four, const ip6_addr& six) {
    return so->so_domain == kInet ? Address::v4(four) : Address::v6(six);
}
void store(const Address& address, ip_addr& four, ip6_addr& six) {
    address.family == kInet ? void(four = address.four()) : void(six = address.six());
}

Address local_of(const net_sock* so) {
    return either(so, endpoint_of(so)->local, endpoint_of(so)->local6);
}
Address remote_of(const net_sock* so) {
    return either(so, endpoint_of(so)->remote, endpoint_of(so)->remote6);
}

std::uint32_t largest(Family family, bool header_included) {
    return family == kInet ? ip_max_payload(header_included) : ip6_max_payload(header_included);
}

// The socket gets a copy: a packet that it refuses must stay as it was.
int rawip_soinput(net_pkt* packet, void* owner) {
    const net::Locked locked;
    auto* so = static_cast<net_sock*>(owner);
    if (!net_sock_is_open(so) || so->so_type != kRaw) return kNotASocket;
    const Arrival arrival = so->so_domain == kInet ? Arrival::v4(packet)
                                                   : Arrival::v6(packet, net::Ip6Header::of(packet),
                                                                 net::Ip6Header::kSize);
    const std::uint32_t skipped = so->has(kBringsHeader) ? 0 : arrival.offset;
    if (skipped > packet->total_length) return kInvalid;

    const std::uint32_t length = packet->total_length - skipped;
    net::Packet copy(net::alloc_packet(0, length));
    if (copy == nullptr || net_pkt_copy_chain(copy.get(), 0, packet, skipped, length) != 0) {
        return kNoBuffers;
    }
    copy->iface = packet->iface;
    const Endpoint from{arrival.source};
    if (const int error = soqueue_datagram(so, copy.get(), &from)) return error;
    copy.release();
    pk_free(packet);
    return 0;
}

int attach(net_sock* so) {
    // The socket may still be told to bring its own headers; each send has the exact limit.
    soreserve(so, largest(so->so_domain, true), kDatagramBufferBytes);
    so->so_pcb = so->so_domain == kInet
                     ? ip_raw_open(so->so_protocol, 0, 0, rawip_soinput, so)
                     : ip6_raw_open(so->so_protocol, nullptr, nullptr, rawip_soinput, so);
    return so->so_pcb != nullptr ? 0 : kInvalid;
}

int bind(net_sock* so, const mbuf& name) {
    const auto own = read_sockaddr(so->so_domain, name.bytes());
    if (!own) return kInvalid;
    if (const int error = check_local_address(so, own->address)) return error;
    store(own->address, endpoint_of(so)->local, endpoint_of(so)->local6);
    return 0;
}

int connect(net_sock* so, const mbuf& name) {
    const auto peer = read_sockaddr(so->so_domain, name.bytes());
    if (!peer) return kInvalid;
    store(peer->address, endpoint_of(so)->remote, endpoint_of(so)->remote6);
    so->so_state &= ~kConnected;
    if (!peer->address.any()) soisconnected(so);
    sbflush(&so->so_rcv);
    return 0;
}

int send6(net_sock* so, net_pkt* packet, const Address& to) {
    if (so->has(kBringsHeader)) return ip6_raw_send_hdrincl(packet);
    const auto source = local_of(so).any() ? source_for(so, to) : local_of(so);
    if (source) return send_ip(endpoint_of(so)->protocol, *source, to, packet);
    pk_free(packet);
    return net::kNoSource;
}

int ip_raw_send(net_sock* so, const mbuf& data, const mbuf* name) {
    if (name != nullptr && so->is(kConnected)) return kAlreadyConnected;
    if (name == nullptr && !so->is(kConnected)) return kNotConnected;
    const auto to =
        name != nullptr ? read_sockaddr(so->so_domain, name->bytes()) : Endpoint{remote_of(so)};
    if (!to) return kInvalid;

    const bool with_header = so->has(kBringsHeader);
    if (data.m_len > largest(so->so_domain, with_header)) return kMessageTooLong;
    const std::uint32_t header_size = ip_header_size(so->so_domain);
    if (with_header && data.m_len < header_size) return kInvalid;
    net_pkt* packet = net::make_packet(with_header ? 0 : header_size, data.bytes());
    if (packet == nullptr) return kNoBuffers;

    attach_options(so, packet);
    const int result = so->so_domain == kInet
                           ? ip_raw_write(endpoint_of(so), packet, to->address.four(), with_header)
                           : send6(so, packet, to->address);
    return result == net::kNoInterface ? kAddressNotAvailable : std::min(result, 0);
}

int rawip_usrreq(net_sock* so, mbuf* data, mbuf* name) {
    if (so->so_req == Request::kAttach) return attach(so);
    if (so->so_pcb == nullptr) return so->so_req == Request::kSend ? kRefused : kInvalid;
    switch (so->so_req) {
        case Request::kDetach:
            ip_raw_close(static_cast<ip_raw_ep*>(std::exchange(so->so_pcb, nullptr)));
            return 0;
        case Request::kBind:
            return bind(so, *name);
        case Request::kConnect:
            return connect(so, *name);
        case Request::kDisconnect:
        case Request::kReceived:
            return 0;
        case Request::kSend:
            return ip_raw_send(so, *data, name);
        case Request::kOwnName:
            name->m_len = write_sockaddr({local_of(so)}, name->m_data);
            return 0;
        case Request::kPeerName:
            name->m_len = write_sockaddr({remote_of(so)}, name->m_data);
            return 0;
        default:
            return kNotSupported;
    }
}

// ---- The sources that a capturing socket leaves to the stack

template <typename Node>
void free_list(Node* list) {
    while (list != nullptr) net_free(std::exchange(list, list->next));
}

// Adds a zeroed node at `*link` and moves `link` behind it. Null without memory.
template <typename Node>
Node* add_node(Node**& link) {
    Node* node = *link = static_cast<Node*>(net_calloc(sizeof(Node)));
    if (node != nullptr) link = &node->next;
    return node;
}

std::optional<Address> unicast_of(const net_sock* so, const dxi_source& source) {
    const std::span bytes(source.address, sockaddr_size(so->so_domain));
    const Address address = read_sockaddr(so->so_domain, bytes)->address;
    const bool valid = sockaddr_family(bytes) == so->so_domain &&
                       net_ipaddr_is_valid(so->so_domain, address.bytes.data()) == 1;
    return valid ? std::optional(address) : std::nullopt;
}

int set_sources(net_sock* so, int, std::uint32_t value) {
    if (endpoint_of(so)->protocol != net::kCaptureAll) return kInvalid;
    ip_raw_source* list = nullptr;
    ip_raw_source** link = &list;
    for (auto* given = reinterpret_cast<const dxi_source*>(value); given; given = given->next) {
        const auto address = unicast_of(so, *given);
        ip_raw_source* node = address ? add_node(link) : nullptr;
        if (node == nullptr) {
            free_list(list);
            return address ? kNoBuffers : kInvalid;
        }
        store(*address, node->address, node->address6);
    }
    ip_raw_set_pass_through(endpoint_of(so), list);
    return 0;
}

int get_sources(net_sock* so, int, std::uint32_t* value) {
    if (endpoint_of(so)->protocol != net::kCaptureAll) return kInvalid;
    dxi_source* list = nullptr;
    dxi_source** link = &list;
    for (const ip_raw_source* held = endpoint_of(so)->pass_through; held; held = held->next) {
        dxi_source* node = add_node(link);
        if (node == nullptr) {
            free_list(list);
            return kNoBuffers;
        }
        write_sockaddr({either(so, held->address, held->address6)}, node->address);
    }
    *value = reinterpret_cast<std::uint32_t>(list);
    return 0;
}

bool is_refused(const net_sock* so) {
    if (so->so_pcb == nullptr) return true;
    return endpoint_of(so)->protocol == net::kCaptureAll &&
           (local_of(so).any() || !so->has(kBringsHeader));
}

}  // namespace

const protosw rawip_protocol = {
    .pr_type = kRaw,
    .pr_protocol = kAllProtocols,
    .pr_flags = kAtomic | kCarriesAddresses,
    .pr_usrreq = rawip_usrreq,
    .pr_largest = [](const net_sock* so) { return largest(so->so_domain, so->has(kBringsHeader)); },
    .pr_setopt = set_sources,
    .pr_getopt = get_sources,
    .pr_refused = is_refused,
};
