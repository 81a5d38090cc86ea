/*
 * Packets whose ciphertext has been consumed are emptied by recycle() and queued as room for
 * plaintext. fill() lets the kit write into the first of them and hands over each one that gets
 * full; settle() then decides whether a half-filled one goes out too and how much empty room
 * stays. At most the first packet in the queue holds plaintext, and the others are empty.
 */
#include "dataservices/netservice/ssl/layer/spares.h"

#include <algorithm>
#include <utility>

#include "dataservices/netservice/port/shares.h"
#include "platform/packets/packets.h"

namespace ssl {
namespace {

std::uint32_t room_from(const mbuf* record) {
    std::uint32_t room = 0;
    for (; record != nullptr; record = record->m_next) room += m_room(record);
    return room;
}

}  // namespace

void Records::append(mbuf* record) {
    // The record may still link to the rest of its old chain. tail_ is stale once the list has
    // been emptied, so head_ alone tells whether there is a record to link from.
    record->m_next = nullptr;
    (head_ != nullptr ? tail_->m_next : head_) = record;
    tail_ = record;
}

mbuf* Records::take_first() {
    // The list must not be empty here.
    mbuf* record = head_;
    head_ = std::exchange(record->m_next, nullptr);
    return record;
}

mbuf* Records::take_all() { return std::exchange(head_, nullptr); }

void Spares::recycle(mbuf* chain) {
    while (chain != nullptr) {
        mbuf* record = std::exchange(chain, chain->m_next);
        record->m_data = record->m_pkt != nullptr ? record->m_pkt->buffer : record->m_own;
        record->m_len = 0;
        record->m_flags = 0;
        queue_.append(record);
    }
}

bool Spares::fill(tls::Connection& kit, Records& out) {
    while (kit.plaintext_left() != 0) {
        if (queue_.first() == nullptr) {
            // Plaintext beyond the largest packet size is left to the next round of the loop.
            const std::uint32_t size = std::min(kit.plaintext_left(), pk_largest_size());
            mbuf* another = m_getlasting(MT_RXDATA, size, net::left_by::kTlsReader);
            if (another == nullptr) return false;
            queue_.append(another);
        }
        mbuf* record = queue_.first();
        record->m_len += kit.take_plaintext({record->m_data + record->m_len, m_room(record)});
        if (m_room(record) == 0) out.append(queue_.take_first());
    }
    return true;
}

void Spares::settle(std::uint32_t unprocessed, Records& out) {
    const std::uint32_t needed = pk_free_count() <= net::left_by::kTlsReader ? 0 : unprocessed;
    const mbuf* first = queue_.first();
    // With few free packets `needed` is 0, so a half-filled packet always goes out.
    if (first != nullptr && first->m_len != 0 && room_from(first->m_next) >= needed) {
        out.append(queue_.take_first());
    }
    // If 3000 bytes are needed and each packet has room for 1500, two stay and the rest are freed.
    // A half-filled packet that is still first is never among those: it stayed because `needed` is
    // above 0, so the first round keeps it.
    std::uint32_t room = 0;
    mbuf* rest = queue_.take_all();
    while (rest != nullptr && room < needed) {
        room += m_room(rest);
        queue_.append(std::exchange(rest, rest->m_next));
    }
    m_freem(rest);
    note_held(unprocessed);
}

void Spares::flush() {
    m_freem(queue_.take_all());
    note_held(0);
}

void Spares::note_held(std::uint32_t unprocessed) {
    held_bytes_ = unprocessed;
    for (const mbuf* record = queue_.first(); record != nullptr; record = record->m_next)
        held_bytes_ += record->m_len;
}

}  // namespace ssl
