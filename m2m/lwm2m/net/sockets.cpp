/*
 * Opens the agent's UDP sockets, one for each IP family on a common port, and moves datagrams
 * through them, with DTLS for secure peers. Receiving reads one datagram, finds or makes the
 * record of its sender and decrypts the data in place if that record is secure. Sending encrypts
 * first where needed and ends in sendUDP, which is also registered as the DTLS layer's raw send,
 * so handshake records take the same way out. The IPv6 socket may be missing at first: it is added
 * when the context has IPv6 alone, or when an IPv6 destination turns up and the context has an
 * address for it.
 */
#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/net/net.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/socket/socket.h"
#include "platform/dtls/dtls.h"

TRACE_SOURCE("network_abstraction_appfield", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kClosed = NetworkSocket::kClosed;
// Counts failures in a row; each successful send starts the count again.
constexpr int kMostRetries = 6000;
// The retries make no pause: they outlast a lack of buffers, but not a context that is down.
constexpr int kHopelessErrors[] = {M2MB_SOCKET_ENOTCONN, M2MB_SOCKET_ECONNRESET,
                                   M2MB_SOCKET_ENETUNREACH, M2MB_SOCKET_EHOSTUNREACH,
                                   M2MB_SOCKET_EADDRNOTAVAIL};

// An address as the socket calls take it.
struct SocketAddress {
    // Fills both forms, and the family decides which one data() and size() hand out. Ports change
    // to network order here and back in address(); the address bytes are copied as they are.
    explicit SocketAddress(const Address& address) : is_ipv6(address.family == kIpv6) {
        four.port = six.port = m2mb_socket_bsd_htons(address.host_port());
        std::memcpy(&four.address, address.ipv4, sizeof four.address);
        std::memcpy(six.address, address.ipv6, sizeof six.address);
    }

    void* data() { return is_ipv6 ? static_cast<void*>(&six) : &four; }
    int size() const { return is_ipv6 ? sizeof six : sizeof four; }
    // A datagram does not show whether its sender counts as secure, so the caller has to say it.
    Address address(bool is_secure) const {
        if (is_ipv6)
            return Address::of_ipv6(six.address, m2mb_socket_bsd_ntohs(six.port), is_secure);
        std::uint8_t bytes[4];
        std::memcpy(bytes, &four.address, sizeof bytes);
        return Address::of_ipv4(bytes, m2mb_socket_bsd_ntohs(four.port), is_secure);
    }

    bool is_ipv6;
    M2MB_SOCKADDR_IN_T four;
    M2MB_SOCKADDR_IN6_T six;
};

Address any_address(AddressFamily family, std::uint16_t port) {
    return family == kIpv4 ? Address::of_ipv4({}, port, false) : Address::of_ipv6({}, port, false);
}

// The context comes last: it keeps the port, while a bind to the port would undo the context.
int open_bound(const Address& local) {
    // The family goes to the socket call unchanged, so the values of AddressFamily must be those
    // that the socket layer uses.
    const int s = m2mb_socket_bsd_socket(local.family, M2MB_SOCKET_DGRAM, 0);
    if (s == kClosed) {
        AGENT_TRACE(ERROR, "NetworkSocket_StartListening m2mb_socket_bsd_socket ERROR ");
        return kClosed;
    }
    constexpr std::uint32_t kOn = 1;
    SocketAddress own(local);
    // Receiving depends on this: a blocking IPv4 socket with nothing to read would keep
    // NetworkSocket_Receive from ever reaching the IPv6 one.
    if (m2mb_socket_bsd_ioctl(s, M2MB_SOCKET_FIONBIO, &kOn) != 0) {
        AGENT_TRACE(ERROR, "Error %d in socket\n", m2mb_socket_errno());
    } else if (m2mb_socket_bsd_bind(s, own.data(), own.size()) == 0) {
        // A failure is only traced: the socket is open and bound, and NetworkSocket_BindCid can
        // still tie it to a context.
        if (m2mb_socket_set_cid(s, brant_lwm2m_task_cid(nullptr)) != 0) {
            AGENT_TRACE(ERROR, "NetworkSocket_StartListening m2mb_socket_set_cid ERROR ");
        }
        return s;
    } else if (own.is_ipv6) {
        AGENT_TRACE(ERROR, "Failed to bind to ip6 socket\n");
    } else {
        AGENT_TRACE(ERROR, "Failed to bind to ip4 socket. Error %d\n", m2mb_socket_errno());
    }
    // Reached when a step after the creation has failed; the descriptor would be lost otherwise.
    m2mb_socket_bsd_close(s);
    return kClosed;
}

void add_ipv6(NetworkSocket& socket) {
    socket.ipv6 = open_bound(any_address(kIpv6, socket.port));
    // The two sockets share the port. A bind to the context's next IPv4 address would find it
    // taken.
    constexpr std::uint32_t kOn = 1;
    m2mb_socket_bsd_set_sock_opt(socket.ipv4, M2MB_SOCKET_SOL_SOCKET, M2MB_SOCKET_SO_REUSEADDR,
                                 &kOn, sizeof kOn);
}

// Without an address there, a socket's datagrams would leave through another context.
bool context_has_ipv6() {
    // The address itself is not used, only whether there is one.
    std::uint8_t own[16];
    return m2mb_pdp_get_my_ip(nullptr, brant_lwm2m_task_cid(nullptr), M2MB_PDP_IPV6, own) ==
           m2mb::kDone;
}

// The length, 0 for nothing, or -1.
int read_datagram(const NetworkSocket& socket, AddressFamily family, std::span<std::uint8_t> buffer,
                  Address* sender) {
    const int s = family == kIpv4 ? socket.ipv4 : socket.ipv6;
    if (s == kClosed) return 0;
    // The family has to be right before the call, as it decides which form receives the sender and
    // how much room it has.
    SocketAddress from(any_address(family, 0));
    int from_size = from.size();
    const int length =
        m2mb_socket_bsd_recv_from(s, buffer.data(), buffer.size(), 0, from.data(), &from_size);
    // An empty queue is no error, so the caller can go on to the other family.
    if (length < 0) return m2mb_socket_errno() == M2MB_SOCKET_EWOULDBLOCK ? 0 : kFailed;
    *sender = from.address((socket.type & NetworkSocket::kSecure) != 0);
    // Keeps the count within the buffer, even if the call reports more than it has stored.
    return std::min<int>(length, buffer.size());
}

AddressPtr record_of(const NetworkSocket& socket, const Address& sender) {
    // A known record comes first: it may already carry the peer's credentials. Only a new one is
    // shown to the socket's owner, who can fill it in before it is used for decryption.
    if (AddressPtr known = cached_address(sender)) return known;
    AddressPtr record = address_of(sender);
    if (record != nullptr && socket.identify != nullptr)
        socket.identify(socket.owner, record.get());
    return record;
}

// The data takes the datagram's place.
std::size_t decrypt(NetworkSocket* socket, NetworkAddress* peer, std::span<std::uint8_t> datagram) {
    // The buffer is both source and destination, and the kit must not read what read_data is
    // overwriting. Without memory for the copy the length is 0, as if the datagram had held no
    // data.
    const m2mb::Ptr<std::uint8_t[]> copy(copy_bytes(datagram.data(), datagram.size()));
    std::size_t length = 0;
    if (copy != nullptr) {
        DtlsLevel_Decrypt(peer, {copy.get(), datagram.size()}, datagram, &length, socket);
    }
    return length;
}

NetworkSocket::Sent send_datagram(NetworkSocket* socket, const NetworkAddress* destination,
                                  std::span<const std::uint8_t> datagram) {
    const bool is_sent = sendUDP(socket, destination, datagram);
    AGENT_TRACE(DEBUG, "NetworkSocket_Send: result %d, networkSocket->LastError %d\n", is_sent,
                socket->last_error);
    return is_sent ? NetworkSocket::kSent : NetworkSocket::kNotSent;
}

}  // namespace

