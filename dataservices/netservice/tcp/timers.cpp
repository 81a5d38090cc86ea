// The timer of 10 ms (delayed acknowledgments, expiry, retransmission) and that of 500 ms (the
// rest).
#include <algorithm>
#include <utility>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/tcp/control.h"

namespace tcp {

// Drives the timing of TCP connections from a single call, tcp_tick(), made under the lock.
// catch_up() turns elapsed ticks into steps of 192: a fast step per connection for
// acknowledgments, expiry and retransmission, and after fifty of them a slow step that counts down
// t_timer. Steps can end connections, so the walk holds sockets, not control blocks. When no
// connection needs fast steps, doze() sleeps with the lock released until just before the next
// slow step, and watch() cuts that sleep short. A false result from tcp_tick() means nothing is
// left to time.
std::uint32_t segment_lifetime;

namespace {

constexpr std::uint32_t kFastTicks = 192;
constexpr std::uint32_t kFastPerSlow = 50;
// Indexed by t_rxtshift capped at kMostRetransmissions, so with these 13 entries that limit may
// not exceed 12.
constexpr std::uint32_t kBackOff[] = {1, 2, 4, 8, 16, 32, 64, 64, 64, 64, 64, 64, 64};
constexpr std::uint32_t kLastShiftWithEstimate = 3;
constexpr std::uint8_t kMostSilentProbes = 6;
constexpr std::uint32_t kTimeoutsOfASilentPeer = 3;

std::optional<std::uint64_t> g_timed_up_to;  // nothing while there is nothing to time
std::uint32_t g_fast_count;
// True only while doze() sleeps and nobody has woken it yet.
bool g_dozes;

// Relies on the order of State: whatever comes up to kListen has no timers to run.
bool is_timed(const tcpcb* tp) { return tp->t_state > State::kListen; }

// After some time-outs the next one is far, as while there is no network.
bool has_silent_peer(const tcpcb* tp) { return tp->t_rxtshift >= kTimeoutsOfASilentPeer; }

bool retransmits_soon(const tcpcb* tp) {
    // For a silent peer, "soon" is at most 2 * 50 * 192 = 19200 ticks; a longer wait can be
    // counted down while dozing.
    return tp->t_rxtcnt != 0 &&
           (!has_silent_peer(tp) || tp->t_rxtcnt <= 2 * kFastPerSlow * kFastTicks);
}

bool needs_fast_timer(const tcpcb* tp) {
    return is_timed(tp) && (retransmits_soon(tp) || tp->is(kAckLater | kWaitsForBuffer));
}

bool any_connection(bool (*is_such)(const tcpcb* tp)) {
    const tcpcb* tp = connections;
    while (tp != nullptr && !is_such(tp)) tp = tp->next;
    return tp != nullptr;
}

void time_out(tcpcb* tp) {
    ++stats.timed_out;
    tcp_drop(tp, sock::kTimedOut);
}

// `step` may end its connection, and through the TLS layer others.
template <typename Step>
void for_each_timed(Step step) {
    sock::Hold next(connections != nullptr ? connections->so : nullptr);
    // A held socket outlives its connection, but so_pcb is then null. If a step ends the next
    // connection too, its link is gone and the walk stops there until the next round.
    while (next.get() != nullptr && next.get()->so_pcb != nullptr) {
        const sock::Hold current(next.get());
        tcpcb* tp = control_of(current.get());
        // Taken before the step runs, because afterwards tp may no longer exist.
        next.reset(tp->next != nullptr ? tp->next->so : nullptr);
        if (is_timed(tp)) step(tp);
    }
}

// ---- Every 10 ms

void send_delayed_ack(tcpcb* tp) {
    // Counts down only while an acknowledgment is owed. With delack_left at 3, the third step
    // sends it; at 0, the first one does.
    if (!tp->is(kAckLater) || (tp->delack_left != 0 && --tp->delack_left != 0)) return;
    ++stats.delayed_acks;
    tp->delack_left = tp->t_delack;
    tp->t_flags = (tp->t_flags & ~kAckLater) | kAckNow;
    MSG(kMsgLow, "*****TCP DEL ACK FIRED **** Calling TCP_OUTPUT****\n");
    tcp_output(tp);
}

bool has_expired(const tcpcb* tp) {
    // An expiry of 0 means none is set, and without unacknowledged data the time doesn't matter.
    if (tp->expire == 0 || !tp->synchronized() || tp->snd_una == tp->snd_max) return false;
    const std::uint64_t now = net::long_ticks();
    if (now <= tp->expire) return false;
    MSG(kMsgHigh, "time expired dropping the connection  current time =%lu  expire time=%lu \n",
        static_cast<unsigned long>(now), static_cast<unsigned long>(tp->expire));
    return true;
}

bool has_tried_enough(const tcpcb* tp) {
    if (tp->t_max_rxtshift != 0 && tp->synchronized()) {
        // retransmit() has already counted this time-out: with a limit of 5, shifts 1 to 5 still
        // send and the sixth ends the connection.
        if (tp->t_rxtshift <= tp->t_max_rxtshift) return false;
        MSG(kMsgHigh, "maxrxt value=%d reached", static_cast<int>(tp->t_max_rxtshift));
    } else {
        if (tp->t_rxtshift <= kMostRetransmissions) return false;
        MSG(kMsgHigh, "Reached Max Retransmit Limit Dropping Connection\n");
    }
    MSG(kMsgHigh, "Dropping Connection\n");
    return true;
}

std::uint64_t base_interval(const tcpcb* tp) {
    // For example, t_srtt 8000 and t_rttvar 1600 give 1000 + 400 = 1400 ticks.
    if (tp->t_srtt != 0) return tp->t_srtt / 8 + tp->t_rttvar / 4;
    // Also reached once retransmit() has cleared the estimate, since it leaves this flag alone.
    if (tp->is(kRoundTripMeasured)) return kShortestInterval;
    return tp->t_irt != 0 ? std::uint64_t{tp->t_irt} * net::kTicksPerSecond : kFirstInterval;
}

void retransmit(tcpcb* tp) {
    // Everything sent is acknowledged. The countdown is already 0 here, so the timer stays off.
    if (tp->snd_una == tp->snd_max) {
        tp->t_rxtcur = kFirstInterval;
        return;
    }
    ++tp->t_rxtshift;
    if (has_tried_enough(tp)) return time_out(tp);

    ++stats.retransmission_timeouts;
    // The limits apply to the base interval, before the back-off: at shift 3 the wait is eight
    // times the clamped base.
    tp->t_rxtcnt = tp->t_rxtcur =
        std::clamp(base_interval(tp), kShortestInterval, kLongestInterval) *
        kBackOff[std::min(tp->t_rxtshift, kMostRetransmissions)];
    // Cleared after the interval is computed, so the fourth time-out in a row still uses the old
    // estimate and the fifth is the first without it.
    if (tp->t_rxtshift > kLastShiftWithEstimate) tp->t_srtt = tp->t_rttvar = 0;
    // Sending starts again at the oldest unacknowledged byte.
    tp->snd_nxt = tp->holes.sent_up_to = tp->snd_una;
    tp->t_flags &= ~kFillsHoles;
    // Stops the running round-trip measurement: an acknowledgment could belong to either the first
    // or the repeated segment.
    tp->t_rtt = 0;
    tp->t_dupacks = 0;
    if (!tp->so->has(sock::kSkipsSlowStart)) restart_slowly(tp);
    if (tp->snd_wnd == 0 && tp->so->so_snd.sb_cc != 0) tp->t_rxtcnt = 0;  // probes take over
    MSG(kMsgMedium, "TCP: ReXMT Timer Expired Sending out RE_Transmit Packet\n");
    tcp_output(tp);
}

void fast_step(tcpcb* tp) {
    if (tp->is(kWaitsForBuffer)) tcp_output(tp);
    send_delayed_ack(tp);
    if (has_expired(tp)) return time_out(tp);
    if (tp->t_rxtcnt == 0) return;
    // The minimum keeps the unsigned count from wrapping: 500 goes to 308, 116 and 0, and only the
    // step that reaches 0 retransmits.
    tp->t_rxtcnt -= std::min<std::uint64_t>(tp->t_rxtcnt, kFastTicks);
    if (tp->t_rxtcnt == 0) retransmit(tp);
}

// In place of that step, while nobody needs it.
void dozing_step(tcpcb* tp) {
    // Never counts to 0, which would turn the timer off without a retransmission: 500 stops at 116
    // and fast_step() does the rest. Other connections are not charged, as their timers may have
    // been started during the sleep.
    if (has_silent_peer(tp) && tp->t_rxtcnt > kFastTicks) tp->t_rxtcnt -= kFastTicks;
}

// ---- Every 500 ms

// Nobody can end a connection whose socket is closed, so a peer that answers the probes and takes
// nothing would decide how long the others go without packet buffers.
bool is_in_the_way(const tcpcb* tp) {
    return tp->so->is(sock::kNoDescriptor) && tp->stalled >= tcp_maxidle &&
           pk_free_count() <= net::left_by::kBusySender;
}

void probe_window(tcpcb* tp) {
    if (tp->so->so_snd.sb_cc == 0) return;
    ++stats.persist_timeouts;
    tp->stalled += kPersistTime;
    // Unless t_tmrfires is reset in between, five probes go out, the last followed by a wait of 16
    // * kPersistTime, and the sixth expiry ends the connection.
    if (++tp->t_tmrfires >= kMostSilentProbes || is_in_the_way(tp)) {
        MSG(kMsgHigh, "TCP:Reached max Limit of Zero Window Probes Dropping Connection\n");
        return time_out(tp);
    }
    tp->t_timer[kPersist] = kPersistTime << (tp->t_tmrfires - 1);  // ever longer while it is silent
    // Unanswered probes count like time-outs, so has_silent_peer() holds after three of them,
    // starting from 0.
    tp->t_rxtshift = std::min(tp->t_rxtshift + 1, kMostRetransmissions);
    MSG(kMsgMedium, "TCP:Sending out TCP Persist Message\n");
    // Set for this one call, so that output sends despite the closed window.
    tp->t_force = true;
    tcp_output(tp);
    tp->t_force = false;
}

void keep_alive(tcpcb* tp) {
    // Before the connection is synchronized, this timer limits how long setting it up may take.
    if (!tp->synchronized()) return time_out(tp);
    // No probe is due, but the timer is restarted so that the question is asked again later.
    if (!tp->so->has(sock::kKeepsAlive) || tp->t_state > State::kCloseWait) {
        tp->t_timer[kKeep] = tp->idle_time();
        return;
    }
    const std::uint32_t limit =
        tp->idle_time() + (tp->keep_idle != 0 ? tp->idle_limit() : tcp_maxidle);
    if (tp->t_idle >= limit) {
        MSG(kMsgHigh, "TCP: Max Keep Alive Timer Expired Dropping Connection \n");
        return time_out(tp);
    }
    ++stats.keepalive_probes;
    send_keepalive(tp);
    tp->t_timer[kKeep] = tp->probe_interval();
}

void end_waiting(tcpcb* tp) {
    // Outside kTimeWait the timer only polls: the connection stays until it has been idle for
    // longer than idle_limit().
    if (tp->t_state != State::kTimeWait && tp->t_idle <= tp->idle_limit()) {
        tp->t_timer[kTwoLifetimes] = tp->probe_interval();
        return;
    }
    MSG(kMsgLow, "TCP: 2MSL Timer Fired Dropping Connection\n");
    tcp_close(tp);
}

// A socket with an upcall is not read by receives: it is offered what has gathered.
void offer_to_tls(net_sock* so) {
    net_pkt* packet = m_unwrap(sbtake(&so->so_rcv));
    // On 0 the upcall has kept the packet. Otherwise it is still ours and goes back into the
    // emptied buffer, or is freed if the socket is gone or no mbuf can be had. The upcall may end
    // the connection, hence the checks of so_pcb.
    if (so->so_ssl(so, packet, 0) == 0) {
        if (so->so_pcb != nullptr) tcp_output(control_of(so));
    } else if (mbuf* kept = so->so_freed ? nullptr : m_wrap(MT_RXDATA, packet)) {
        sbappend(&so->so_rcv, kept);
    } else {
        pk_free(packet);
        if (so->so_pcb != nullptr) tcp_drop(control_of(so), sock::kNoBuffers);
    }
}

bool has_address(const net_if& iface, sock::Family family) {
    if (family == sock::kInet) return iface.address != 0;
    const std::span own(&iface.ipv6.addresses[net::kGlobalSlot],
                        net::kRouterSlot - net::kGlobalSlot);
    return std::ranges::any_of(own, [](const ip6_inaddr* record) {
        return record != nullptr && !sock::Address::v6(record->address).any();
    });
}

// Nothing comes to the address of a data call that has ended. Once the next call has brought
// another one, who only waits for data learns of it, too. A closed connection that only waits for
// the peer's FIN doesn't need the next call.
void look_for_own_address(tcpcb* tp) {
    std::uint32_t& left = tp->t_timer[kCutOff];
    if (sock::interface_with(tp->local.address) != nullptr) {
        left = 0;
    } else if (tp->t_timer[kTwoLifetimes] != 0 ||
               (tp->iface != nullptr && has_address(*tp->iface, tp->local.address.family))) {
        // Runs at each slow step, so a running countdown may be shortened but never restarted.
        left = left != 0 ? std::min(left, kReplacedTime) : kReplacedTime;
    }
}

void timer_expired(tcpcb* tp, Timer timer) {
    switch (timer) {
        case kPersist:
            return probe_window(tp);
        case kKeep:
            return keep_alive(tp);
        case kTwoLifetimes:
            return end_waiting(tp);
        case kCutOff:
            return time_out(tp);
        default:
            MSG(kMsgHigh, "TCP: TCPT_LINGER Timer Expired Dropping Connection\n");
            return time_out(tp);
    }
}

void slow_step(tcpcb* tp) {
    net_sock* so = tp->so;
    ++tp->t_idle;
    look_for_own_address(tp);
    for (const Timer timer : {kPersist, kKeep, kTwoLifetimes, kLingering, kCutOff}) {
        // An expired timer may have closed the connection, and tp must not be read after that.
        if (so->so_pcb == nullptr) break;
        if (tp->t_timer[timer] != 0 && --tp->t_timer[timer] == 0) timer_expired(tp, timer);
    }
    if (so->so_ssl != nullptr && so->so_rcv.sb_cc != 0) offer_to_tls(so);
    if (so->so_pcb != nullptr && tp->t_state > State::kEstablished) tell_tls_of_fin(so);
}

// ---- The task

// A task that comes late makes up for it, but for no more than a second.
void catch_up(bool with_fast_steps) {
    const std::uint64_t now = net::long_ticks();
    // After a gap of more than a second the missed steps are dropped altogether, and the first
    // call after a reset runs none.
    if (!g_timed_up_to || now - *g_timed_up_to > net::kTicksPerSecond) g_timed_up_to = now;
    // Advances by whole steps so that the remainder carries over: 500 ticks make two steps and
    // leave 116 for the next call.
    for (; now - *g_timed_up_to >= kFastTicks; *g_timed_up_to += kFastTicks) {
        for_each_timed(with_fast_steps ? fast_step : dozing_step);
        if (++g_fast_count % kFastPerSlow == 0) for_each_timed(slow_step);
    }
}

// Connections that only stand open, or have a silent peer, wake the processor twice a second, not a
// hundred times.
void doze() {
    // Stops one step short of the slow one: at a count of 0 it sleeps through 49 steps, and the
    // next tcp_tick() runs the fiftieth in full.
    const std::uint32_t steps = kFastPerSlow - g_fast_count % kFastPerSlow - 1;
    if (steps == 0) return;
    g_dozes = true;
    {
        // Its scope ends before g_dozes is written, so the flag changes under the lock again.
        const net::Unlocked unlocked;
        net_sig_wait(net::signal_of(net::Signal::kTcpTick), steps * kFastTicks);
    }
    g_dozes = false;
    catch_up(false);
}

}  // namespace

void watch(const tcpcb* tp) {
    // Clearing the flag here means that further calls during the same sleep send no second signal.
    if (needs_fast_timer(tp) && std::exchange(g_dozes, false)) net::wake(net::Signal::kTcpTick);
}

void extend_expiry(tcpcb* tp) {
    const std::uint64_t now = net::long_ticks();
    tp->expire = now + std::uint64_t{tp->t_ot} * net::kTicksPerSecond;
    MSG(kMsgLow, "updating expire timer -expire= %lu   cticks=%lu",
        static_cast<unsigned long>(tp->expire), static_cast<unsigned long>(now));
}

}  // namespace tcp

int tcp_start(const net::TcpSettings& settings) {
    tcp::segment_lifetime = settings.segment_lifetime;
    // Bound by position: reordering the members of settings.parameters would silently swap these
    // values.
    const auto& [algorithm, shortest, longest, most_connections] = settings.parameters;
    tcp::mib = {};
    tcp::mib.tcpRtoAlgorithm = algorithm;
    tcp::mib.tcpRtoMin = shortest;
    tcp::mib.tcpRtoMax = longest;
    tcp::mib.tcpMaxConn = most_connections;
    return 0;
}

bool tcp_tick() {
    using namespace tcp;
    const net::Locked locked;
    catch_up(true);
    if (!any_connection(is_timed)) {
        // Forgets the time, so that the idle stretch isn't made up for when a connection appears.
        g_timed_up_to.reset();
        return false;
    }
    if (!any_connection(needs_fast_timer)) doze();
    return true;
}
