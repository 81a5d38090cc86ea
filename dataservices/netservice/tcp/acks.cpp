// What the peer's acknowledgments teach the sender: what has arrived, what is lost, how long the
// way is and how much it carries.
#include <algorithm>
#include <functional>
#include <utility>

#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

// Works on the sending half of a control block as acknowledgments come in. `take_ack` handles one
// that moves forward: it times the way, frees the acknowledged bytes and widens the congestion
// window. `count_duplicate_ack` handles repeated ones and sends the first missing segment again at
// the third. `note_blocks` turns selective acknowledgments into a list of holes, which `take_ack`
// closes once everything sent before the loss has arrived.
constexpr std::uint8_t kDuplicatesForLoss = 3;
constexpr std::uint32_t kLeastGrowth = 16;

void measure_round_trip(tcpcb* tp) {
    const std::uint64_t now = net::long_ticks();
    // At least 1, since a `t_srtt` of 0 means that nothing has been measured yet.
    const std::uint64_t rtt = now > tp->t_rtt ? now - tp->t_rtt : 1;
    if (tp->t_srtt == 0) {
        tp->t_srtt = 8 * rtt;
        tp->t_rttvar = 2 * rtt;
        tp->t_rxtcur = 3 * rtt;
    } else {
        const std::uint64_t error = std::max(tp->t_srtt, 8 * rtt) - std::min(tp->t_srtt, 8 * rtt);
        tp->t_rttvar = (3 * tp->t_rttvar + error + 3) / 4;
        // The average is held times 8, so a whole `rtt` is an eighth of it: 800 and a new 60 give
        // 700 + 60 = 760, or 95 ticks.
        tp->t_srtt = (7 * tp->t_srtt + 7) / 8 + rtt;
        tp->t_rxtcur = std::max<std::uint64_t>(1, (tp->t_rttvar + 3) / 4) + (tp->t_srtt + 7) / 8;
    }
    tp->t_rxtcur = std::clamp(tp->t_rxtcur, kShortestInterval, kLongestInterval);
    tp->t_flags |= kRoundTripMeasured;
    tp->t_rtt = 0;
    ++stats.round_trips_measured;
}

void widen_congestion_window(tcpcb* tp) {
    const std::uint32_t segment = present_segment_size(tp);
    // Up to the threshold each call adds a segment; above it, about one per full window: with 1460
    // and a window of 14600, 146 bytes.
    const std::uint32_t growth = tp->snd_cwnd <= tp->snd_ssthresh
                                     ? segment
                                     : std::max(kLeastGrowth, segment * segment / tp->snd_cwnd);
    tp->snd_cwnd = std::min(tp->snd_cwnd + growth, kLargestWindow);
}

void add_holes(tcpcb* tp, Range gap) {
    Holes& holes = tp->holes;
    const std::uint32_t segment = present_segment_size(tp);
    // What has been sent again already is left out. A gap from 1000 to 4000 with segments of 1460
    // becomes 1000-2460, 2460-3920 and 3920-4000.
    Seq start = std::max(gap.start, holes.sent_up_to);
    while (start < gap.end && holes.count < Holes::kMost) {
        const Seq end = std::min(gap.end, start + segment);
        holes.ranges[holes.count++] = {std::exchange(start, end), end};
    }
}

}  // namespace