// The address must be a literal; null or an empty text leaves `local` null, which makes
// NetworkSocket_StartListening open both families. If the literal cannot be read, the half-made
// socket is freed and null returned.
NetworkSocket* NetworkSocket_Create(const char* local_address, std::uint8_t type,
                                    std::uint16_t port) {
    m2mb::Ptr<NetworkSocket> socket = m2mb::make<NetworkSocket>();
    if (socket == nullptr) return nullptr;
    socket->type = type;
    socket->port = port;
    DtlsLevel_SetRawSend(sendUDP);
    if (local_address != nullptr && local_address[0] != '\0') {
        socket->local = NetworkAddress_FromLiteral(local_address, port).release();
        if (socket->local == nullptr) return nullptr;
    }
    return socket.release();
}

// Clears the caller's pointer as well, so a second call with it does nothing. DTLS sessions are
// not closed here: those that shall still take leave through this socket need
// DtlsLevel_FreeTaskSessions before.
void NetworkSocket_Destroy(NetworkSocket** reference) {
    const m2mb::Ptr<NetworkSocket> socket(std::exchange(*reference, nullptr));
    if (socket == nullptr) return;
    for (const int s : {socket->ipv4, socket->ipv6}) {
        if (s != kClosed) m2mb_socket_bsd_close(s);
    }
    NetworkAddress_Release(&socket->local);
}

bool NetworkSocket_StartListening(NetworkSocket* socket) {
    if (socket == nullptr) {
        AGENT_TRACE(ERROR, "NetworkSocket_StartListening NULL socket");
        return false;
    }
    if (socket->local == nullptr) {
        socket->ipv4 = open_bound(any_address(kIpv4, socket->port));
        socket->ipv6 = open_bound(any_address(kIpv6, socket->port));
    } else {
        const Address& local = socket->local->address;
        (local.family == kIpv4 ? socket->ipv4 : socket->ipv6) = open_bound(local);
    }
    // One open socket is enough, so a failure of one family alone does not count.
    return NetworkSocket_Descriptor(socket) != kClosed;
}

