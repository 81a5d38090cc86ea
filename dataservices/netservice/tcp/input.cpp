// A received segment, step by step as RFC 793 has them.
#include <algorithm>
#include <utility>

#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

using enum State;

void read_syn(tcpcb* tp, const Header& header) {
    const Options& options = header.options;
    if (options.segment_size != 0)
        tp->t_maxseg = std::min<std::uint32_t>(options.segment_size, tcp_mss(tp));
    if (options.window_shift && tp->so->has(sock::kScalesWindow)) {
        tp->t_flags |= kPeerScales;
        tp->snd_scale = *options.window_shift;
    }
    if (options.permits_blocks && tp->so->has(sock::kAcksSelectively))
        tp->t_flags |= kPeerTakesBlocks;

    // Data on a SYN is not acknowledged, so the peer sends it again.
    tp->irs = tp->snd_wl1 = header.seq;
    tp->rcv_nxt = tp->rcv_adv = tp->rcv_up = tp->last_ack_sent = header.seq + 1;
    tp->snd_wnd = tp->max_sndwnd = header.window;
    tp->t_flags |= kAckNow;
}

// Who begins connections and says no more must not keep others out. The oldest such beginning ends
// when our answer is due for the third time: on a slow network the first repetition crosses with
// what the peer says.
bool end_silent_beginning(const tcpcb* listening) {
    const net_sock* const oldest = listening->so->so_q0;
    if (oldest == listening->so || control_of(oldest)->t_rxtshift < 2) return false;
    tcp_drop(control_of(oldest), 0);
    return true;
}

void accept_syn(tcpcb* listening, const Header& header, std::uint32_t length, Seq earliest) {
    if (header.has(kRst)) return;
    if (header.has(kAck)) return tcp_respond(header, length);
    const sock::Address& peer = header.source.address;
    if (!header.has(kSyn) || header.source.port == 0 || peer.any() || peer.multicast() ||
        peer.limited_broadcast() ||
        (peer.family == sock::kInet && net_if_is_bcast_addr(peer.four()))) {
        return;
    }
    net_sock* so = sonewconn(listening->so);
    if (so == nullptr && end_silent_beginning(listening)) so = sonewconn(listening->so);
    if (so == nullptr) {
        ++stats.backlog_full;
        return;
    }
    tcpcb* tp = control_of(so);
    tp->local = header.destination;
    tp->foreign = header.source;
    tp->t_state = kSynReceived;
    begin_sending(tp, earliest + net::random_word());
    read_syn(tp, header);
    ++mib.tcpPassiveOpens;
    tcp_output(tp);
}

// One segment for one connection. Each step says whether the next is to follow; after one that
// says no, the control block may be gone.
class Input {
  public:
    Input(tcpcb* tp, const Header& header, net::Packet packet, std::uint32_t data_offset)
        : hold_(tp->so),
          so_(tp->so),
          tp_(tp),
          header_(header),
          packet_(std::move(packet)),
          data_offset_(data_offset),
          length_(packet_->total_length - data_offset),
          window_(header.has(kSyn) ? header.window : header.window << tp->snd_scale) {}

    void run() {
        note_life();
        if (tp_->t_state == kSynSent) return answer_to_syn();
        if (tp_->is(kPeerTakesBlocks) && header_.has(kAck) && header_.options.block_count != 0) {
            note_blocks(tp_, header_);
        } else if (predict()) {
            return;
        }
        if (trim_front() && check_closed() && trim_back() && check_controls() && check_ack()) {
            update_window();
            if (take_data() && take_fin()) finish();
        }
    }

  private:
    bool alive() const { return so_->so_pcb == tp_; }

    void note_life() {
        tp_->t_idle = 0;
        tp_->t_tmrfires = 0;
        if (!tp_->synchronized()) return;
        tp_->t_timer[kKeep] = tp_->idle_time();
        if (tp_->expire != 0 && !(header_.has(kSyn) && header_.has(kAck))) extend_expiry(tp_);
    }

    void establish() {
        tp_->t_state = kEstablished;
        tp_->t_timer[kKeep] = tp_->idle_time();
        take_ack(tp_, tp_->iss + 1);
        tp_->snd_wl2 = tp_->snd_una;
        ++stats.established;
        soisconnected(so_);
    }