void take_ack(tcpcb* tp, Seq ack) {
    net_sock* so = tp->so;
    // This comes first because the timer below is restarted with the interval it may change.
    if (tp->t_rtt != 0 && ack > tp->t_rtseq) measure_round_trip(tp);
    tp->t_rxtshift = tp->stalled = 0;
    if (ack == tp->snd_max) {
        tp->t_rxtcnt = 0;
    } else if (tp->t_timer[kPersist] == 0) {
        tp->t_rxtcnt = tp->t_rxtcur;
    }

    // A SYN or FIN has a number, but no byte in the buffer.
    const std::uint32_t bytes = std::min<std::uint32_t>(ack - tp->snd_una, so->so_snd.sb_cc);
    // An acknowledgment of a SYN or FIN alone doesn't widen the window.
    if (bytes != 0) widen_congestion_window(tp);
    sbdrop(&so->so_snd, bytes);
    stats.bytes_acknowledged += bytes;
    // The peer's window was counted from the old `snd_una`; its far edge stays where it was.
    tp->snd_wnd -= std::min(tp->snd_wnd, bytes);
    tp->snd_una = ack;
    // After going back to send again, `snd_nxt` may lie below what has now arrived.
    tp->snd_nxt = std::max(tp->snd_nxt, ack);
    tp->snd_up = std::max(tp->snd_up, ack);
    tp->holes.sent_up_to = std::max(tp->holes.sent_up_to, ack);
    if (tp->is(kFillsHoles) && ack >= tp->holes.recovered_at) tp->t_flags &= ~kFillsHoles;
    sowakeup(so, &so->so_snd);
}

void count_duplicate_ack(tcpcb* tp) {
    ++stats.duplicate_acks;
    if (++tp->t_dupacks < kDuplicatesForLoss) return;
    ++stats.fast_retransmissions;
    tp->t_dupacks = 0;
    restart_slowly(tp);
    // An answer to a repeated segment wouldn't show which of the two sendings it belongs to.
    tp->t_rtt = 0;
    tp->t_rxtcnt = 0;
    // Going back to `snd_una` with a window of one segment repeats just the start. Afterwards
    // `snd_nxt` returns, so that the rest isn't sent twice.
    const Seq next = std::exchange(tp->snd_nxt, tp->snd_una);
    tcp_output(tp);
    tp->snd_nxt = std::max(tp->snd_nxt, next);
    if (tp->t_rxtcnt == 0) tp->t_rxtcnt = tp->t_rxtcur;
}

void note_blocks(tcpcb* tp, const Header& header) {
    // Only data is looked for: a FIN is sent again by the timer.
    const Range in_flight{std::max(tp->snd_una, header.ack),
                          std::min(tp->snd_max, tp->snd_una + tp->so->so_snd.sb_cc)};
    if (header.ack - tp->snd_una > tp->snd_max - tp->snd_una) return;
    const auto is_inside = [&](const Range& block) {
        return block.start > in_flight.start && block.start <= in_flight.end &&
               block.end > block.start && block.end <= tp->snd_max;
    };
    auto blocks = header.options.blocks;
    const auto end = std::remove_if(blocks.begin(), blocks.begin() + header.options.block_count,
                                    std::not_fn(is_inside));
    if (end == blocks.begin()) return;
    // Peers report the newest block first, but the gaps are found by walking upwards.
    std::stable_sort(blocks.begin(), end,
                     [](const Range& a, const Range& b) { return a.start < b.start; });

    Holes& holes = tp->holes;
    // A different first block begins a new recovery, which lasts until all that is sent by now is
    // acknowledged.
    if (!tp->is(kFillsHoles) || holes.first_block != blocks[0].start) {
        holes.first_block = blocks[0].start;
        holes.recovered_at = tp->snd_max;
        tp->t_rxtcur = kFirstInterval;
        tp->t_flags |= kFillsHoles;
    }
    holes.count = holes.done = 0;
    Seq covered = in_flight.start;
    for (const Range& block : std::span(blocks.begin(), end)) {
        // The list is made anew each time. With an ack of 1000 and blocks 3000-4000 and 6000-7000,
        // the gaps are 1000-3000 and 4000-6000. What follows the last block may still be on its
        // way, so it is no gap.
        add_holes(tp, {covered, block.start});
        covered = std::max(covered, block.end);
    }
}

void restart_slowly(tcpcb* tp) {
    const std::uint32_t segment = present_segment_size(tp);
    // Half the smaller window in whole segments: 14600 with segments of 1460 gives 5, so a
    // threshold of 7300.
    const std::uint32_t segments = std::min(tp->snd_wnd, tp->snd_cwnd) / 2 / segment;
    tp->snd_ssthresh = std::max(segments, 2u) * segment;
    tp->snd_cwnd = segment;
}

}  // namespace tcp
