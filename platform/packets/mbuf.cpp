/*
 * Turns packets into chains of small records and back, and edits the bytes those chains show.
 * m_wrap takes a packet's buffers apart so that a record holds a single one, and m_unwrap joins
 * them again. In between, the record's m_data and m_len count: cutting and appending move those
 * two and leave the packet's own fields behind until m_unwrap writes them back.
 */
#include "platform/packets/mbuf.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "platform/packets/packets.h"

namespace {

mbuf* in_packet(mbuf_type type, net_pkt* given) {
    // Holds the packet from here on, so it is freed on return unless a record has taken it over.
    net::Packet packet(given);
    mbuf* record = packet != nullptr ? m_wrap(type, packet.get()) : nullptr;
    if (record != nullptr) packet.release();
    return record;
}

}  // namespace

mbuf* m_get(mbuf_type type) {
    mbuf* record = new (std::nothrow) mbuf(m_view(type, nullptr, 0));
    if (record != nullptr) record->m_data = record->m_own;
    return record;
}

// Above the largest size pk_alloc would give a chain, so the answer is null instead and the result
// is one record.
mbuf* m_getwithdata(mbuf_type type, std::uint32_t size) {
    return in_packet(type, size <= pk_largest_size() ? pk_alloc(size) : nullptr);
}

mbuf* m_getlasting(mbuf_type type, std::uint32_t size, std::uint32_t left) {
    return pk_free_count() > left ? m_getwithdata(type, size)
                                  : in_packet(type, pk_alloc_apart(size));
}

mbuf* m_wrap(mbuf_type type, net_pkt* packet) {
    mbuf* chain = nullptr;
    mbuf** link = &chain;
    for (net_pkt* segment = packet; segment != nullptr; segment = segment->next_segment) {
        mbuf* record = m_get(type);
        // The packet is still unchanged here, so the records go with delete, not m_free, and the
        // caller keeps it whole.
        if (record == nullptr) {
            while (chain != nullptr) delete std::exchange(chain, chain->m_next);
            return nullptr;
        }
        record->m_pkt = segment;
        record->m_data = segment->data;
        record->m_len = segment->length;
        *link = record;
        link = &record->m_next;
    }
    // A second pass, because the links were needed for the walk and for handing the packet back on
    // failure. Buffers of 100 and 60 bytes, chained with a total of 160, become two packets with
    // totals of 100 and 60.
    for (mbuf* record = chain; record != nullptr; record = record->m_next) {
        record->m_pkt->prev_segment = record->m_pkt->next_segment = nullptr;
        record->m_pkt->total_length = record->m_len;
    }
    return chain;
}

net_pkt* m_unwrap(mbuf* chain) {
    net_pkt* first = chain != nullptr ? chain->m_pkt : nullptr;
    if (first != nullptr) first->total_length = m_length(chain);
    net_pkt* before = nullptr;
    while (chain != nullptr) {
        net_pkt* segment = chain->m_pkt;
        segment->data = chain->m_data;
        segment->length = chain->m_len;
        segment->prev_segment = before;
        if (before != nullptr) before->next_segment = segment;
        before = segment;
        delete std::exchange(chain, chain->m_next);
    }
    return first;
}

mbuf* m_free(mbuf* record) {
    mbuf* next = record->m_next;
    pk_free(record->m_pkt);
    delete record;
    return next;
}

void m_freem(mbuf* chain) {
    while (chain != nullptr) chain = m_free(chain);
}

std::uint32_t m_length(const mbuf* chain) {
    std::uint32_t length = 0;
    for (; chain != nullptr; chain = chain->m_next) length += chain->m_len;
    return length;
}

// The chain must not be null; m_prepend checks that before it calls.
mbuf* m_last(mbuf* chain) {
    while (chain->m_next != nullptr) chain = chain->m_next;
    return chain;
}

mbuf* m_prepend(mbuf* records, mbuf* chain) {
    if (records == nullptr) return chain;
    m_last(records)->m_next = chain;
    return records;
}

std::uint32_t m_room(const mbuf* record) {
    const net_pkt* packet = record->m_pkt;
    // Another owner sees the same buffer, so a shared one offers no room and m_append refuses to
    // add bytes to it.
    if (packet != nullptr && packet->in_use > 1) return 0;
    const std::uint8_t* end =
        packet != nullptr ? packet->buffer + packet->buffer_size : std::end(record->m_own);
    return std::max<std::ptrdiff_t>(end - (record->m_data + record->m_len), 0);
}

bool m_append(mbuf* record, std::span<const std::uint8_t> bytes) {
    if (bytes.size() > m_room(record)) return false;
    std::ranges::copy(bytes, record->m_data + record->m_len);
    record->m_len += bytes.size();
    return true;
}

std::uint32_t m_copy(const mbuf* chain, std::uint32_t offset, std::span<std::uint8_t> out) {
    std::uint32_t copied = 0;
    for (; chain != nullptr && copied < out.size(); chain = chain->m_next) {
        // With records of 10 and 20 bytes and an offset of 15, the first record skips 10 and
        // copies nothing, the second skips 5 and copies up to 15.
        const std::uint32_t skipped = std::min(offset, chain->m_len);
        const std::uint32_t count = std::min(chain->m_len - skipped, out.size() - copied);
        if (count != 0) std::memcpy(out.data() + copied, chain->m_data + skipped, count);
        offset -= skipped;
        copied += count;
    }
    return copied;
}

void m_trim_head(mbuf* chain, std::uint32_t count) {
    for (; chain != nullptr && count != 0; chain = chain->m_next) {
        const std::uint32_t cut = std::min(count, chain->m_len);
        chain->m_data += cut;
        chain->m_len -= cut;
        count -= cut;
    }
}