    bool acks_our_syn() const { return header_.ack > tp_->iss && header_.ack <= tp_->snd_max; }

    void answer_to_syn() {
        if (header_.has(kAck) && !acks_our_syn()) return tcp_respond(header_, length_);
        if (header_.has(kRst)) {
            if (header_.has(kAck)) tcp_drop(tp_, sock::kRefused);
            return;
        }
        if (!header_.has(kSyn)) return;
        read_syn(tp_, header_);
        header_.has(kAck) ? establish() : void(tp_->t_state = kSynReceived);
        tcp_output(tp_);
    }

    // ---- The two common cases of a transfer in one direction

    bool predict() {
        if (tp_->t_state != kEstablished || (header_.flags & ~kPsh) != kAck ||
            header_.seq != tp_->rcv_nxt || window_ == 0 || window_ != tp_->snd_wnd ||
            tp_->snd_nxt != tp_->snd_max) {
            return false;
        }
        return length_ == 0 ? predict_ack() : predict_data();
    }

    bool predict_ack() {
        if (!acks_new_data()) return false;
        ++stats.predicted_acks;
        tp_->t_dupacks = 0;
        take_ack(tp_, header_.ack);
        update_window();
        if (so_->so_snd.sb_cc != 0) tcp_output(tp_);
        return true;
    }

    bool predict_data() {
        if (header_.ack != tp_->snd_una || tp_->early != nullptr || tp_->fin ||
            length_ > receive_space(tp_)) {
            return false;
        }
        if (so_->so_ssl != nullptr && length_ == 1 && pk_free_count() < net::left_by::kTlsReader)
            return false;
        ++stats.predicted_data;
        update_window();
        const bool fills_window = tp_->rcv_nxt + length_ >= tp_->rcv_adv;
        if (mbuf* data = take_payload()) {
            acknowledge(header_.has(kPsh) || fills_window);
            deliver(tp_, data);
            if (alive()) finish();
        }
        return true;
    }

    // Before the data is delivered: what the TLS layer sends in answer carries the acknowledgment.
    void acknowledge(bool at_once) {
        const bool two_segments = tp_->rcv_nxt + length_ - tp_->last_ack_sent >= 2 * tp_->t_maxseg;
        if (at_once || two_segments || tp_->t_delack == 0) {
            tp_->t_flags |= kAckNow;
        } else if (!tp_->is(kAckLater)) {
            tp_->t_flags |= kAckLater;
            tp_->delack_left = tp_->t_delack;
            watch(tp_);
        }
    }

    // ---- Cutting the segment to the window

    bool acks_new_data() const { return header_.ack > tp_->snd_una && header_.ack <= tp_->snd_max; }

    bool drop_with_ack() {
        if (header_.has(kRst)) return false;
        // Two half-open ends that a forged SYN has set on each other would answer for ever.
        if (tp_->t_state == kSynReceived && header_.has(kAck) && !acks_our_syn()) {
            tcp_respond(header_, length_);
            return false;
        }
        tp_->t_flags |= kAckNow;
        tcp_output(tp_);
        return false;
    }

    // When both windows are closed, a probe may be the only segment that brings news.
    bool drop_but_take_ack() {
        const bool counts = tp_->synchronized() && header_.has(kAck) && !header_.has(kRst | kSyn);
        if (counts && acks_new_data()) {
            take_ack(tp_, header_.ack);
            if (!follow_ack_of_fin()) return false;
        }
        return drop_with_ack();
    }

    bool trim_front() {
        if (header_.seq >= tp_->rcv_nxt) return true;
        std::uint32_t old = tp_->rcv_nxt.value - header_.seq.value;
        tp_->t_flags |= header_.has(kRst) ? 0 : kAckNow;
        if (header_.has(kSyn)) {
            header_.flags &= ~kSyn;
            cut_front(1);
            if (--old == 0) return true;
        }
        if (old > length_ || (old == length_ && !header_.has(kFin))) {
            ++stats.duplicates;
            if (tp_->t_state == kTimeWait && header_.has(kFin)) enter_time_wait(tp_);
            return length_ <= 1 ? drop_but_take_ack() : drop_with_ack();
        }
        cut_front(old);
        data_offset_ += old;
        length_ -= old;
        return true;
    }

