// The requests of datagram sockets.
#include "core/services/msg/msg.h"
#include "dataservices/netservice/udp/inner.h"

using namespace sock;

namespace udp {
namespace {

udp_conn* connection_of(const net_sock* so) { return static_cast<udp_conn*>(so->so_pcb); }

int attach(net_sock* so) {
    soreserve(so, udp_max_payload(so->so_domain), kDatagramBufferBytes);
    const auto port = draw_port([](std::uint16_t one) { return !udp_port_in_use(one); });
    if (!port) return kInvalid;
    const udp_upcall upcall = udp_rx_hook != nullptr ? udp_rx_hook : udp_sock_input;
    const Address any{so->so_domain};
    so->so_pcb = add_connection({nullptr, {any, *port}, {any, 0}, upcall, so, true, false});
    return so->so_pcb != nullptr ? 0 : kInvalid;
}

bool is_taken(const udp_conn* own, const Endpoint& wanted) {
    for (const udp_conn* other = connections; other != nullptr; other = other->next) {
        if (other == own || other->local.port != wanted.port) continue;
        if (wanted.address.family == kInet || other->local.address == wanted.address) return true;
    }
    return false;
}

int bind(net_sock* so, const mbuf& name) {
    udp_conn* connection = connection_of(so);
    auto wanted = read_sockaddr(so->so_domain, name.bytes());
    if (!wanted) return kInvalid;
    if (wanted->port == 0) wanted->port = connection->local.port;

    const Address& address = wanted->address;
    if (address.family == kInet6 && !address.any() && !address.multicast() &&
        !address.link_local() && interface_with(address) == nullptr) {
        MSG(kMsgHigh, "UDP: no interface has the address to bind to");
        return kOtherInternal;
    }
    if (const int error = check_local_address(so, address)) return error;
    if (!so->has(kReusesAddress) && is_taken(connection, *wanted)) return kAddressInUse;
    connection->local = *wanted;
    connection->follows_route = false;
    connection->context = 0;
    return 0;
}

int connect(net_sock* so, const mbuf& name) {
    udp_conn* connection = connection_of(so);
    const auto peer = read_sockaddr(so->so_domain, name.bytes());
    if (!peer) return kInvalid;
    if (connection->local.address.any()) {
        const auto source = source_for(so, peer->address);
        if (!source) return kUnreachable;
        connection->local.address = *source;
        connection->follows_route = true;
    }
    connection->foreign = *peer;
    soisconnected(so);
    sbflush(&so->so_rcv);
    return 0;
}

std::optional<Endpoint> destination_of(const net_sock* so, const mbuf* name) {
    const Endpoint& peer = connection_of(so)->foreign;
    if (name == nullptr) return so->is(kConnected) ? std::optional(peer) : std::nullopt;
    auto to = read_sockaddr(so->so_domain, name->bytes());
    if (to && to->port == 0) to->port = peer.port;
    return to && to->port != 0 ? to : std::nullopt;
}

bool has_lost_address(const net_sock* so) {
    const Address& own = connection_of(so)->local.address;
    return !own.multicast() && check_local_address(so, own) != 0;
}

// An address goes with its data call, and the next one may bring another. One that the user has
// bound stays: another link may be the wrong way.
int renew_address(net_sock* so, const Address& to) {
    udp_conn* connection = connection_of(so);
    Address& own = connection->local.address;
    if (!has_lost_address(so)) return 0;
    const auto source = source_for(so, to);
    if (!source) return kUnreachable;
    if (!connection->follows_route) return kAddressNotAvailable;
    own = *source;
    return 0;
}

// `fill` writes the payload into the new packet, and says whether it could.
template <typename Fill>
int send(net_sock* so, const mbuf* name, std::uint32_t length, Fill fill) {
    const udp_conn* connection = connection_of(so);
    const auto to = destination_of(so, name);
    if (!to) return kInvalid;
    if (length > udp_max_payload(so->so_domain)) return kMessageTooLong;
    if (const int error = renew_address(so, to->address)) return error;
    net::Packet packet(so->so_domain == kInet ? udp_alloc(length) : udp6_alloc(length));
    if (packet == nullptr) return kNoBuffers;
    if (!fill(packet.get())) return kInvalid;

    if (to->address.limited_broadcast()) {
        packet->iface = net::broadcast_interface(connection->local.address.four());
        if (packet->iface == nullptr) return kAddressNotAvailable;
    }
    return output(so, connection->local, *to, packet.release());
}

int send_bytes(net_sock* so, const mbuf& data, const mbuf* name) {
    const int length = data.m_len;
    return send(so, name, length, [&](net_pkt* packet) {
        return length == 0 || net_pkt_copy_in(packet, 0, data.m_data, length) == length;
    });
}

// IP frees what it cannot send, and a caller keeps a packet that was refused: a copy goes out.
int send_packets(net_sock* so, net_pkt* given, mbuf* name) {
    const int result = send(so, name, given->total_length, [&](net_pkt* packet) {
        return net_pkt_copy_chain(packet, 0, given, 0, given->total_length) == 0;
    });
    if (result == 0) pk_free(given);
    return result;
}

int udp_usrreq(net_sock* so, mbuf* data, mbuf* name) {
    if (so->so_req == Request::kAttach) return attach(so);
    udp_conn* connection = connection_of(so);
    if (connection == nullptr) return so->so_req == Request::kSend ? kRefused : kInvalid;
    switch (so->so_req) {
        case Request::kDetach:
            so->so_pcb = nullptr;
            udp_close(connection);
            return 0;
        case Request::kBind:
            return bind(so, *name);
        case Request::kConnect:
            return connect(so, *name);
        case Request::kDisconnect:
        case Request::kReceived:
            return 0;
        case Request::kSend:
            return send_bytes(so, *data, name);
        case Request::kOwnName:
            name->m_len = write_sockaddr(connection->local, name->m_data);
            return 0;
        case Request::kPeerName:
            name->m_len = write_sockaddr(connection->foreign, name->m_data);
            return 0;
        default:
            return kNotSupported;
    }
}

}  // namespace
}  // namespace udp

bool udp_is_stranded(const net_sock* so) {
    if (so->so_proto != &udp_protocol || so->so_pcb == nullptr) return false;
    const udp_conn* connection = udp::connection_of(so);
    return !connection->follows_route && connection->context == 0 && udp::has_lost_address(so);
}

void udp_follow_context(int s, std::uint8_t context) {
    const net::Locked locked;
    net_sock* so = net_sock_of(s);
    if (so == nullptr || so->so_proto != &udp_protocol || so->so_pcb == nullptr) return;
    udp::connection_of(so)->context = context;
}

void udp_move_context(std::uint8_t context, const Address& address) {
    const net::Locked locked;
    for (udp_conn* one = udp::connections; one != nullptr; one = one->next) {
        Address& own = one->local.address;
        if (one->context == context && own.family == address.family) own = address;
    }
}

const protosw udp_protocol = {
    .pr_type = kDatagram,
    .pr_protocol = kUdp,
    .pr_flags = kAtomic | kCarriesAddresses,
    .pr_usrreq = udp::udp_usrreq,
    .pr_largest = [](const net_sock* so) { return udp_max_payload(so->so_domain); },
    .pr_send_packets = udp::send_packets,
};
