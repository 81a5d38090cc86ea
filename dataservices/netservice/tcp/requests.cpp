// The requests of stream sockets.
#include "dataservices/netservice/tcp/control.h"

using sock::Request;

namespace tcp {
namespace {

using enum State;

// Without a packet buffer nothing is lost: the segment goes out a little later.
int output(tcpcb* tp) {
    const int result = tcp_output(tp);
    return result == net::kNoBuffer ? 0 : result;
}

int bind_to(tcpcb* tp, const mbuf& name) {
    const auto wanted = sock::read_sockaddr(tp->so->so_domain, name.bytes());
    return wanted ? bind(tp, *wanted) : sock::kInvalid;
}

int listen(tcpcb* tp) {
    if (tp->t_state != kClosed) return sock::kInvalid;
    // A listener needs a port before a SYN can find it, so an unbound socket is bound here, to the
    // local endpoint it has so far.
    if (tp->local.port == 0) {
        if (const int error = bind(tp, tp->local)) return error;
    }
    tp->t_state = kListen;
    return 0;
}

int connect(tcpcb* tp, const mbuf& name) {
    net_sock* so = tp->so;
    const auto peer = sock::read_sockaddr(so->so_domain, name.bytes());
    if (!peer || tp->t_state != kClosed) return sock::kInvalid;
    if (sock::sockaddr_family(name.bytes()) != so->so_domain) return sock::kFamilyNotSupported;
    if (const int error = set_peer(tp, *peer)) return error;
    if (sock::interface_with(tp->local.address) == nullptr) {
        // set_peer has already entered the peer. It is taken out again, leaving only the family,
        // so that the socket is not half connected; the state is still kClosed and a later connect
        // may try again.
        tp->foreign = {{so->so_domain}};
        return sock::kAddressNotAvailable;
    }
    soisconnecting(so);
    tp->t_state = kSynSent;
    begin_sending(tp, {net::random_word()});
    ++mib.tcpActiveOpens;
    return output(tp);
}

// The user has nothing more to send.
int end_sending(tcpcb* tp) {
    switch (tp->t_state) {
        case kClosed:
        case kListen:
        case kSynSent:
            tcp_close(tp);
            return 0;
        case kSynReceived:
            tp->snd_una = tp->snd_nxt = tp->snd_max = tp->iss + 1;  // the FIN follows the SYN
            [[fallthrough]];
        // No FIN is built here. The state moves on and the common call of output at the end sends
        // what the new state allows.
        case kEstablished:
            tp->t_state = kFinWait1;
            break;
        case kCloseWait:
            tp->t_state = kLastAck;
            break;
        case kFinWait2:
            // The FIN is already acknowledged and only the peer's is missing. With the reader gone
            // as well, the wait for it gets an end.
            if (tp->so->is(sock::kCannotReceive)) await_fin(tp);
            break;
        case kTimeWait:
            soisdisconnected(tp->so);
            break;
        default:
            break;
    }
    return output(tp);
}

// A connection outlasts its socket by ten minutes while the peer says nothing. Peers that open one
// after the other and are gone would take all memory: the one that is silent for longest ends.
void limit_closed() {
    constexpr unsigned kMostClosed = 200;
    unsigned closed = 0;
    tcpcb* most_silent = nullptr;
    for (tcpcb* tp = connections; tp != nullptr; tp = tp->next) {
        const bool is_queued = tp->so->so_head != nullptr;
        // A connection that still waits to be accepted has no descriptor either, but it is not
        // closed and must not be ended here.
        if (!tp->so->is(sock::kNoDescriptor) || is_queued || tp->t_state == kTimeWait) continue;
        ++closed;
        if (most_silent == nullptr || tp->t_idle >= most_silent->t_idle) most_silent = tp;
    }
    // Up to 200 may stay. The 201st ends one, and as each disconnect calls this, ending a single
    // one is enough.
    if (closed > kMostClosed) tcp_drop(most_silent, 0);
}

int disconnect(tcpcb* tp) {
    net_sock* so = tp->so;
    if (!tp->synchronized()) {
        tcp_close(tp);
        return 0;
    }
    if (so->has(sock::kLingers) && so->is(sock::kConnected)) {
        // Lingering for no time means ending at once, without waiting for queued data.
        if (so->so_linger <= 0) {
            tcp_drop(tp, 0);
            return 0;
        }
        // Set only the first time, so that a repeated call does not prolong the wait.
        if (!so->is(sock::kDisconnecting)) tp->t_timer[kLingering] = 2 * so->so_linger;
    }
    soisdisconnecting(so);
    sbflush(&so->so_rcv);
    drop_early(tp);
    // The connection is being given up: that its FIN cannot leave now is no failure of the close.
    end_sending(tp);
    // This may end any connection without a descriptor, even this one, so tp must not be used
    // after it.
    limit_closed();
    return 0;
}

int detach(tcpcb* tp) {
    if (tp->t_state > kListen) return disconnect(tp);
    tcp_close(tp);
    return 0;
}

// While its address is gone, nothing is taken that a send refuses. The address may never come back:
// then the connection ends as if the data had been lost.
bool is_cut_off(tcpcb* tp) {
    if (sock::interface_with(tp->local.address) != nullptr) return false;
    // Only the first refused send starts the timer; later ones do not put off the end.
    if (tp->t_timer[kCutOff] == 0)
        tp->t_timer[kCutOff] = tp->t_ot != 0 ? 2 * tp->t_ot : kCutOffTime;
    return true;
}

int send(tcpcb* tp, mbuf* data) {
    sbappend(&tp->so->so_snd, data);
    const std::uint32_t in_flight = tp->snd_nxt - tp->snd_una;
    // With more in flight than the congestion window allows nothing could leave now. The data is
    // queued all the same, so this is a success.
    return tp->snd_cwnd < in_flight ? 0 : output(tp);
}

int send_urgent(tcpcb* tp, mbuf* data) {
    sockbuf& buffer = tp->so->so_snd;
    // One free byte is enough: data longer than the free space is still appended whole. Only a
    // full buffer refuses, and then the data is freed here.
    if (buffer.space() == 0) {
        m_freem(data);
        return net::kNoBuffer;
    }
    sbappend(&buffer, data);
    // Points just behind the last queued byte, which is the urgent one. With snd_una 100, five
    // bytes queued and one urgent byte added it is 106.
    tp->snd_up = tp->snd_una + buffer.sb_cc;
    // Holds for this one call only; left set, it would also force later segments out.
    tp->t_force = true;
    const int result = output(tp);
    tp->t_force = false;
    return result;
}

int receive_urgent(tcpcb* tp, mbuf* out, bool peeks) {
    const net_sock* so = tp->so;
    // Invalid covers three cases: no mark is known, the byte stays in the stream, or it has been
    // read already. An announced byte that has not arrived would block instead.
    if ((so->so_oobmark == 0 && !so->is(sock::kAtMark)) || so->has(sock::kUrgentInline) ||
        tp->t_oobflags == Urgent::kHad) {
        return sock::kInvalid;
    }
    if (tp->t_oobflags != Urgent::kHave) return sock::kWouldBlock;
    out->m_len = 1;
    out->m_data[0] = tp->t_iobc;
    if (!peeks) tp->t_oobflags = Urgent::kHad;
    return 0;
}

int write_name(const sock::Endpoint& endpoint, mbuf* name) {
    name->m_len = sock::write_sockaddr(endpoint, name->m_data);
    return 0;
}

// A send owns its data: each refusal before the buffer frees it, so the caller must not. Attach
// comes first because there is no control block yet.
int tcp_usrreq(net_sock* so, mbuf* data, mbuf* argument) {
    const Request request = so->so_req;
    if (request == Request::kAttach) return attach(so);
    if (request == Request::kSetNonIpHandle || request == Request::kSetNonIpException) {
        return sock::kNotSupported;
    }
    tcpcb* tp = control_of(so);
    if (tp == nullptr) {
        if (request != Request::kSend && request != Request::kSendOutOfBand) return sock::kInvalid;
        m_freem(data);
        return sock::kBrokenPipe;
    }
    switch (request) {
        case Request::kDetach:
            return detach(tp);
        case Request::kBind:
            return bind_to(tp, *argument);
        case Request::kListen:
            return listen(tp);
        case Request::kConnect:
            return connect(tp, *argument);
        case Request::kAccept:
        case Request::kPeerName:
            return write_name(tp->foreign, argument);
        case Request::kOwnName:
            return write_name(tp->local, argument);
        case Request::kDisconnect:
            return disconnect(tp);
        case Request::kShutdown:
            socantsendmore(so);
            return end_sending(tp);
        // Reading has made room in the receive buffer, and output may now have a larger window to
        // tell the peer.
        case Request::kReceived:
            return output(tp);
        case Request::kSend:
        case Request::kSendOutOfBand:
            if (is_cut_off(tp)) {
                m_freem(data);
                return sock::kUnreachable;
            }
            return request == Request::kSend ? send(tp, data) : send_urgent(tp, data);
        case Request::kAbort:
            tcp_drop(tp, sock::kAborted);
            return 0;
        case Request::kReceiveOutOfBand:
            // Here the argument is no buffer but a flag: anything other than null means that the
            // byte is only looked at.
            return receive_urgent(tp, data, argument != nullptr);
        default:
            kron_abort_entry("tcp_usrreq");
    }
}

int send_packets(net_sock* so, net_pkt* packet, mbuf*) {
    tcpcb* tp = control_of(so);
    if (tp == nullptr || !so->is(sock::kConnected) || so->is(sock::kCannotSend)) {
        return sock::kPacketsNotConnected;
    }
    // A packet is taken whole or not at all.
    if (packet->total_length > so->so_snd.space()) return sock::kPacketsWouldBlock;
    mbuf* data = m_wrap(MT_TXDATA, packet);
    if (data == nullptr) return net::kNoBuffer;
    sbappend(&so->so_snd, data);
    // Once it is queued the packet counts as taken, so a failure to send at this moment is not
    // passed on.
    tcp_output(tp);
    return 0;
}

std::uint32_t segment_size(const net_sock* so) {
    return so->so_pcb != nullptr ? control_of(so)->t_maxseg : 0;
}

}  // namespace
}  // namespace tcp

const protosw tcp_protocol = {
    .pr_type = sock::kStream,
    .pr_protocol = sock::kTcp,
    .pr_flags = sock::kNeedsConnection | sock::kWantsReceived,
    .pr_usrreq = tcp::tcp_usrreq,
    .pr_largest = tcp::segment_size,
    .pr_send_packets = tcp::send_packets,
    .pr_setopt = tcp::set_option,
    .pr_getopt = tcp::get_option,
};
