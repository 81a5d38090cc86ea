// Reading and writing, in the caller's task. Both give the stack lock up while they are in the
// socket, and the connection may have been shut down when they have it again.
#include <algorithm>

#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/ssl/layer/inner.h"

using namespace ssl;

namespace {

constexpr int kNoRoom = 0;

// How much of a fragment a non-blocking socket takes at once. One that select calls writable always
// takes something.
std::uint32_t room_for(const Connection& con, net_sock* so, std::uint32_t fragment) {
    if (so->is(sock::kCannotSend)) return fragment;  // the send tells why
    if (con.is_dtls()) return sock::is_writable(so) ? fragment : 0;
    const std::uint32_t space = so->so_snd.space();
    const std::uint32_t expansion = con.kit->expansion();
    if (!sock::is_writable(so) || pk_free_count() <= net::left_by::kTlsSender || space <= expansion)
        return 0;
    return std::min(fragment, space - expansion);
}

// A record that has begun to leave is followed by those that the engine has made meanwhile.
bool send_waiting(Connection& con, net_sock* so, tls::Bytes record) {
    con.is_sending = true;
    int sent;
    {
        const net::Unlocked unlocked;
        sent = ssl_sock_send(so, record, 0);
    }
    con.is_sending = false;
    if (con.users > 2) net_sock_wakeup(so);  // beside its slot and this call, another may wait
    if (con.kit == nullptr || sent != std::ssize(record)) return false;
    send_output(con);
    return true;
}

// The bytes that went into it, `kNoRoom`, or a result.
int write_record(Connection& con, net_sock* so, tls::Bytes rest) {
    const bool never_waits = so->is(sock::kNeverWaits);
    while (con.is_sending) {
        if (never_waits) return kNoRoom;
        if (!net_sock_sleep(so, net::kForever)) return kFailed;
    }
    if (con.kit == nullptr || con.socket() != so) return kSocketClosed;
    if (con.is_cut_short || con.last_result == kSocketClosed) return kSocketClosed;
    if (con.has_failed || con.handshake_result != kAccepted) return kInternalFailure;

    std::uint32_t length = std::min(rest.size(), con.send_fragment);
    if (never_waits) length = room_for(con, so, length);
    if (length == 0) return kNoRoom;
    if (con.kit->encrypt(rest.first(length)) != tls::kRecordReady) return kInternalFailure;
    const tls::Buffer record = con.kit->take_output();
    MSG(kMsgLow, "SSL Write: pkt_len:%d frag_len:%d buf_len:%d\n", record.size(), length,
        rest.size());

    if (never_waits ? ssl_sock_send(so, record, 0) == std::ssize(record)
                    : send_waiting(con, so, record)) {
        return length;
    }
    if (con.is_dtls())
        return never_waits && so->so_error == sock::kNoBuffers ? kNoRoom : kSocketClosed;
    con.is_cut_short = true;
    return kSocketClosed;
}

}  // namespace

void ssl::set_send_fragment(Connection& con) {
    const std::uint32_t for_path =
        con.is_dtls()
            ? path_default_fragment(con)
            : std::min<std::uint32_t>(con.max_fragment, kSegmentBytes - con.kit->expansion());
    con.send_fragment = std::min(for_path, con.kit->longest_write());
}

int SSL_write(ssl_con_hndl handle, const void* data, std::uint32_t length) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || data == nullptr || length == 0 || length > INT32_MAX) return kBadArgument;
    const sock::Hold hold(con->socket());
    net_sock* so = hold.get();
    if (so == nullptr) return kFailed;

    std::uint32_t done = 0;
    while (done < length) {
        const int taken = write_record(*con, so, bytes_at(data, length).subspan(done));
        if (taken < 0) return taken;
        if (taken == kNoRoom) break;
        done += taken;
    }
    if (done != 0) return done;
    so->so_error = sock::kWouldBlock;
    return kFailed;
}

int SSL_read(ssl_con_hndl handle, void* buffer, int length) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || buffer == nullptr || length <= 0) return kBadArgument;
    const sock::Hold hold(con->socket());
    net_sock* so = hold.get();
    if (so == nullptr) return kFailed;
    if (!con->kit->has_started()) return kHandshakeNotComplete;
    // The socket tells an error only once, and nothing would ever wake the next read.
    if (con->has_failed && !con->is_dtls() && con->last_result != kSocketClosed) {
        soerror(so, sock::kAborted);
    }

    ++con->readers;
    int received;
    {
        const net::Unlocked unlocked;
        received = net_sock_recv(so, buffer, length, 0, nullptr, nullptr);
    }
    --con->readers;
    if (con->kit != nullptr) return received;
    // Shut down meanwhile: what the socket has received since was never deciphered.
    if (con->readers != 0) soerror(so, sock::kAborted);
    return kFailed;
}