bool NetworkSocket_BindCid(NetworkSocket* socket, int cid) {
    if (socket == nullptr) return false;
    // Comes before the loop, so that the new socket is tied to `cid` too: open_bound has used the
    // task's own context, which may be another.
    if (socket->ipv6 == kClosed && m2mb_pdp_has_ipv6_alone(cid)) add_ipv6(*socket);
    bool is_bound = false;
    for (const int s : {socket->ipv4, socket->ipv6}) {
        // Both sockets are tried even after a success, as `|=` does not skip its right side. One
        // that follows the context is enough for true.
        is_bound |= s != kClosed && m2mb_socket_set_cid(s, cid) == 0;
    }
    return is_bound;
}

int NetworkSocket_Descriptor(const NetworkSocket* socket) {
    if (socket == nullptr) return kClosed;
    return socket->ipv4 != kClosed ? socket->ipv4 : socket->ipv6;
}

// False means bad arguments or a failed read, with the reason in last_error. True with length 0
// means that there is nothing for the caller: no datagram, no memory for the sender's record, or a
// DTLS record without application data.
bool NetworkSocket_Receive(NetworkSocket* socket, std::span<std::uint8_t> buffer,
                           AddressPtr* source, std::size_t* length) {
    if (socket == nullptr) return false;
    socket->last_error = NetworkSocket::kNoError;
    if (buffer.empty() || source == nullptr || length == nullptr) {
        socket->last_error = NetworkSocket::kBadArguments;
        return false;
    }
    *length = 0;
    Address sender;
    int count = read_datagram(*socket, kIpv4, buffer, &sender);
    // One datagram a call: IPv6 has its turn only when IPv4 has nothing waiting.
    if (count == 0) count = read_datagram(*socket, kIpv6, buffer, &sender);
    if (count < 0) {
        socket->last_error = NetworkSocket::kReceiveFailed;
        return false;
    }
    if (count == 0 || (*source = record_of(*socket, sender)) == nullptr) return true;
    *length = (*source)->is_secure() ? decrypt(socket, source->get(), buffer.first(count)) : count;
    return true;
}

// kNotYet asks the caller to offer the same data again, as the handshake has to finish first; the
// same value stands for a lack of memory. With kNotSent the arguments were bad or the datagram
// itself did not get out.
NetworkSocket::Sent NetworkSocket_Send(NetworkSocket* socket, NetworkAddress* destination,
                                       std::span<const std::uint8_t> data) {
    if (socket == nullptr) return NetworkSocket::kNoSocket;
    socket->last_error = NetworkSocket::kNoError;
    if (data.empty() || destination == nullptr) {
        socket->last_error = NetworkSocket::kBadArguments;
        return NetworkSocket::kNotSent;
    }
    if ((socket->type & NetworkSocket::kUdp) == 0) return NetworkSocket::kNoSocket;
    if (!destination->is_secure()) return send_datagram(socket, destination, data);

    // The record is longer than the data: 100 bytes need 100 + kRecordOverhead. With less room
    // write_record would drop it.
    const std::size_t room = data.size() + dtls::kRecordOverhead;
    const m2mb::Ptr<std::uint8_t[]> record(copy_bytes(nullptr, room));
    std::size_t length = 0;
    if (record == nullptr ||
        !DtlsLevel_Encrypt(destination, data, {record.get(), room}, &length, socket)) {
        return NetworkSocket::kNotYet;
    }
    AGENT_TRACE(DEBUG, "NetworkSocket_Send: DTLS, bufferLength %d\n", int(length));
    return send_datagram(socket, destination, {record.get(), length});
}

// Does not check its pointers, so callers must pass a socket and a destination. Returns true once
// all bytes are gone, which for empty data is at once.
bool sendUDP(NetworkSocket* socket, const NetworkAddress* destination,
             std::span<const std::uint8_t> data) {
    SocketAddress to(destination->address);
    // A server may have nothing else, also where the context has both.
    if (to.is_ipv6 && socket->ipv6 == kClosed && context_has_ipv6()) add_ipv6(*socket);
    // If the IPv6 socket is still missing, the IPv4 one is used; its one attempt then fails and
    // the loop ends.
    const int s = to.is_ipv6 && socket->ipv6 != kClosed ? socket->ipv6 : socket->ipv4;
    // No attempt can succeed through a socket of the other family.
    const bool has_family = (to.is_ipv6 ? socket->ipv6 : socket->ipv4) != kClosed;
    // Ends when the data is used up or after 6,001 attempts in a row without progress, as the
    // count runs from 0 to 6,000. In that second case last_error stays as it was.
    for (int retries = 0; !data.empty() && retries <= kMostRetries;) {
        const int sent =
            m2mb_socket_bsd_send_to(s, data.data(), data.size(), 0, to.data(), to.size());
        // Read before the trace, whose own calls might change it.
        const int error = m2mb_socket_errno();
        AGENT_TRACE(DEBUG, "sendUDP: sentBytes %d, lastError %d\n", sent, error);
        if (sent > 0) {
            // After a partial send only the rest is offered again.
            data = data.subspan(sent);
            retries = 0;
        } else if (!has_family || std::ranges::count(kHopelessErrors, error) != 0) {
            socket->last_error = NetworkSocket::kSendFailed;
            break;
        } else {
            ++retries;
        }
    }
    return data.empty();
}
