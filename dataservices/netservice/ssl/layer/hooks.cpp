// Where the stack hands over what a socket receives. Until its handshake begins, a connection
// leaves that in the socket's buffer.
#include <algorithm>

#include "dataservices/netservice/ssl/layer/inner.h"

using namespace ssl;

namespace {

Connection* connection_of(const net_sock* so) { return static_cast<Connection*>(so->so_sslconn); }

// Also null before the handshake has begun, which makes the callers pass the input on as it came.
// A connection found here still has its kit, since `SSL_shutdown` clears `so_sslconn` before it
// resets that.
Connection* receiver_of(const net_sock* so) {
    Connection* con = connection_of(so);
    return con != nullptr && con->kit->has_started() ? con : nullptr;
}

void wake(Connection& con, net_sock* so, std::uint8_t event) {
    // Set before the wake-up and kept until `await` takes it, so an event that comes while nobody
    // sleeps is not lost.
    con.events |= event;
    net_sock_wakeup(so);
}

void fail_socket(net_sock* so) {
    // A stream gets an error, since a plain end of input would look like an orderly close.
    if (so->so_type == sock::kStream) return soerror(so, sock::kAborted);
    socantsendmore(so);
    socantrcvmore(so);
}

void deliver(net_sock* so, mbuf* chain) {
    sbappend(&so->so_rcv, chain);
    sowakeup(so, &so->so_rcv);
}

// The datagram with its plaintext, or as it came for a socket without a connection; null when there
// is nothing for the socket.
net_pkt* decipher(net_pkt* datagram, net_sock* so) {
    const net::Locked locked;
    Connection* con = receiver_of(so);
    if (con == nullptr) return datagram;
    mbuf* chain = m_wrap(MT_RXDATA, datagram);
    // The datagram is dropped, as it must not reach the socket undeciphered.
    if (chain == nullptr) {
        pk_free(datagram);
        return nullptr;
    }
    Records plaintext;
    const int result = ssl_con_process(*con, chain, plaintext);
    net_pkt* packet = m_unwrap(plaintext.take_all());
    note_result(*con, so, result);
    return packet;
}

}  // namespace

void ssl::note_result(Connection& con, net_sock* so, int result) {
    if (con.has_failed) return;
    con.last_result = result;
    if (result == kOk) return;
    if (result == kInProgress) {
        if (con.is_dtls()) wake(con, so, Connection::kHandshakeGoesOn);
        return;
    }
    // The first final result stays the handshake's. After `kAccepted`, a later failure changes
    // `last_result` and sets `has_failed`, but `handshake_result` is still `kAccepted`.
    if (!con.handshake_result) con.handshake_result = result;
    if (result != kAccepted) {
        con.has_failed = true;
        fail_socket(so);
    }
    wake(con, so, Connection::kHandshakeEnded);
}

// One record at a time: after a loss, TCP hands over more at once than the kit has room for.
int ssl_tcp_rx_hook(net_sock* so, mbuf* chain) {
    Connection* con = receiver_of(so);
    if (con == nullptr) {
        deliver(so, chain);
        return 1;
    }
    bool has_delivered = false;
    while (chain != nullptr && !con->has_failed) {
        mbuf* record = chain;
        chain = std::exchange(record->m_next, nullptr);
        Records plaintext;
        const int result = ssl_con_process(*con, record, plaintext);
        if (plaintext.first() != nullptr) {
            so->so_rcv.sb_flags &= ~sock::kMergesReceived;
            deliver(so, plaintext.take_all());
            has_delivered = true;
        }
        note_result(*con, so, result);
    }
    // Records behind the one that failed are dropped unread.
    m_freem(chain);
    return has_delivered || con->has_failed;
}

std::uint32_t ssl_tcp_rcv_space(const net_sock* so) {
    const Connection* con = connection_of(so);
    const std::uint32_t space = so->so_rcv.space();
    // With 1500 bytes held and a space of 1000 this gives 1000 - 1000 = 0. Without the `min` the
    // unsigned difference would wrap round to a huge space.
    return con != nullptr ? space - std::min(space, con->spares.held_bytes()) : space;
}

void ssl_sock_closed(net_sock* so) {
    Connection* con = connection_of(so);
    if (con == nullptr) return;
    // Written over whatever was there, unlike in `note_result`. `handshake_result` is left alone:
    // a handshake that still waits gets `kSocketClosed` from `await`, which looks at `has_failed`.
    con->last_result = kSocketClosed;
    con->has_failed = true;
    wake(*con, so, Connection::kHandshakeEnded);
}

int ssl_udp_rx_hook(net_pkt* datagram, void* so, const udp_pseudo_header& source) {
    if (connection_of(static_cast<net_sock*>(so)) == nullptr)
        return udp_sock_input(datagram, so, source);
    net_pkt* packet = decipher(datagram, static_cast<net_sock*>(so));
    // The packet is still the hook's to free when the socket refuses it. The datagram is used up
    // either way, hence the 0.
    if (packet != nullptr && udp_sock_input(packet, so, source) != 0) pk_free(packet);
    return 0;
}

int ssl_nonip_rx_hook(net_pkt* datagram, net_sock* so) {
    net_pkt* packet = decipher(datagram, so);
    if (packet != nullptr && soqueue_datagram(so, packet, nullptr) != 0) pk_free(packet);
    return 0;
}