    void cut_front(std::uint32_t count) {
        header_.seq += count;
        header_.urgent -= std::min<std::uint32_t>(header_.urgent, count);
    }

    std::uint32_t rcv_wnd() const {
        return std::max<std::int32_t>(receive_space(tp_), tp_->rcv_adv - tp_->rcv_nxt);
    }

    bool check_closed() {
        const bool is_new_data =
            length_ != 0 && !header_.has(kRst) && header_.seq <= tp_->rcv_nxt + rcv_wnd();
        if (!is_new_data || !so_->is(sock::kNoDescriptor) || tp_->t_state <= kCloseWait)
            return true;
        ++stats.after_close;
        tcp_close(tp_);
        tcp_respond(header_, length_);
        return false;
    }

    bool trim_back() {
        const std::uint32_t ahead = header_.seq - tp_->rcv_nxt;
        const std::uint32_t window = rcv_wnd();
        if (ahead + length_ <= window) return true;
        ++stats.beyond_window;
        if (ahead >= window) return drop_but_take_ack();
        net_pkt_trim_tail(packet_.get(), ahead + length_ - window);
        length_ = window - ahead;
        header_.flags &= ~(kPsh | kFin);
        tp_->t_flags |= kAckNow;
        return true;
    }

    // ---- Controls and acknowledgment

    bool check_controls() {
        if (header_.has(kRst)) {
            reset();
            return false;
        }
        if (header_.has(kSyn)) {
            tcp_drop(tp_, sock::kReset);
            return false;
        }
        if (!header_.has(kAck) && tp_->is(kAckNow)) return drop_with_ack();
        return header_.has(kAck);
    }

    void reset() {
        const State state = tp_->t_state;
        if (state != kClosing && state != kLastAck && state != kTimeWait) {
            ++stats.dropped;
            soerror(so_, state == kSynReceived ? sock::kRefused : sock::kReset);
        }
        tcp_close(tp_);
        tell_tls(so_, sock::kEventReset);
    }

    bool check_ack() {
        if (tp_->t_state == kSynReceived) {
            if (!acks_our_syn()) {
                tcp_respond(header_, length_);
                return false;
            }
            establish();
            return true;
        }
        if (header_.ack > tp_->snd_max) {
            ++stats.acks_too_high;
            return drop_with_ack();
        }
        if (acks_new_data()) {
            tp_->t_dupacks = 0;
            take_ack(tp_, header_.ack);
            may_send_ = true;
            return follow_ack_of_fin();
        }
        const bool duplicate = length_ == 0 && !header_.has(kFin) && header_.ack == tp_->snd_una &&
                               window_ == tp_->snd_wnd && tp_->snd_una != tp_->snd_max &&
                               tp_->t_timer[kPersist] == 0;
        duplicate ? count_duplicate_ack(tp_) : void(tp_->t_dupacks = 0);
        return true;
    }

    bool follow_ack_of_fin() {
        if (!tp_->is(kFinSent) || tp_->snd_una != tp_->snd_max) return true;
        switch (tp_->t_state) {
            case kFinWait1:
                tp_->t_state = kFinWait2;
                if (so_->is(sock::kCannotReceive)) await_fin(tp_);
                return true;
            case kClosing:
                enter_time_wait(tp_);
                return true;
            case kLastAck:
                tcp_close(tp_);
                return false;
            default:
                return true;
        }
    }

    void update_window() {
        const bool is_newer = tp_->snd_wl1 < header_.seq ||
                              (tp_->snd_wl1 == header_.seq &&
                               (tp_->snd_wl2 < header_.ack ||
                                (tp_->snd_wl2 == header_.ack && window_ > tp_->snd_wnd)));
        if (!is_newer || header_.ack != tp_->snd_una) return;
        if (window_ != tp_->snd_wnd) {
            may_send_ = true;
            if (length_ == 0 && tp_->snd_wl2 == header_.ack) ++stats.window_updates;
        }
        tp_->snd_wnd = window_;
        tp_->snd_wl1 = header_.seq;
        tp_->snd_wl2 = header_.ack;
        tp_->max_sndwnd = std::max(tp_->max_sndwnd, window_);
    }

    // ---- Data

