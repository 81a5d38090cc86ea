// The list of control blocks: their addresses, their beginning and their end.
#include <algorithm>
#include <new>
#include <utility>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/tcp/control.h"

using sock::Address;
using sock::Endpoint;

namespace tcp {

// Keeps each control block in one linked list, from `attach` until `release` unlinks and frees it.
// In between, `bind` gives it a local address and port, `set_peer` the other end, and
// `begin_sending` its first sequence number; this order matters, because segment sizes depend on
// the interface that has the local address. Incoming segments reach their block through `find`.
// `tcp_close` and `tcp_drop` both count the end before they release the block, and the caller must
// not touch it afterwards.
tcpcb* connections;
tcp_mib_counters mib;
tcp_statistics stats;

namespace {

// Both sizes are whole numbers of 1460-byte segments: 24 here and 17 for receiving.
constexpr std::uint32_t kSendBufferBytes = 35040;
constexpr std::uint32_t kReceiveBufferBytes = 24820;
constexpr std::int16_t kDefaultLingerSeconds = 120;
// An Ethernet packet of 1500 bytes less 20 for IPv4, or 40 for IPv6, and 20 for TCP.
constexpr std::uint32_t kSegmentWithoutRoute4 = 1460;
constexpr std::uint32_t kSegmentWithoutRoute6 = 1440;

// Gives the pointer that leads to the block, so the first one is unlinked like the others. The
// block must be in the list, or the walk runs past its end.
tcpcb** link_to(const tcpcb* tp) {
    tcpcb** link = &connections;
    while (*link != tp) link = &(*link)->next;
    return link;
}

bool is_taken(const Endpoint& wanted, bool reuses) {
    for (const tcpcb* other = connections; other != nullptr; other = other->next) {
        const Address& address = other->local.address;
        if (other->local.port != wanted.port || address.family != wanted.address.family) continue;
        if (reuses ? address == wanted.address && other->foreign.port == 0
                   : address == wanted.address || address.any() || wanted.address.any()) {
            return true;
        }
    }
    return false;
}

// Each draw is higher, so thousands of connections lie between two from the same port. A server
// still waits for what is left of the older one for minutes, and may pass over the beginning of the
// next.
std::uint32_t draw_rising() {
    constexpr std::uint32_t kLongestStep = 4;
    static std::uint32_t drawn;
    if (drawn == 0) drawn = net::random_word();
    // Steps are 1 to 4: from 1000, a remainder of 2 leads to 1003.
    return drawn += 1 + net::random_word() % kLongestStep;
}

tcpcb* find_exactly(const Endpoint& local, const Endpoint& foreign) {
    tcpcb* tp = connections;
    while (tp != nullptr && (tp->foreign != foreign || tp->local != local)) tp = tp->next;
    return tp;
}

// There must be an interface with index 0. Without a global IPv6 address the result is an empty
// one.
Address first_own_address(sock::Family family) {
    const net_if* first = net_if_get_by_index(0);
    if (family == sock::kInet) return Address::v4(first->address);
    const ip6_inaddr* record = first->ipv6.addresses[net::kGlobalSlot];
    return Address::v6(record != nullptr ? record->address : ip6_addr{});
}

// Into an unfragmented packet.
std::uint32_t what_fits(const net_if& iface, sock::Family family) {
    const std::uint32_t mtu = family == sock::kInet ? iface.mtu : iface.ipv6.mtu;
    // The MTU counts the link header as well, so that is taken off too.
    return mtu - iface.link_header - sock::ip_header_size(family) - kHeaderSize;
}

// Reads the state in which the connection ended, so it must run before that is overwritten.
void count_end(const tcpcb* tp, int error = 0) {
    ++stats.closed;
    if (tp->t_state == State::kSynSent || tp->t_state == State::kSynReceived) ++mib.tcpAttemptFails;
    // A connection that its user has given up at once tells nothing of the peer.
    if (tp->t_state == State::kSynSent && (tp->t_rxtshift != 0 || error == sock::kRefused))
        sock::note_silence(tp->foreign.address);
    if (tp->t_state == State::kEstablished || tp->t_state == State::kCloseWait)
        ++mib.tcpEstabResets;
}

void release(tcpcb* tp) {
    net_sock* so = tp->so;
    // Keeps the socket alive through the calls below, up to `sofree`.
    const sock::Hold hold(so);
    drop_early(tp);
    *link_to(tp) = tp->next;
    // Cleared before anyone is told, so that code called from here finds no block that is already
    // freed.
    so->so_pcb = nullptr;
    net_free(tp);

    // Has to come before the flush, which empties the count.
    if (so->so_snd.sb_cc != 0) so->so_state |= sock::kDataLost;
    sbflush(&so->so_snd);
    soisdisconnected(so);
    if (sock::tls.closed != nullptr) sock::tls.closed(so);
    sofree(so);
}

}  // namespace

int attach(net_sock* so) {
    if (so->so_pcb != nullptr) return sock::kAlreadyConnected;
    if (so->so_snd.sb_hiwat == 0 || so->so_rcv.sb_hiwat == 0) {
        soreserve(so, kSendBufferBytes, kReceiveBufferBytes);
    }
    void* memory = net_calloc(sizeof(tcpcb));
    if (memory == nullptr) return sock::kNoMemory;
    // The parentheses zero the fields without a default before the others, such as `snd_cwnd`, get
    // theirs.
    auto* tp = new (memory) tcpcb();
    tp->so = so;
    tp->local.address.family = tp->foreign.address.family = so->so_domain;
    tp->next = connections;
    so->so_pcb = connections = tp;
    // The socket may have had an earlier connection that lost data.
    so->so_state &= ~sock::kDataLost;

    so->so_snd.sb_flags |= sock::kMergesSent;
    so->so_rcv.sb_flags |= sock::kMergesReceived;
    if (so->has(sock::kLingers) && so->so_linger == 0) so->so_linger = kDefaultLingerSeconds;
    return 0;
}

int bind(tcpcb* tp, Endpoint wanted) {
    // A port marks a bound block, so binding twice fails.
    if (tp->local.port != 0) return sock::kInvalid;
    if (wanted.address.multicast()) return sock::kAddressNotAvailable;
    if (const int error = sock::check_local_address(tp->so, wanted.address)) return error;
    if (wanted.port == 0) {
        // A drawn port has to be free by the strict rule, whatever the socket's options allow.
        const auto is_free = [&](std::uint16_t one) {
            return !is_taken({wanted.address, one}, false);
        };
        const auto port = sock::draw_port(is_free, draw_rising);
        if (!port) return sock::kAddressNotAvailable;
        wanted.port = *port;
    } else if (is_taken(wanted, tp->so->has(sock::kReusesAddress | sock::kAccepting))) {
        return sock::kAddressInUse;
    }
    tp->local = wanted;
    return 0;
}

int set_peer(tcpcb* tp, Endpoint peer) {
    if (peer.port == 0 || peer.address.limited_broadcast() || peer.address.multicast()) {
        return sock::kAddressNotAvailable;
    }
    // Connecting to the wildcard address means the module itself.
    if (peer.address.any()) peer.address = first_own_address(peer.address.family);
    if (tp->local.port == 0) {
        if (const int error = bind(tp, tp->local)) return error;
    }
    // Works on a copy, so the source address is stored only once the whole pair is known to be
    // unused.
    Endpoint local = tp->local;
    if (local.address.any()) {
        const auto source = sock::source_for(tp->so, peer.address);
        if (!source) return sock::kAddressNotAvailable;
        local.address = *source;
    }
    // `find` tells connections apart by both ends, so no two blocks may share them.
    if (find_exactly(local, peer) != nullptr) return sock::kAddressInUse;
    tp->local = local;
    tp->foreign = peer;
    return 0;
}

tcpcb* find(const Endpoint& local, const Endpoint& foreign) {
    const Address any{local.address.family};
    // From the closest match to the loosest: the connection itself, a listener on this address,
    // then one on any address. A peer with port 0 marks a block without one.
    tcpcb* tp = find_exactly(local, foreign);
    if (tp == nullptr) tp = find_exactly(local, {any});
    if (tp == nullptr) tp = find_exactly({any, local.port}, {any});
    if (tp != nullptr && tp != connections) {
        *link_to(tp) = tp->next;
        // Moves the block to the front, where the next segment finds it at once. A loop over the
        // list must not call this, since the order changes under it.
        tp->next = std::exchange(connections, tp);
    }
    return tp;
}

std::uint32_t tcp_mss(const tcpcb* tp) {
    const sock::Family family = tp->so->so_domain;
    // Until the peer is set, no interface is looked up and the fixed sizes apply.
    const net_if* iface = tp->foreign.port != 0 ? sock::interface_with(tp->local.address) : nullptr;
    if (iface == nullptr) {
        if (tp->is(kUserSegmentSize)) return tp->t_maxseg;
        return family == sock::kInet ? kSegmentWithoutRoute4 : kSegmentWithoutRoute6;
    }
    const std::uint32_t size = tp->t_maxseg != 0 ? tp->t_maxseg : what_fits(*iface, family);
    MSG(kMsgLow, "mss=%d", static_cast<int>(size));
    return size;
}

std::uint32_t present_segment_size(const tcpcb* tp) {
    const net_if* iface = sock::interface_with(tp->local.address);
    if (iface == nullptr) return tp->t_maxseg;
    // With a `t_maxseg` of 1460, an MTU that falls to 1400 without a link header leaves 1360 for
    // IPv4.
    return std::min<std::uint32_t>(tp->t_maxseg, what_fits(*iface, tp->so->so_domain));
}

void begin_sending(tcpcb* tp, Seq iss) {
    // All equal means that nothing is under way.
    tp->iss = tp->snd_una = tp->snd_nxt = tp->snd_max = tp->snd_up = tp->holes.sent_up_to = iss;
    tp->t_maxseg = tcp_mss(tp);
    tp->iface = sock::interface_with(tp->local.address);
    // Limits the handshake to 150 half seconds, or 75 s.
    tp->t_timer[kKeep] = kEstablishmentTime;
    net::wake(net::Signal::kTcpTick);
}

void enter_time_wait(tcpcb* tp) {
    tp->t_state = State::kTimeWait;
    tp->t_timer = {};
    // The retransmission countdown isn't part of `t_timer`, so it is stopped separately.
    tp->t_rxtcnt = 0;
    tp->t_timer[kTwoLifetimes] = 2 * segment_lifetime;
    soisdisconnected(tp->so);
}

void await_fin(tcpcb* tp) {
    soisdisconnected(tp->so);
    // A running timer is left alone, so repeated calls can't put off the end. By default it takes
    // 8 * 150 half seconds, ten minutes.
    if (tp->t_timer[kTwoLifetimes] == 0) tp->t_timer[kTwoLifetimes] = tp->idle_limit();
}

void tell_tls(net_sock* so, int event) {
    if (so->so_ssl != nullptr) so->so_ssl(so, nullptr, event);
}

void tell_tls_of_fin(net_sock* so) {
    // The TLS layer is told once, and not while unread data remains, so this has to be called
    // again after the buffer is emptied.
    if (so->so_ssl == nullptr || so->so_rcv.sb_cc != 0 || so->is(sock::kTlsToldOfClose)) return;
    so->so_state |= sock::kTlsToldOfClose;
    tell_tls(so, sock::kEventPeerClosed);
}

void tcp_close(tcpcb* tp) {
    count_end(tp);
    release(tp);
}

void tcp_drop(tcpcb* tp, int error) {
    net_sock* so = tp->so;
    // `release` may give up the socket, but the TLS layer is still told after it.
    const sock::Hold hold(so);
    ++stats.dropped;
    count_end(tp, error);
    // In earlier states nothing is sent. `count_end` has already used the state that is replaced
    // here.
    if (tp->t_state >= State::kSynReceived) {
        tp->t_state = State::kClosed;
        tcp_output(tp);
    }
    // Set before `release` reports the disconnection, so the reason is there when the user looks.
    if (error != 0) soerror(so, error);
    release(tp);
    tell_tls(so, error);
}

}  // namespace tcp

