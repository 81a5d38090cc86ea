// Socket buffers: one list of records. A datagram is its sender's address, if the protocol has
// any, and its data, of which the last record is marked.
#include <algorithm>
#include <utility>

#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/socket/layer.h"

using namespace sock;

namespace {

bool may_merge(const sockbuf& buffer, const mbuf& record) {
    if (record.m_type != MT_RXDATA && record.m_type != MT_TXDATA) kron_abort_entry("sbcomp:bad");
    const mbuf* last = buffer.sb_last;
    const std::uint16_t kind = record.m_type == MT_RXDATA ? kMergesReceived : kMergesSent;
    return (buffer.sb_flags & kind) != 0 && last != nullptr && last->m_type == record.m_type &&
           ((last->m_flags | record.m_flags) & kMbufEndOfRecord) == 0;
}

void link_last(sockbuf* buffer, mbuf* record) {
    record->m_next = nullptr;
    (buffer->sb_last != nullptr ? buffer->sb_last->m_next : buffer->sb_mb) = record;
    buffer->sb_last = record;
}

// Keeps the record, or only its bytes.
void sbcomp(sockbuf* buffer, mbuf* record) {
    buffer->sb_cc += record->m_len;
    const bool says_nothing = record->m_len == 0 && (record->m_flags & kMbufEndOfRecord) == 0;
    if (says_nothing ||
        (may_merge(*buffer, *record) && m_append(buffer->sb_last, record->bytes()))) {
        m_free(record);
    } else {
        link_last(buffer, record);
    }
}

}  // namespace

void sbreserve(sockbuf* buffer, std::uint32_t limit) { buffer->sb_hiwat = limit; }

void soreserve(net_sock* so, std::uint32_t send_limit, std::uint32_t receive_limit) {
    sbreserve(&so->so_snd, send_limit);
    sbreserve(&so->so_rcv, receive_limit);
}

void sbappend(sockbuf* buffer, mbuf* chain) {
    while (chain != nullptr) sbcomp(buffer, std::exchange(chain, chain->m_next));
}

bool sbappendaddr(sockbuf* buffer, std::span<const std::uint8_t> address, mbuf* chain) {
    mbuf* name = buffer->space() >= kMbufOwnBytes ? m_get(MT_SONAME) : nullptr;
    if (name == nullptr) return false;
    m_append(name, address);
    link_last(buffer, name);
    sbappend(buffer, chain);
    return true;
}

void sbdrop(sockbuf* buffer, std::uint32_t bytes) {
    while (bytes != 0) {
        mbuf* first = buffer->sb_mb;
        if (first == nullptr) kron_abort_entry("sbdrop");
        const std::uint32_t cut = std::min(bytes, first->m_len);
        m_trim_head(first, cut);
        buffer->sb_cc -= cut;
        bytes -= cut;
        if (first->m_len == 0) buffer->sb_mb = m_free(first);
    }
    if (buffer->sb_mb == nullptr) buffer->sb_last = nullptr;
}

void sbflush(sockbuf* buffer) {
    if ((buffer->sb_flags & kBufferLocked) != 0) kron_abort_entry("sbflush");
    m_freem(sbtake(buffer));
}

mbuf* sbtake(sockbuf* buffer) {
    buffer->sb_cc = 0;
    buffer->sb_last = nullptr;
    return std::exchange(buffer->sb_mb, nullptr);
}

bool sbwait(net_sock* so, sockbuf* buffer, std::int32_t timeout) {
    buffer->sb_flags |= kBufferAwaited;
    const bool goes_on = net_sock_sleep(so, timeout);
    if (!so->so_sleepers.any()) buffer->sb_flags &= ~kBufferAwaited;
    return goes_on;
}

net_pkt* sock::to_be_kept(const sockbuf& buffer, net_pkt* packet) {
    constexpr std::uint32_t kMostRecords = 160;  // so that the smallest have an end, too
    if (pk_free_count() >= net::left_by::kUnread) return packet;
    std::uint32_t records = 0;
    for (const mbuf* one = buffer.sb_mb; one != nullptr; one = one->m_next) ++records;
    return records < kMostRecords ? pk_copy_apart(packet) : nullptr;
}

int soqueue_datagram(net_sock* so, net_pkt* packet, const Endpoint* from) {
    const bool has_room = packet->total_length < so->so_rcv.space();
    net_pkt* const kept = has_room ? to_be_kept(so->so_rcv, packet) : nullptr;
    if (kept == nullptr) return kNoBuffers;
    net::Packet copy(kept != packet ? kept : nullptr);
    const bool has_scope =
        from != nullptr && from->address.link_local() && packet->iface != nullptr;
    const std::uint32_t scope = has_scope ? packet->iface->mib.ifIndex : 0;

    mbuf* chain = m_wrap(MT_RXDATA, kept);
    if (chain == nullptr) return kNoBuffers;
    m_last(chain)->m_flags |= kMbufEndOfRecord;
    std::uint8_t name[kMbufOwnBytes];
    if (from == nullptr) {
        sbappend(&so->so_rcv, chain);
    } else if (!sbappendaddr(&so->so_rcv, {name, write_sockaddr(*from, name, scope)}, chain)) {
        m_unwrap(chain);
        return kNoBuffers;
    }
    if (copy.release() != nullptr) pk_free(packet);
    sowakeup(so, &so->so_rcv);
    return 0;
}