    // Null when it must be dropped for want of memory.
    mbuf* take_payload() {
        net_pkt* kept = sock::to_be_kept(so_->so_rcv, packet_.get());
        if (kept != nullptr && kept != packet_.get()) packet_.reset(kept);
        mbuf* data = kept != nullptr ? m_wrap(MT_RXDATA, kept) : nullptr;
        if (data == nullptr) {
            ++stats.refused_for_buffers;
            return nullptr;
        }
        packet_.release();
        m_trim_head(data, data_offset_);
        so_->so_arrived += length_;
        return data;
    }

    bool take_data() {
        if (tp_->has_received_fin()) return true;
        if (header_.has(kUrg) && header_.urgent != 0)
            note_urgent(tp_, header_.seq + header_.urgent);
        if (header_.has(kFin)) {
            tp_->fin = header_.seq + length_;
            tp_->t_flags |= kAckNow;
        }
        const bool in_order = header_.seq == tp_->rcv_nxt;
        mbuf* data = length_ != 0 ? take_payload() : nullptr;
        if (data == nullptr) return true;

        if (in_order && tp_->early == nullptr) {
            const std::int32_t opening = tp_->rcv_nxt + receive_space(tp_) - tp_->rcv_adv;
            acknowledge(opening >= 2 * tp_->t_maxseg || tp_->t_state != kEstablished);
            deliver(tp_, data);
        } else {
            tp_->t_flags |= kAckNow;
            reassemble(tp_, header_.seq, data);
        }
        return alive();
    }

    bool take_fin() {
        if (tp_->fin != tp_->rcv_nxt) return true;
        tp_->fin.reset();
        tp_->rcv_nxt += 1;
        tp_->t_flags |= kAckNow;
        drop_early(tp_);
        socantrcvmore(so_);
        if (tp_->t_state == kFinWait2) {
            enter_time_wait(tp_);
        } else {
            tp_->t_state = tp_->t_state == kFinWait1 ? kClosing : kCloseWait;
        }
        tell_tls_of_fin(so_);
        return alive();
    }

    void finish() {
        if (may_send_ || tp_->is(kAckNow | kFillsHoles)) tcp_output(tp_);
    }

    const sock::Hold hold_;
    net_sock* const so_;
    tcpcb* const tp_;
    Header header_;
    net::Packet packet_;
    std::uint32_t data_offset_, length_;
    const std::uint32_t window_;
    bool may_send_ = false;
};

bool reopens(const tcpcb* tp, const Header& header) {
    return tp->t_state == kTimeWait && header.has(kSyn) && !header.has(kAck | kRst) &&
           header.seq > tp->rcv_nxt;
}

int input(const sock::Arrival& arrival) {
    net::Packet packet(arrival.packet);
    std::uint32_t size;
    const auto header = read_header(arrival, &size);
    if (!header) return net::kBadArgument;
    if (arrival.destination.multicast() || arrival.is_broadcast()) return net::kDropped;

    const std::uint32_t data_offset = arrival.offset + size;
    const std::uint32_t length = packet->total_length - data_offset;
    tcpcb* tp = find(header->destination, header->source);
    Seq earliest{};
    if (tp != nullptr && reopens(tp, *header)) {
        earliest = tp->rcv_nxt;
        tcp_close(tp);
        tp = find(header->destination, header->source);
    }
    if (tp == nullptr || tp->t_state == kClosed) {
        ++stats.without_connection;
        tcp_respond(*header, length);
    } else if (tp->t_state == kListen) {
        accept_syn(tp, *header, length, earliest);
    } else {
        Input(tp, *header, std::move(packet), data_offset).run();
    }
    return net::kOk;
}

}  // namespace
}  // namespace tcp

int tcp_input(net_pkt* packet) {
    ++tcp::mib.tcpInSegs;
    const auto arrival = sock::Arrival::v4(packet);
    if (sock::checksum(arrival.source, arrival.destination, net::kTcp, packet, arrival.offset) ==
        0) {
        return tcp::input(arrival);
    }
    ++tcp::stats.bad_checksum;
    ++tcp::mib.tcpInErrs;
    pk_free(packet);
    return net::kBadChecksum;
}

int tcp6_input(net_pkt* packet, const net::Ip6Header& header, std::uint32_t offset) {
    ++tcp::mib.tcpInSegs;
    return tcp::input(sock::Arrival::v6(packet, header, offset));
}
