// A connection's life with its socket: binding, the handshake as its caller sees it, and the end.
//
// The caller sleeps on the socket, so that it also wakes when that is closed or its module stops.
#include <algorithm>

#include "dataservices/netservice/ssl/layer/inner.h"

using namespace ssl;

namespace {

constexpr std::uint32_t kTlsHeaderBytes = 5;
constexpr std::uint32_t kDtlsHeaderBytes = 13;
// The end of a data call wakes nobody, and the next retransmission may be a minute away.
constexpr std::int32_t kGlanceTicks = net::ticks_of_ms(1000);

// The socket's back pointer is cleared only while it still names this connection, since
// `SSL_fd_set` may have given the socket to another one. The wake-up comes before the hold is
// dropped, and lets a sleeping `await` find that `socket()` has changed.
void unbind(Connection& con) {
    net_sock* so = con.bound.get();
    if (so != nullptr && so->so_sslconn == &con) so->so_sslconn = nullptr;
    if (so != nullptr) net_sock_wakeup(so);
    con.bound.reset(nullptr);
}

void prepare_kit(Connection& con) {
    if (con.negotiates_fragment) con.kit->negotiate_fragment(con.max_fragment);
    if (con.is_dtls()) con.kit->set_datagram_size(path_default_fragment(con));
    if (con.is_dtls() && con.object->references != nullptr) {
        const Object* object = &*con.object;
        // The kit keeps a bare pointer to the object. It stays valid because the connection has
        // its own share in the object, and `SSL_shutdown` resets the kit before it lets that share
        // go.
        con.kit->set_peer_check([object](tls::Bytes der) { return check_identity(*object, der); });
    }
    offer_session(con);
}

// Runs the engine without input, which sends what is due.
int run_engine(Connection& con, net_sock* so) {
    Records none;
    const int result = ssl_con_process(con, nullptr, none);
    // No input has been given here: noting `kInProgress` would raise `kHandshakeGoesOn` over DTLS
    // as if a datagram had come.
    if (result != kInProgress) note_result(con, so, result);
    return result;
}

// Cuts the first datagram, without its sender's address, off a socket's records.
mbuf* take_datagram(mbuf*& records) {
    // Needs a chain that is not empty and has an end-of-record mark. From address, A, B (marked),
    // address, C it returns A and B, and `records` goes on with the second address.
    if (records->m_type == MT_SONAME) records = m_free(records);
    mbuf* first = records;
    mbuf* last = first;
    while ((last->m_flags & kMbufEndOfRecord) == 0) last = last->m_next;
    records = std::exchange(last->m_next, nullptr);
    return first;
}

// What came before the handshake began must never be read as if it had been deciphered. For a
// server it is the client's hello; a DTLS client can only have leftovers of an earlier connection.
void feed_waiting_input(Connection& con, net_sock* so, mbuf* records) {
    if (!con.is_dtls()) {
        // The hook deciphers only for a kit that has started, so the engine has to run before
        // this. Else the bytes would go back into the buffer as they came.
        ssl_tcp_rx_hook(so, records);
        return;
    }
    while (records != nullptr && !con.object->is_client()) {
        Records none;
        note_result(con, so, ssl_con_process(con, take_datagram(records), none));
    }
    m_freem(records);
}

int begin(Connection& con, net_sock* so) {
    prepare_kit(con);
    // While `offer_session` had given the lock up, the connection may have been shut down, or its
    // socket closed or bound elsewhere.
    if (con.kit == nullptr || con.socket() != so) return kSocketClosed;
    if (con.kit->has_started()) return kInProgress;  // by another task
    // Emptied before the kit starts, because what the hooks append from then on is plaintext for
    // the readers.
    mbuf* waiting = sbtake(&so->so_rcv);
    if (const int result = run_engine(con, so); result != kInProgress) {
        m_freem(waiting);
        return result;
    }
    feed_waiting_input(con, so, waiting);
    // A refusal of the waiting bytes comes back as `kFailed`. The engine's own code is kept in
    // `handshake_result`, which the next step returns.
    return con.has_failed ? kFailed : kInProgress;
}

// Sleeps until one of the events has come: then `kInProgress`, or the handshake's result when it
// has one. Else `kTimedOut`.
int await(Connection& con, net_sock* so, std::uint8_t events, const sock::Deadline& deadline) {
    for (;;) {
        if (con.kit == nullptr) return kSocketClosed;
        // Asked before the socket's state, so that a handshake which ended just before the socket
        // closed still gives its own result.
        if (con.handshake_result) return *con.handshake_result;
        if (con.socket() != so || con.has_failed || so->is(sock::kCannotReceive))
            return kSocketClosed;
        if ((std::exchange(con.events, 0) & events) != 0) return kInProgress;
        if (deadline.passed()) return kTimedOut;
        if (con.object->is_client() && udp_is_stranded(so)) return kSocketClosed;
        if (!net_sock_sleep(so, std::min(deadline.left(), kGlanceTicks))) return kFailed;
    }
}

sock::Deadline in_ms(std::uint32_t ms) { return sock::Deadline(net::ticks_of_ms(ms)); }

// Only a datagram that brings the handshake on begins the interval anew: else a stream of forged
// ones could hold off the retransmission, and the time-out, for ever.
int await_with_retransmissions(Connection& con, net_sock* so) {
    constexpr std::uint8_t kEvents = Connection::kHandshakeEnded | Connection::kHandshakeGoesOn;
    for (;;) {
        const std::uint32_t interval_ms = con.kit->retransmission_interval_s() * 1000;
        const std::uint32_t steps = con.kit->handshake_steps();
        const sock::Deadline deadline = in_ms(interval_ms);
        int result;
        do {
            // After a shutdown during the sleep the kit is null, but then the result is not
            // `kInProgress` and the condition below does not reach for the steps.
            result = await(con, so, kEvents, deadline);
        } while (result == kInProgress && con.kit->handshake_steps() == steps);

        // With a time-out of 4 s and intervals of 1, 2 and 4 s, flights leave at 0, 1 and 3 s. At
        // 7 s the interval is no longer below the time-out, and `kTimedOut` is returned. So the
        // time-out bounds the last interval, not the whole wait.
        if (result == kTimedOut && interval_ms < con.handshake_timeout_ms) {
            con.kit->retransmit();
            result = run_engine(con, so);
        }
        if (result != kInProgress) return result;
    }
}

int SSL_handshake_step(Connection& con, std::uint32_t patience_ms) {
    if (con.handshake_result) return *con.handshake_result;
    if (con.has_failed) return con.last_result;
    const sock::Hold hold(con.socket());
    net_sock* so = hold.get();
    // `kSocketClosed` if the bound socket was closed or taken over by another connection,
    // `kFailed` if there is none bound at all.
    if (so == nullptr) return con.bound.get() != nullptr ? kSocketClosed : kFailed;
    if (!con.kit->has_started()) {
        if (const int result = begin(con, so); result != kInProgress) return result;
    }
    // `patience_ms` has no part in this: the kit's intervals and `handshake_timeout_ms` decide.
    if (con.is_dtls()) return await_with_retransmissions(con, so);
    return await(con, so, Connection::kHandshakeEnded, in_ms(patience_ms));
}

void end_waiting_calls(Connection& con, net_sock* so) {
    if (con.readers != 0) soerror(so, sock::kAborted);
    if (con.is_sending) socantsendmore(so);
}

}  // namespace

