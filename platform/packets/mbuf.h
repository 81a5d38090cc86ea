// Buffer headers: the records that socket buffers are made of. Each shows a run of bytes in a
// packet that it owns, in its own few bytes, or in memory of its maker's.
#pragma once

#include <cstdint>
#include <span>

struct net_pkt;

enum mbuf_type : std::uint8_t {
    MT_FREE = 0,
    MT_RXDATA = 1,
    MT_TXDATA = 3,
    MT_SONAME = 9,  // a socket address
};

inline constexpr std::uint16_t kMbufEndOfRecord = 0x200;
inline constexpr std::uint32_t kMbufOwnBytes = 36;

struct mbuf {
    mbuf* m_next;
    net_pkt* m_pkt;  // one buffer, never a chain; may be null
    std::uint8_t* m_data;
    std::uint32_t m_len;
    mbuf_type m_type;
    std::uint16_t m_flags;
    std::uint8_t m_own[kMbufOwnBytes];

    std::span<std::uint8_t> bytes() const { return {m_data, m_len}; }
};

// A record that only shows the bytes, for the time of a call. It is never freed.
inline mbuf m_view(mbuf_type type, const void* data, std::uint32_t length) {
    return {nullptr, nullptr, static_cast<std::uint8_t*>(const_cast<void*>(data)), length, type,
            0,       {}};
}

// ---- Null without memory

// An empty record with its own `kMbufOwnBytes`.
mbuf* m_get(mbuf_type type);
// An empty record with a packet of at least that size.
mbuf* m_getwithdata(mbuf_type type, std::uint32_t size);
// For data that may wait long: outside the packet buffers when at most `left` of these are free.
mbuf* m_getlasting(mbuf_type type, std::uint32_t size, std::uint32_t left);
// A record for each buffer of the packet, which they take over. On failure it stays the caller's.
mbuf* m_wrap(mbuf_type type, net_pkt* packet);
// The other way: frees the records and gives their packets as one. Each must have a packet.
net_pkt* m_unwrap(mbuf* chain);

// ---- Freeing takes the packets along

mbuf* m_free(mbuf* record);  // the next record
void m_freem(mbuf* chain);

// ---- Chains

std::uint32_t m_length(const mbuf* chain);
mbuf* m_last(mbuf* chain);
// Puts the records, if any, in front of the chain; the first of the whole.
mbuf* m_prepend(mbuf* records, mbuf* chain);
// How many bytes fit behind the record's data.
std::uint32_t m_room(const mbuf* record);
// Copies them there; false, and nothing is copied, when they don't fit.
bool m_append(mbuf* record, std::span<const std::uint8_t> bytes);
// Copies from that offset on, as much as the chain has and `out` takes; the number of bytes.
std::uint32_t m_copy(const mbuf* chain, std::uint32_t offset, std::span<std::uint8_t> out);
// Cuts that many bytes off the beginning, at most all. Records that become empty stay in the chain.
void m_trim_head(mbuf* chain, std::uint32_t count);
