// What to send, and when.
#include <algorithm>
#include <utility>

#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

constexpr std::uint8_t kFlagsOfState[] = {
    kRst | kAck, 0,           kSyn,        kSyn | kAck, kAck, kAck,
    kFin | kAck, kFin | kAck, kFin | kAck, kAck,        kAck,
};
constexpr std::int32_t kWorthAnnouncingPercent = 35;

// The next segment: `length` bytes of the send buffer from `seq` on.
struct Plan {
    Seq seq;
    std::uint32_t length;
    std::uint8_t flags;
    Options options{};

    bool has(std::uint8_t flag) const { return (flags & flag) != 0; }
    Seq end() const { return seq + length + (has(kSyn | kFin) ? 1 : 0); }
};

std::uint32_t buffered(const tcpcb* tp) { return tp->so->so_snd.sb_cc; }
bool is_probing(const tcpcb* tp) { return tp->t_force && tp->t_timer[kPersist] != 0; }

std::uint32_t window_to_announce(const tcpcb* tp) {
    std::uint32_t window = receive_space(tp);
    if (window < tp->so->so_rcv.sb_hiwat / 4 && window < tp->t_maxseg) window = 0;
    return std::max<std::int32_t>(window, tp->rcv_adv - tp->rcv_nxt);
}

// ---- Planning

Plan plan_syn(const tcpcb* tp, std::uint8_t flags) {
    const bool answers = (flags & kAck) != 0;
    Plan plan{tp->iss, 0, flags};
    plan.options.segment_size = tp->t_maxseg;
    plan.options.permits_blocks =
        answers ? tp->is(kPeerTakesBlocks) : tp->so->has(sock::kAcksSelectively);
    if (answers ? tp->is(kPeerScales) : tp->so->has(sock::kScalesWindow)) {
        plan.options.window_shift = 0;  // so the peer may shift its own windows
    }
    return plan;
}

std::optional<Plan> plan_repair(tcpcb* tp) {
    Holes& holes = tp->holes;
    if (!tp->is(kFillsHoles) || pk_free_count() <= net::left_by::kRepair) return std::nullopt;
    while (holes.done < holes.count && holes.ranges[holes.done].start < holes.sent_up_to)
        ++holes.done;
    if (holes.done == holes.count) return std::nullopt;
    const Range hole = holes.ranges[holes.done];
    return Plan{hole.start, hole.size(), kAck};
}

std::uint32_t usable_window(tcpcb* tp) {
    // A multiple of four, unless nothing would be left of it.
    const std::uint32_t allowed = tp->snd_cwnd < 4 ? tp->snd_cwnd : tp->snd_cwnd & ~3u;
    const std::uint32_t window = std::min(tp->snd_wnd, allowed);
    if (tp->t_force && window == 0) return 1;
    if (tp->t_force) {
        tp->t_timer[kPersist] = 0;
        tp->t_rxtshift = 0;
    } else if (tp->snd_wnd == 0 && buffered(tp) != 0 && tp->snd_nxt != tp->snd_una) {
        // The peer has taken back room that was already used: from here on it is probed.
        tp->snd_nxt = tp->snd_una;
        tp->t_rxtcnt = 0;
    }
    return window;
}

bool is_worth_sending(const tcpcb* tp, std::uint32_t offset, std::uint32_t length,
                      std::uint32_t segment) {
    const bool idle = tp->snd_una == tp->snd_max;
    const bool is_all = offset + length == buffered(tp);
    const bool closes = tp->t_state > State::kCloseWait;
    return length > segment / 3 || (is_all && (idle || closes || tp->is(kNoDelay))) ||
           tp->t_force || length >= tp->max_sndwnd / 2 || tp->snd_nxt < tp->snd_max;
}

bool is_window_worth_announcing(const tcpcb* tp, bool has_data) {
    if (tp->has_received_fin()) return false;
    const std::int32_t opening = tp->rcv_nxt + window_to_announce(tp) - tp->rcv_adv;
    const sockbuf& buffer = tp->so->so_rcv;
    const std::int32_t limit = std::min(buffer.sb_hiwat, kLargestWindow);
    return opening > 0 && ((has_data && opening > tp->t_maxseg) ||
                           (buffer.sb_cc == 0 && opening >= 2 * tp->t_maxseg) ||
                           opening * 100 >= kWorthAnnouncingPercent * limit);
}

std::optional<Plan> plan_data(tcpcb* tp, std::uint8_t flags) {
    const std::uint32_t reach = std::min(buffered(tp), usable_window(tp));
    const std::uint32_t offset = tp->snd_nxt - tp->snd_una, segment = present_segment_size(tp);
    Plan plan{tp->snd_nxt, 0, flags};
    if (tp->is(kPeerTakesBlocks) && tp->is(kBlocksDue)) report_blocks(tp, plan.options);

    const bool bursts = offset >= 2u * tp->t_maxseg && pk_free_count() <= net::left_by::kBurst;
    if (reach > offset && !bursts) {
        if (plan.options.size() >= segment) plan.options = {};
        plan.length = std::min(reach - offset, segment - plan.options.size());
    }
    if (offset + plan.length != buffered(tp) || is_probing(tp)) plan.flags &= ~kFin;

    const bool wanted = (plan.length != 0 && is_worth_sending(tp, offset, plan.length, segment)) ||
                        tp->is(kAckNow) || plan.has(kFin) ||
                        (plan.length != 0 && tp->snd_up > tp->snd_nxt) ||
                        is_window_worth_announcing(tp, plan.length != 0);
    if (!wanted) return std::nullopt;
    // A mere acknowledgment with an old number would be taken for a duplicate, and answered.
    if (plan.end() == plan.seq && tp->t_timer[kPersist] == 0) plan.seq = tp->snd_max;
    return plan;
}