net_sock* Connection::socket() const {
    net_sock* so = bound.get();
    return so != nullptr && so->so_sslconn == this && !so->is(sock::kNoDescriptor) ? so : nullptr;
}

std::uint32_t ssl::path_default_fragment(const Connection& con) {
    const net_sock* so = con.socket();
    const bool is_ipv4 =
        so != nullptr && so->so_domain == sock::kInet && so->so_type != sock::kNonIpData;
    return is_ipv4 ? kSegmentBytes : kSmallPathBytes;
}

bool ssl::size_receive_buffer(Connection& con, std::uint32_t fragment) {
    net_sock* so = con.socket();
    const std::uint32_t header = con.is_dtls() ? kDtlsHeaderBytes : kTlsHeaderBytes;
    // For a TLS fragment of 16384 bytes this is 16384 + 5 + 1460 = 17849, and `kMostExpansion` on
    // top. A buffer that is already larger is left as it is.
    const std::uint32_t needed = fragment + header + kSegmentBytes + tls::kMostExpansion;
    const auto option = [so](auto call, std::uint32_t* size) {
        return call(so, sock::kSocketLevel, sock::kReceiveBuffer, size, sizeof *size) == 0;
    };
    std::uint32_t size = 0;
    if (so == nullptr || !option(net_sock_getopt, &size)) return false;
    if (size >= needed) return true;
    size = needed;
    return option(net_sock_setopt, &size);
}