tcp_mib_counters tcp_mib_get() {
    const net::Locked locked;
    tcp_mib_counters copy = tcp::mib;
    for (const tcp::tcpcb* tp = tcp::connections; tp != nullptr; tp = tp->next) {
        using enum tcp::State;
        // The present connections are counted from the list at each call, under the lock.
        if (tp->t_state == kEstablished || tp->t_state == kCloseWait) ++copy.tcpCurrEstab;
    }
    return copy;
}

tcp_statistics tcp_stats_get() {
    const net::Locked locked;
    return tcp::stats;
}

void tcp_notify(const net::TransportError& error) {
    using enum sock::Complaint::Kind;
    const sock::Complaint complaint(error);
    tcp::tcpcb* tp = tcp::find_exactly(complaint.local, complaint.remote);
    const bool refuses = complaint.kind == kPortClosed || complaint.kind == kProtocolUnknown;
    // A stranger may guess the ports, but not the number of the SYN.
    if (!refuses || tp == nullptr || tp->t_state != tcp::State::kSynSent ||
        error.sequence != tp->iss.value) {
        ++tcp::stats.complaints_ignored;
        return;
    }
    // Only a refusal of the SYN ends a connection here; once the peer has answered, complaints are
    // just counted.
    ++tcp::stats.complaints_delivered;
    tcp::tcp_drop(tp, sock::kRefused);
}

bool tcp_port_in_use(std::uint16_t local_port) {
    // The wildcard address clashes with each IPv4 block on that port, connected or not. IPv6
    // blocks don't count.
    return tcp::is_taken({{sock::kInet}, local_port}, false);
}
