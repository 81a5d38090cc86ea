// The record engine: runs the kit on what has come, and does what the kit asks for. It runs under
// the stack lock, mostly in the stack's task, and never waits for a socket.
#include "dataservices/netservice/ssl/layer/inner.h"
#include "dataservices/netservice/ssl/verify/verify.h"

using namespace ssl;
using tls::Alert;

namespace {

constexpr unsigned kPacketTries = 5;
constexpr std::uint32_t kTickMs = 10;

int send_as_packet(net_sock* so, tls::Bytes record, int flags) {
    net::Packet packet(net::make_packet(kHeaderRoom, record));
    for (unsigned tries = 1; packet == nullptr && tries < kPacketTries; ++tries) {
        net_sleep_ms(kTickMs);
        packet.reset(net::make_packet(kHeaderRoom, record));
    }
    if (packet == nullptr) return kFailed;
    const int sent = net_sock_send(so, packet.get(), record.size(), flags, nullptr, 0);
    if (sent >= 0) packet.release();
    return sent;
}

int give_up(Connection& con, int result) {
    ssl_send_alert(con, {Alert::kFatal, Alert::kInternalError});
    return result;
}

int send_ready_alert(Connection& con) {
    const bool is_fatal = con.kit->last_alert().level == Alert::kFatal;
    if (is_fatal) forget_session(con);
    const bool is_sent = send_output(con);
    if (is_fatal) return kClosing;
    return is_sent ? kOk : kInternalFailure;
}

int answer_alert(Connection& con) {
    const Alert alert = con.kit->last_alert();
    MSG(kMsgHigh, "SSL: alert received, level %u, description %u\n", alert.level,
        alert.description);
    if (alert.level == Alert::kFatal) {
        forget_session(con);
        return kClosing;
    }
    if (alert.description != Alert::kCloseNotify) return kWarningReceived;
    con.got_close_notify = true;
    ssl_send_alert(con, alert);
    return kClosing;
}

int ssl_con_result_map(Connection& con, tls::Result result) {
    switch (result) {
        case tls::kInternalError:
            MSG(kMsgError, "SSL: Internal failure\n");
            return give_up(con, kInternalFailure);
        case tls::kNoMemory:
            MSG(kMsgError, "SSL: Mem alloc error\n");
            return give_up(con, kNoMemory);
        case tls::kAlertReady:
            return send_ready_alert(con);
        case tls::kAlertReceived:
            return answer_alert(con);
        case tls::kHandshakeNotComplete:
            MSG(kMsgError, "SSL: Handshake not complete\n");
            return kHandshakeNotComplete;
        case tls::kCertificateError:
            MSG(kMsgError, "SSL: Certificate error\n");
            forget_session(con);
            return kCertificateError;
        case tls::kOutOfBuffers:
            MSG(kMsgError, "SSL: Out of network buffers\n");
            return give_up(con, kOutOfBuffers);
        default:
            MSG(kMsgError, "SSL: Oops\n");
            return give_up(con, kFailed);
    }
}

int judge_peer(Connection& con) {
    const Object& object = *con.object;
    if (!object.is_client() || object.psk_table) return kAccepted;
    const std::vector<tls::Certificate> chain = con.kit->peer_chain();
    const Verdict verdict = ssl_cert_verify(
        {con.kit->is_resumed(), chain, bool(object.ca_list), con.kit->is_peer_trusted()},
        con.policy, con.expected_name);
    if (!verdict.alert) return verdict.result;
    if (con.socket() == nullptr) return kFailed;
    ssl_send_alert(con, {Alert::kFatal, *verdict.alert});
    return verdict.result;
}

// Without a negotiated length the peer may send the longest record that there is. The window must
// hold it whole: none of it can be read before its last byte has come.
int end_handshake(Connection& con) {
    MSG(kMsgHigh, "SSL_handshake: sslHS done ");
    if (const int verdict = judge_peer(con); verdict != kAccepted) return verdict;
    const std::optional<std::uint32_t> negotiated = con.kit->negotiated_fragment();
    if (con.negotiates_fragment && !negotiated) con.max_fragment = path_default_fragment(con);
    if (!size_receive_buffer(con, negotiated.value_or(tls::kLongestFragment))) return kFailed;
    con.kit->shrink_input(kSegmentBytes);
    set_send_fragment(con);
    keep_session(con);
    return kAccepted;
}

int run_kit(Connection& con, Records& plaintext) {
    int at_rest = con.handshake_result ? kOk : kInProgress;
    for (;;) {
        tls::Result step = con.kit->process();
        if (step == tls::kNeedsMore) return at_rest;
        if (step == tls::kOutputReady) {
            // A datagram that cannot leave is as good as lost, and is sent again like one.
            if (!send_output(con) && !(con.is_dtls() && con.handshake_result))
                return kInternalFailure;
            if (!con.kit->is_handshake_complete() || con.handshake_result) continue;
            con.handshake_result = at_rest = end_handshake(con);
            if (at_rest != kAccepted) return at_rest;
            continue;
        }
        if (step == tls::kDataReady) {
            if (con.spares.fill(*con.kit, plaintext)) continue;
            step = tls::kOutOfBuffers;
        }
        if (const int result = ssl_con_result_map(con, step); result != kWarningReceived)
            return result;
    }
}

}  // namespace

int ssl_con_process(Connection& con, mbuf* chain, Records& plaintext) {
    if (con.has_failed) {
        m_freem(chain);
        return con.last_result;
    }
    if (m_length(chain) > con.kit->free_space()) {
        m_freem(chain);
        // Anybody can send a datagram.
        return !con.is_dtls() ? kFailed : con.handshake_result ? kOk : kInProgress;
    }
    for (const mbuf* record = chain; record != nullptr; record = record->m_next) {
        con.kit->feed(record->bytes());
    }
    con.spares.recycle(chain);

    const int result = run_kit(con, plaintext);
    const bool awaits_data = result == kOk || result == kAccepted;
    con.spares.settle(awaits_data ? con.kit->buffered() : 0, plaintext);
    return result;
}

int ssl_send_alert(Connection& con, Alert alert) {
    const std::uint16_t version = con.kit->version();
    const bool resumes_after_close = version == tls::kTls11 || version == tls::kTls12;
    if (alert.description == Alert::kCloseNotify && !resumes_after_close) {
        ssl_delete_session(con);
    }
    return con.kit->encode_alert(alert) == tls::kAlertReady ? send_ready_alert(con) : kFailed;
}

int ssl_sock_send(net_sock* so, tls::Bytes record, int flags) {
    const bool takes_packets = so->so_ssl != nullptr || so->so_dtls != nullptr;
    if (takes_packets && (flags & sock::kPacketChain) == 0)
        return send_as_packet(so, record, flags);
    return net_sock_send(so, record.data(), record.size(), flags, nullptr, 0);
}

bool ssl::send_output(Connection& con) {
    if (con.is_sending) return true;  // the writer sends it behind its own record
    for (tls::Buffer piece; !(piece = con.kit->take_output()).empty();) {
        net_sock* so = con.socket();
        if (so == nullptr || con.is_cut_short) return false;
        if (ssl_sock_send(so, piece, 0) != std::ssize(piece)) {
            con.is_cut_short = !con.is_dtls();
            return false;
        }
    }
    return true;
}