std::optional<Plan> plan_next(tcpcb* tp) {
    const std::uint8_t flags = kFlagsOfState[static_cast<unsigned>(tp->t_state)];
    if (tp->synchronized()) return plan_data(tp, flags);
    if ((flags & kSyn) == 0 || (tp->snd_nxt != tp->iss && !tp->is(kAckNow))) return std::nullopt;
    return plan_syn(tp, flags);
}

// ---- Sending

Header header_for(const tcpcb* tp, const Plan& plan) {
    Header header{tp->local, tp->foreign, plan.seq, tp->rcv_nxt, plan.flags};
    header.window = window_to_announce(tp);
    header.options = plan.options;
    if (plan.length != 0 && plan.seq + plan.length == tp->snd_una + buffered(tp))
        header.flags |= kPsh;
    if (tp->snd_up > plan.seq) {
        header.flags |= kUrg;
        header.urgent = std::min<std::uint32_t>(tp->snd_up - plan.seq, UINT16_MAX);
    }
    return header;
}

void count(const tcpcb* tp, const Plan& plan) {
    if (is_probing(tp)) {
        ++stats.window_probes;
    } else if (plan.end() == plan.seq) {
        ++stats.acks_sent;
    } else if (plan.seq < tp->snd_max) {
        ++mib.tcpRetransSegs;
        stats.bytes_sent_again += plan.length;
    } else if (plan.length != 0) {
        ++stats.data_sent;
        stats.bytes_sent += plan.length;
    }
}

// Sends it and notes what the peer now knows. Nothing when no packet buffer was free.
std::optional<int> send(tcpcb* tp, const Plan& plan) {
    const Header header = header_for(tp, plan);
    const auto result =
        transmit(tp->so, header, tp->so->so_snd.sb_mb, plan.seq - tp->snd_una, plan.length);
    if (!result || *result == net::kNoBuffer) tp->snd_cwnd = tp->t_maxseg;
    if (!result) {
        tp->t_flags |= kWaitsForBuffer;
        return std::nullopt;
    }
    count(tp, plan);
    tp->last_ack_sent = tp->rcv_nxt;
    tp->delack_left = tp->t_delack;
    tp->rcv_adv = std::max(tp->rcv_adv, tp->rcv_nxt + header.window);
    tp->t_flags &= ~(kAckNow | kAckLater | kBlocksDue);
    return result;
}

void account(tcpcb* tp, const Plan& plan) {
    if (plan.end() == plan.seq) return;
    if (tp->t_ot != 0 && tp->snd_una == tp->snd_max) extend_expiry(tp);
    if (is_probing(tp)) {
        tp->snd_max = std::max(tp->snd_max, plan.end());
        return;
    }
    if (plan.has(kFin)) tp->t_flags |= kFinSent;
    tp->snd_nxt = plan.end();
    if (tp->snd_nxt > tp->snd_max) {
        if (tp->t_rtt == 0 && plan.seq == tp->snd_max) {
            tp->t_rtt = std::max<std::uint64_t>(net::long_ticks(), 1);
            tp->t_rtseq = plan.seq;
        }
        tp->snd_max = tp->snd_nxt;
    }
    if (tp->t_rxtcnt == 0) tp->t_rxtcnt = tp->t_rxtcur;
    if (std::exchange(tp->t_timer[kPersist], 0) != 0) tp->t_rxtshift = 0;
}

int send_repairs(tcpcb* tp) {
    while (const auto plan = plan_repair(tp)) {
        const auto result = send(tp, *plan);
        if (!result) return net::kNoBuffer;
        ++stats.holes_filled;
        tp->holes.sent_up_to = plan->end();
        tp->t_rtt = 0;
        if (*result != 0) return *result;
    }
    return 0;
}

int send_news(tcpcb* tp) {
    while (const auto plan = plan_next(tp)) {
        const auto result = send(tp, *plan);
        if (!result) return net::kNoBuffer;
        account(tp, *plan);
        if (*result != 0) return *result;
        if (plan->length == 0 || is_probing(tp)) break;
    }
    return 0;
}

}  // namespace

int tcp_output(tcpcb* tp) {
    tp->t_flags &= ~kWaitsForBuffer;
    if (tp->t_state == State::kClosed) {
        if (tp->foreign.port == 0) return 0;
        return send(tp, {tp->snd_max, 0, kFlagsOfState[0]}).value_or(net::kNoBuffer);
    }
    int result = send_repairs(tp);
    if (result == 0) result = send_news(tp);
    if (buffered(tp) != 0 && tp->t_rxtcnt == 0 && tp->t_timer[kPersist] == 0) {
        tp->t_rxtshift = 0;
        tp->t_timer[kPersist] = kPersistTime;
    }
    watch(tp);
    return result;
}

void tcp_respond(const Header& received, std::uint32_t length) {
    const sock::Address& peer = received.source.address;
    if (received.has(kRst) || peer.any() || peer.multicast()) return;
    Header reset{received.destination, received.source};
    if (received.has(kAck)) {
        reset.seq = received.ack;
        reset.flags = kRst;
    } else {
        reset.ack = received.seq + length + received.has(kSyn) + received.has(kFin);
        reset.flags = kRst | kAck;
    }
    transmit(nullptr, reset);
}

void send_keepalive(tcpcb* tp) {
    Header probe{tp->local, tp->foreign, tp->snd_una - 1u, tp->rcv_nxt, kAck};
    probe.window = window_to_announce(tp);
    transmit(tp->so, probe);
}

}  // namespace tcp
