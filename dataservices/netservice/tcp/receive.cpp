// Received data on its way to the socket: in order, without the urgent byte, through the TLS layer.
#include <algorithm>
#include <utility>

#include "dataservices/netservice/tcp/control.h"

namespace tcp {
namespace {

constexpr std::uint32_t kFarthestMark = 16384;
constexpr unsigned kMostEarly = 160;  // a window of single bytes with holes would be thousands

// The offset must lie inside the chain. Only the mbuf that holds the byte changes: what follows it
// there moves up one place. Of "c!d" with offset 1, '!' goes to t_iobc and "cd" stays.
void tcp_pulloutofband(tcpcb* tp, mbuf* data, std::uint32_t offset) {
    while (offset >= data->m_len) offset -= std::exchange(data, data->m_next)->m_len;
    const auto rest = data->bytes().subspan(offset);
    tp->t_iobc = rest.front();
    tp->t_oobflags = Urgent::kHave;
    std::shift_left(rest.begin(), rest.end(), 1);
    --data->m_len;
}

mbuf* take_first(Early** link) {
    Early* first = std::exchange(*link, (*link)->next);
    mbuf* data = first->data;
    net_free(first);
    return data;
}

bool holds_most(const Early* early) {
    unsigned count = 0;
    for (; early != nullptr; early = early->next) ++count;
    return count >= kMostEarly;
}

// What is already held wins over the front of the new data; the new data over what follows it.
void keep_for_later(tcpcb* tp, Range range, mbuf* data) {
    Early** link = &tp->early;
    for (; *link != nullptr && (*link)->range.start <= range.start; link = &(*link)->next) {
        const std::int32_t overlap = (*link)->range.end - range.start;
        if (overlap <= 0) continue;
        if (overlap >= std::int32_t(range.size())) {
            ++stats.duplicates;
            return m_freem(data);
        }
        m_trim_head(data, overlap);
        range.start += overlap;
    }
    // Allocated before any covered piece is freed, so a failure loses only the new data and leaves
    // the list as it was.
    auto* added = static_cast<Early*>(net_calloc(sizeof(Early)));
    if (added == nullptr) return m_freem(data);

    while (*link != nullptr && (*link)->range.end <= range.end) m_freem(take_first(link));
    // New data 2..9 against held pieces 3..5 and 8..11: the first has just been freed, the second
    // is cut to 9..11.
    if (*link != nullptr && (*link)->range.start < range.end) {
        m_trim_head((*link)->data, range.end - (*link)->range.start);
        (*link)->range.start = range.end;
    }
    *added = {*link, range, data};
    *link = added;
}

}  // namespace

std::uint32_t receive_space(const tcpcb* tp) {
    const net_sock* so = tp->so;
    const std::uint32_t space =
        sock::tls.tcp_space != nullptr ? sock::tls.tcp_space(so) : so->so_rcv.space();
    return std::min(space, kLargestWindow);
}

void deliver(tcpcb* tp, mbuf* data) {
    net_sock* so = tp->so;
    const Seq start = tp->rcv_nxt;
    // Counted before the urgent byte is taken out, because that byte has a sequence number too.
    tp->rcv_nxt += m_length(data);
    stats.bytes_received += tp->rcv_nxt - start;
    if (tp->t_oobflags == Urgent::kAnnounced && tp->rcv_up <= tp->rcv_nxt) {
        tp->t_oobflags = Urgent::kNone;
        if (!so->has(sock::kUrgentInline)) tcp_pulloutofband(tp, data, tp->rcv_up - start - 1);
    }
    // Keeps the mark from falling behind rcv_nxt, so note_urgent refuses one that lies in data
    // already delivered.
    tp->rcv_up = std::max(tp->rcv_up, tp->rcv_nxt);

    if (so->is(sock::kCannotReceive)) return m_freem(data);
    if (sock::tls.tcp_receive != nullptr) {
        sock::tls.tcp_receive(so, data);
    } else {
        sbappend(&so->so_rcv, data);
    }
    sowakeup(so, &so->so_rcv);
}

void reassemble(tcpcb* tp, Seq seq, mbuf* data) {
    const net_sock* so = tp->so;
    if (seq != tp->rcv_nxt) {
        ++stats.out_of_order;
        // The limit applies only out of order: data at rcv_nxt closes the first hole and gets in
        // even when the list is full.
        if (holds_most(tp->early)) return m_freem(data);
        tp->last_early = seq;
    }
    // Data at rcv_nxt takes this way too, since held pieces may overlap it.
    keep_for_later(tp, {seq, seq + m_length(data)}, data);

    mbuf* ready = nullptr;
    for (Seq next = tp->rcv_nxt; tp->early != nullptr && tp->early->range.start == next;) {
        // Read first, because take_first frees the piece.
        next = tp->early->range.end;
        ready = m_prepend(ready, take_first(&tp->early));
    }
    if (tp->early != nullptr && so->has(sock::kAcksSelectively)) tp->t_flags |= kBlocksDue;
    if (ready != nullptr) deliver(tp, ready);
}

void note_urgent(tcpcb* tp, Seq end) {
    net_sock* so = tp->so;
    if (end <= tp->rcv_up) return;
    // Counted from the oldest unread byte. With nothing unread, rcv_nxt 1 and end 5 this is 4, so
    // three bytes stand before the urgent one.
    const std::uint32_t mark_end = so->so_rcv.sb_cc + (end - tp->rcv_nxt);
    if (mark_end > kFarthestMark) return;
    tp->rcv_up = end;
    tp->t_oobflags = Urgent::kAnnounced;
    so->so_oobmark = mark_end - 1;
    // A mark of 0 also stands for no mark at all; the flag tells the two apart.
    if (so->so_oobmark == 0) so->so_state |= sock::kAtMark;
    soerror(so, sock::kOutOfBandArrived);
}

void report_blocks(const tcpcb* tp, Options& options) {
    for (const Early* early = tp->early; early != nullptr;) {
        Range block = early->range;
        while ((early = early->next) != nullptr && early->range.start == block.end) {
            block.end = early->range.end;
        }
        const bool is_newest = block.start <= tp->last_early && tp->last_early < block.end;
        if (options.block_count < Options::kMostBlocks) {
            ++options.block_count;
        } else if (!is_newest) {
            continue;
        }
        // Once the option is full, the newest block overwrites the last one. It then moves to the
        // front: with 3..5 and 8..11 held and last_early 8, 8..11 comes first.
        Range& last = options.blocks[options.block_count - 1];
        last = block;
        if (is_newest) std::swap(last, options.blocks[0]);
    }
}

void drop_early(tcpcb* tp) {
    while (tp->early != nullptr) m_freem(take_first(&tp->early));
}

}  // namespace tcp