int SSL_fd_set(ssl_con_hndl handle, int s) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    net_sock* so = net_sock_of(s);
    if (!con || so == nullptr || !net_sock_is_open(so) || so->is(sock::kDisconnecting))
        return kBadArgument;
    // Refuses both mismatches: a stream socket for DTLS (true == true) and a datagram socket for
    // TLS (false == false).
    if ((so->so_type == sock::kStream) == con->is_dtls()) return kBadArgument;
    unbind(*con);
    so->so_sslconn = &*con;
    con->bound.reset(so);
    return size_receive_buffer(*con, con->max_fragment) ? kOk : kBadArgument;
}

int SSL_connect(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con) return kBadArgument;
    MSG(kMsgHigh, "SSL_connect, session lifetime=%d", con->session_lifetime_s);
    const int result = SSL_handshake_step(*con, con->handshake_timeout_ms);
    // Gives the lock up while it writes, so the result has been taken before. `con` keeps the
    // record alive even if another task shuts the connection down meanwhile.
    save_session(*con);
    return result;
}

int SSL_connect_step(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    // DTLS is refused because its wait sleeps through the kit's intervals, whatever the patience.
    if (!con || con->is_dtls()) return kBadArgument;
    const int result = SSL_handshake_step(*con, 0);
    save_session(*con);
    return result == kTimedOut ? kInProgress : result;
}

int SSL_accept(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    return con ? SSL_handshake_step(*con, con->handshake_timeout_ms) : kBadArgument;
}

int SSL_shutdown(ssl_con_hndl handle) {
    MSG(kMsgLow, "sslShut\n");
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con) return kBadArgument;
    if (!con->sends_close_notify) MSG(kMsgHigh, "Close-Notify is disabled in the connection");
    if (net_sock* so = con->socket()) {
        if (con->sends_close_notify && !con->kit->is_closed() &&
            con->last_result != kSocketClosed) {
            ssl_send_alert(*con, {tls::Alert::kWarning, tls::Alert::kCloseNotify});
        }
        end_waiting_calls(*con, so);
    }
    con->spares.flush();
    unbind(*con);
    con->kit.reset();
    con->object = nullptr;
    // Ends the handle only. A call that still sleeps has its own share in the record, and finds
    // the kit null when it wakes.
    release_connection(handle);
    return kOk;
}

bool SSL_got_close_notify(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    return con && con->got_close_notify;
}

bool SSL_take_end(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || !con->got_close_notify) return false;
    const net_sock* so = con->socket();
    // The flag is set only when nothing is left to read, as `&&` reaches the exchange last: first
    // the data, then `true` once, then `false`.
    return (so == nullptr || so->so_rcv.sb_cc == 0) && !std::exchange(con->is_end_taken, true);
}

int SSL_last_result(ssl_con_hndl handle) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    return con ? con->last_result : kBadArgument;
}
