#include "dataservices/netservice/ssl/layer/spares.h"

#include <utility>

#include "dataservices/netservice/port/port.h"

namespace ssl {
namespace {

constexpr std::uint32_t kLeastFreeBytes = 1460;

std::uint32_t g_held_total;  // the sizes of all spare packets; under the SSL lock

std::uint32_t room_from(const mbuf* record) {
    std::uint32_t room = 0;
    for (; record != nullptr; record = record->m_next) room += m_room(record);
    return room;
}

}  // namespace

void Records::append(mbuf* record) {
    record->m_next = nullptr;
    (head_ != nullptr ? tail_->m_next : head_) = record;
    tail_ = record;
}

mbuf* Records::take_first() {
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
        mbuf* record = queue_.first();
        if (record == nullptr) return false;
        record->m_len += kit.take_plaintext({record->m_data + record->m_len, m_room(record)});
        if (m_room(record) == 0) out.append(queue_.take_first());
    }
    return true;
}

void Spares::settle(std::uint32_t unprocessed, Records& out) {
    const mbuf* first = queue_.first();
    if (first != nullptr && first->m_len != 0 && room_from(first->m_next) >= unprocessed) {
        out.append(queue_.take_first());
    }
    std::uint32_t room = 0;
    mbuf* rest = queue_.take_all();
    while (rest != nullptr && room < unprocessed) {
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
    std::uint32_t buffer_bytes = 0;
    for (const mbuf* record = queue_.first(); record != nullptr; record = record->m_next) {
        held_bytes_ += record->m_len;
        if (record->m_pkt != nullptr) buffer_bytes += record->m_pkt->buffer_size;
    }
    if (buffer_bytes == buffer_bytes_) return;
    const net::Locked locked(net::kSslLock);
    g_held_total += buffer_bytes - std::exchange(buffer_bytes_, buffer_bytes);
}

bool Spares::is_memory_low() {
    std::uint32_t free_bytes = 0;
    for (unsigned i = 0; i < kPacketClasses; ++i) {
        const pk_pool_state pool = pk_pool(i);
        free_bytes += pool.free * pool.size;
    }
    return free_bytes <= g_held_total + kLeastFreeBytes;
}

}  // namespace ssl
