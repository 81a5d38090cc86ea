// A socket's life: its place in the list and in a listener's queues, its states, and who is woken.
#include <array>
#include <utility>

#include "dataservices/netservice/socket/layer.h"

using namespace sock;

namespace {

constexpr std::uint16_t kConnectionStates = kConnected | kConnecting | kDisconnecting;

std::array<const protosw*, kNonIpData> g_switch;
net_sock* g_sockets;

net_sock** link_to(const net_sock* so) {
    net_sock** link = &g_sockets;
    while (*link != nullptr && *link != so) link = &(*link)->next;
    return link;
}

void free_record(net_sock* so) {
    net_sig_free(so->so_sig);
    net_free(so);
}

// Each queue is a ring through the listening socket.
net_sock* net_sock::*ring_of(bool completed) {
    return completed ? &net_sock::so_q : &net_sock::so_q0;
}

void join_queue(net_sock* head, net_sock* so, bool completed) {
    const auto ring = ring_of(completed);
    net_sock* last = head;
    while (last->*ring != head) last = last->*ring;
    last->*ring = so;
    so->*ring = head;
    so->so_head = head;
    ++(completed ? head->so_qlen : head->so_q0len);
}

void release(sockbuf* buffer) {
    sbflush(buffer);
    sbreserve(buffer, 0);
}

}  // namespace

namespace sock {

TlsHooks tls;

void Hold::reset(net_sock* so) {
    if (so != nullptr) ++so->so_holds;
    net_sock* old = std::exchange(so_, so);
    if (old != nullptr && --old->so_holds == 0 && old->so_freed) free_record(old);
}

net_sock* first_socket() { return g_sockets; }

bool is_listed(const net_sock* so) { return *link_to(so) != nullptr; }

net_sock* make_socket(const protosw* protocol, Family domain) {
    net_sock* so = make_record<net_sock>();
    if (so == nullptr) return nullptr;
    so->so_sig = so->so_wakeup = net_sig_alloc();
    if (so->so_sig == nullptr) {
        net_free(so);
        return nullptr;
    }
    so->so_proto = protocol;
    so->so_type = protocol->pr_type;
    so->so_domain = domain;
    so->so_options = kUrgentInline | kScalesWindow;
    *link_to(nullptr) = so;
    return so;
}

const protosw* find_protocol(int type, int protocol) {
    for (const protosw* entry : g_switch) {
        if (entry == nullptr || entry->pr_type != type) continue;
        if (protocol == 0 || entry->pr_protocol == protocol) return entry;
    }
    return nullptr;
}

int take_pending(net_sock* so) { return std::exchange(so->so_pending, 0); }

void sorflush(net_sock* so) {
    const int error = std::exchange(so->so_error, kShutDown);
    socantrcvmore(so);
    release(&so->so_rcv);
    so->so_error = error;
}

bool leave_queue(net_sock* so, bool completed) {
    const auto ring = ring_of(completed);
    net_sock* head = so->so_head;
    net_sock* before = head;
    while (before->*ring != so) {
        before = before->*ring;
        if (before == head) return false;
    }
    before->*ring = so->*ring;
    so->so_head = so->so_q0 = so->so_q = nullptr;
    --(completed ? head->so_qlen : head->so_q0len);
    return true;
}

}  // namespace sock

void net_proto_register(const protosw& protocol) {
    g_switch[protocol.pr_type - kStream] = &protocol;
}

bool net_sock_is_open(const net_sock* so) { return is_listed(so) && !so->is(kNoDescriptor); }

int sorequest(net_sock* so, Request request, mbuf* data, mbuf* argument) {
    so->so_req = request;
    return so->so_proto->pr_usrreq(so, data, argument);
}

bool net_sock_sleep(net_sock* so, std::int32_t timeout) {
    return so->so_sleepers.sleep(so->so_sig, net::kStackLock, timeout);
}

void net_sock_wakeup(net_sock* so) {
    so->so_sleepers.wake(so->so_sig);
    if (so->so_wakeup != so->so_sig) net_sig_post(so->so_wakeup);
}

void sowakeup(net_sock* so, sockbuf* buffer) {
    constexpr std::uint16_t kInterest = kBufferAwaited | kBufferSelected;
    if ((buffer->sb_flags & kInterest) == 0) return;
    buffer->sb_flags &= ~kInterest;
    net_sock_wakeup(so);
}

void soerror(net_sock* so, int error) {
    so->so_error = so->so_pending = error;
    net_sock_wakeup(so);
}

void soisconnecting(net_sock* so) {
    so->so_state = (so->so_state & ~kConnectionStates) | kConnecting;
    net::wake(net::Signal::kTcpTick);
    net_sock_wakeup(so);
}

void soisconnected(net_sock* so) {
    if (net_sock* head = so->so_head) {
        if (!leave_queue(so, false)) kron_abort_entry("soisconnected");
        join_queue(head, so, true);
        net_sock_wakeup(head);
    }
    so->so_state = (so->so_state & ~kConnectionStates) | kConnected;
    so->so_pending = 0;
    // A connect that did not wait may not yet have been asked why it answered -1.
    if (so->so_error != kInProgress) so->so_error = 0;
    net_sock_wakeup(so);
}

void soisdisconnecting(net_sock* so) {
    so->so_state = (so->so_state & ~kConnecting) | kDisconnecting | kCannotSend | kCannotReceive;
    net_sock_wakeup(so);
}

void soisdisconnected(net_sock* so) {
    if (so->is(kConnecting)) so->so_state |= kConnectEnded;
    so->so_state = (so->so_state & ~(kConnectionStates | kAtMark)) | kCannotSend | kCannotReceive;
    net_sock_wakeup(so);
}

void socantsendmore(net_sock* so) {
    so->so_state |= kCannotSend;
    sowakeup(so, &so->so_snd);
}

void socantrcvmore(net_sock* so) {
    so->so_state |= kCannotReceive;
    net_sock_wakeup(so);  // a listening socket's sleepers wait for no buffer
}

net_sock* sonewconn(net_sock* listening) {
    if (listening->so_q0len + listening->so_qlen > 3 * listening->so_qlimit / 2) return nullptr;
    net_sock* so = make_socket(listening->so_proto, listening->so_domain);
    if (so == nullptr) return nullptr;
    so->so_options = listening->so_options & ~kAccepting;
    so->so_linger = listening->so_linger;
    so->so_state = listening->so_state | kNoDescriptor;
    soreserve(so, listening->so_snd.sb_hiwat, listening->so_rcv.sb_hiwat);
    join_queue(listening, so, false);
    if (sorequest(so, Request::kAttach) == 0) return so;
    sofree(so);
    return nullptr;
}

void sofree(net_sock* so) {
    if (so->so_pcb != nullptr || !so->is(kNoDescriptor) || so->so_freed) return;
    if (so->so_head != nullptr && !leave_queue(so, false) && !leave_queue(so, true)) {
        kron_abort_entry("sofree");
    }
    const Hold last(so);
    release(&so->so_snd);
    sorflush(so);
    free_multicast_options(so);
    net_free(std::exchange(so->so_ipopts, nullptr));
    *link_to(so) = so->next;
    so->so_freed = true;
}
