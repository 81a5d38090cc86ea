/*
 * Puts the fragments of a datagram in order as they arrive, in a list of pieces without gaps in
 * their own data. Fragments::add takes each one over, cuts away what overlaps and links in the
 * rest, while held_ counts the bytes in the list. Once that equals the total known from the last
 * fragment, take_all joins the pieces into one chain.
 */
#include "dataservices/netservice/port/fragments.h"

#include <algorithm>

#include "dataservices/netservice/port/shares.h"

namespace net {
namespace {

constexpr std::uint32_t kQuickMs = 200;

std::uint32_t end_of(const net_pkt* piece) { return piece->tag + piece->total_length; }

net_pkt* cut_front(net_pkt* piece, std::uint32_t count) {
    // Comes before the cut, which may free this buffer and hands the tag on to the next.
    piece->tag += count;
    return net_pkt_trim_head(piece, static_cast<int>(count));
}

}  // namespace

std::uint32_t buffers_to_leave(std::uint32_t expiry) {
    // With an expiry 2000 ms after the start, this is due 200 ms after the start.
    const bool is_slow = is_due(expiry - ticks_of_ms(kReassemblyMs - kQuickMs), net_cticks());
    return is_slow ? left_by::kSlowFragments : left_by::kFragments;
}

bool Fragments::add(net_pkt* data, std::uint32_t offset, bool is_last, Prefer prefer) {
    // Owns the data from here on, so each early return frees it.
    Packet piece(data);
    piece->tag = offset;
    const std::uint32_t end = end_of(data);
    furthest_ = std::max(furthest_, end);
    if (is_last && total_.value_or(end) != end) return false;
    if (is_last) total_ = end;
    // Also catches a last fragment that ends before data seen earlier.
    if (furthest_ > total_.value_or(furthest_)) return false;
    if (end == offset) return true;

    net_pkt** link = &first_;
    while (*link != nullptr && end_of(*link) <= offset) link = &(*link)->next;
    if (*link != nullptr && (*link)->tag <= offset) {
        if (end_of(*link) >= end) return true;  // nothing new
        // Here the held bytes stay whatever prefer says. With 0 to 100 held, a piece from 80 to
        // 200 shrinks to 100 to 200.
        piece.reset(cut_front(piece.release(), end_of(*link) - offset));
        link = &(*link)->next;
    }
    while (*link != nullptr && end_of(*link) <= end) pk_free(unlink(link));

    if (*link != nullptr && (*link)->tag < end) {
        // With 60 to 160 held, a new piece from 0 to 100 overlaps by 40. It either shrinks to 0 to
        // 60, or the held one to 100 to 160.
        const std::uint32_t overlap = end - (*link)->tag;
        if (prefer == Prefer::kHeld) {
            net_pkt_trim_tail(piece.get(), static_cast<int>(overlap));
            // Happens when held pieces meet inside the new one, as 0 to 100 and 100 to 200 do for
            // 50 to 150.
            if (piece->total_length == 0) return true;
        } else {
            net_pkt* rest = cut_front(unlink(link), overlap);
            rest->next = *link;
            *link = rest;
            // unlink took off the full length, so only the rest is added again.
            held_ += rest->total_length;
        }
    }
    held_ += piece->total_length;
    piece->next = *link;
    *link = piece.release();
    return true;
}

std::uint32_t Fragments::count() const {
    std::uint32_t pieces = 0;
    for (const net_pkt* piece = first_; piece != nullptr; piece = piece->next) ++pieces;
    return pieces;
}

std::uint32_t Fragments::buffer_bytes() const {
    std::uint32_t bytes = 0;
    for (const net_pkt* piece = first_; piece != nullptr; piece = piece->next) {
        bytes += piece->buffer_size;
    }
    return bytes;
}

net_pkt* Fragments::take_all() {
    // There must be a piece, as unlink doesn't check; is_complete makes sure of that.
    net_pkt* whole = unlink(&first_);
    while (first_ != nullptr) append(whole, unlink(&first_));
    clear();
    return whole;
}

net_pkt* Fragments::take_first() {
    return first_ != nullptr && first_->tag == 0 ? unlink(&first_) : nullptr;
}

void Fragments::clear() {
    while (first_ != nullptr) pk_free(unlink(&first_));
    *this = {};
}

net_pkt* Fragments::unlink(net_pkt** link) {
    net_pkt* piece = *link;
    *link = piece->next;
    piece->next = nullptr;
    // Relies on the piece's length being the same as when it was linked in.
    held_ -= piece->total_length;
    return piece;
}

}  // namespace net
