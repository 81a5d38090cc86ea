/*
 * Reads, fills, cuts and joins packets that are chains of buffers, and sums or mends their
 * checksums. The first buffer speaks for the packet: its total_length covers the chain, and
 * take_over carries its tag, hosts and options along when another buffer becomes the first.
 * Reading goes through for_each_run, which hides where one buffer ends and the next begins. Calls
 * that may change the first buffer hand back the new one, as the result or through the pointer
 * given, and the caller must go on with that one.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "dataservices/netservice/port/port.h"

namespace {

std::uint32_t room_in_front(const net_pkt* segment) {
    // The difference is signed until it is clamped, so data that lies before the buffer gives 0
    // and not a huge number.
    return std::max<std::ptrdiff_t>(segment->data - segment->buffer, 0);
}

std::uint32_t room_from_data(const net_pkt* segment) {
    // Counts from data to the buffer's end, so bytes already held are included and callers compare
    // it with a whole length.
    return segment->buffer + segment->buffer_size - segment->data;
}

// Only the buffer in which the data ends may grow: before that, more bytes would be inserted.
std::uint32_t capacity(const net_pkt* segment) {
    const net_pkt* next = segment->next_segment;
    // Empty buffers behind this one don't stop it from growing, as no data follows that would have
    // to move.
    return next != nullptr && next->length != 0 ? segment->length : room_from_data(segment);
}

net_pkt* last_of(net_pkt* packet) {
    while (packet->next_segment != nullptr) packet = packet->next_segment;
    return packet;
}

// Copies only what the bits in keep select. Lengths and links are never among it; the caller sets
// those.
void take_over(net_pkt* to, const net_pkt* from, std::uint32_t keep) {
    if (keep & kKeepTag) to->tag = from->tag;
    if (keep & kKeepInterface) to->iface = from->iface;
    if (keep & kKeepHosts) {
        to->foreign_host = from->foreign_host;
        to->local_host = from->local_host;
        std::ranges::copy(from->ip6_next_hop, to->ip6_next_hop);
        to->path_mtu = from->path_mtu;
    }
    if (keep & kKeepType) {
        to->type = from->type;
        to->flags = from->flags;
    }
    if (keep & kKeepMulticastOptions) to->multicast_options = from->multicast_options;
    if (keep & kKeepIpOptions) to->ip_options = from->ip_options;
}

void put_in_front(net_pkt* first, net_pkt* packet, std::uint32_t keep) {
    take_over(first, packet, keep);
    // The first buffer's length must be right by now. The old first buffer keeps its own
    // total_length, which no longer counts.
    first->total_length = first->length + packet->total_length;
    first->next_segment = packet;
    packet->prev_segment = first;
}

// Takes one buffer out of its chain and frees it.
void drop_segment(net_pkt* segment) {
    if (segment->prev_segment != nullptr)
        segment->prev_segment->next_segment = segment->next_segment;
    if (segment->next_segment != nullptr)
        segment->next_segment->prev_segment = segment->prev_segment;
    // Both links are cleared so that pk_free gets this buffer alone, without the rest of the
    // chain.
    segment->next_segment = segment->prev_segment = nullptr;
    pk_free(segment);
}

// Calls `use` with each run of bytes in that range, until it says false.
template <typename Use>
void for_each_run(const net_pkt* packet, std::uint32_t offset, std::uint32_t length, Use use) {
    for (; packet != nullptr && length != 0; packet = packet->next_segment) {
        if (offset >= packet->length) {
            offset -= packet->length;
            continue;
        }
        // Only the first run can start inside a buffer; from then on offset is 0. A range that
        // goes past the packet just ends early.
        const auto run = packet->bytes().subspan(offset, std::min(length, packet->length - offset));
        if (!use(run)) return;
        length -= run.size();
        offset = 0;
    }
}

// Adds the carries back in until none is left. One round may make a new one: 0x1FFFF gives
// 0x10000, and that gives 1.
std::uint16_t fold(std::uint64_t sum) {
    while (sum >> 16 != 0) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<std::uint16_t>(sum);
}

// The sum of the bytes as little-endian words, which is the big-endian one with its bytes swapped.
std::uint16_t swapped_sum(std::span<const std::uint8_t> bytes) {
    std::uint64_t sum = 0;
    const std::uint8_t* next = bytes.data();
    std::size_t left = bytes.size();
    for (std::uint32_t words[4]; left >= sizeof words; next += sizeof words, left -= sizeof words) {
        std::memcpy(words, next, sizeof words);
        // Whole 32-bit words do as well as 16-bit ones, because 0x10000 counts as 1 once the sum
        // is folded.
        sum += std::uint64_t{words[0]} + words[1] + words[2] + words[3];
    }
    // A last odd byte counts as if a zero followed it. 01 02 03 gives 0x0201 + 0x03 = 0x0204,
    // which swapped is 0x0402, or 0x0102 + 0x0300.
    for (std::size_t i = 0; i < left; ++i) sum += std::uint32_t{next[i]} << i % 2 * 8;
    return fold(sum);
}

}  // namespace

// Overwrites from offset on and lets the packet grow into free room at its end; it allocates
// nothing. Returns how many bytes found room, which may be fewer than length. An offset equal to
// total_length appends, a larger one fails.
int net_pkt_copy_in(net_pkt* packet, int offset, const void* data, int length) {
    if (packet == nullptr || data == nullptr || offset < 0 || length < 0) return net::kFailed;
    if (static_cast<std::uint32_t>(offset) > packet->total_length) return net::kFailed;

    const auto* from = static_cast<const std::uint8_t*>(data);
    std::uint32_t skip = offset;
    std::uint32_t left = length;
    for (net_pkt* segment = packet; segment != nullptr && left != 0;
         segment = segment->next_segment) {
        const std::uint32_t size = capacity(segment);
        if (skip >= size) {
            skip -= size;
            continue;
        }
        const std::uint32_t count = std::min(left, size - skip);
        std::memcpy(segment->data + skip, from, count);
        // Only bytes past the old end add to the lengths. With 60 of 100 bytes in use, 50 bytes
        // written at 50 make the length 100 and add 40 to the total.
        if (skip + count > segment->length) {
            packet->total_length += skip + count - segment->length;
            segment->length = skip + count;
        }
        from += count;
        left -= count;
        skip = 0;
    }
    return length - static_cast<int>(left);
}

// Returns the number of bytes copied, which is less than length when the packet ends first.
int net_pkt_copy_out(const net_pkt* packet, int offset, void* out, int length) {
    if (packet == nullptr || out == nullptr || offset < 0 || length < 0) return net::kFailed;
    int copied = 0;
    for_each_run(packet, offset, length, [&](std::span<const std::uint8_t> run) {
        std::memcpy(static_cast<std::uint8_t*>(out) + copied, run.data(), run.size());
        copied += static_cast<int>(run.size());
        return true;
    });
    return copied;
}

int net_pkt_copy_chain(net_pkt* to, int to_offset, const net_pkt* from, int from_offset,
                       int length) {
    if (to == nullptr || from == nullptr || from_offset < 0 || length < 0) return net::kFailed;
    // A negative offset turns into a huge unsigned number here, and so fails as well.
    if (static_cast<std::uint32_t>(to_offset) > to->total_length) return net::kFailed;
    if (static_cast<std::uint32_t>(from_offset) + length > from->total_length) return net::kFailed;
    int copied = 0;
    for_each_run(from, from_offset, length, [&](std::span<const std::uint8_t> run) {
        const int size = static_cast<int>(run.size());
        // A short write means that the target is full. What was copied until then stays in it.
        if (net_pkt_copy_in(to, to_offset + copied, run.data(), size) != size) return false;
        copied += size;
        return true;
    });
    return copied == length ? net::kOk : net::kFailed;
}

// Writes into the room before the data, counted from the start of each buffer. The first buffer
// and empty ones offer their full size, later ones with data only what lies in front of it.
int net_pkt_place(net_pkt* packet, int offset, const void* data, int length, bool becomes_data) {
    if (packet == nullptr || data == nullptr || offset < 0 || length < 0) return net::kFailed;
    const auto offered = [&](const net_pkt* segment) {
        return segment != packet && segment->length != 0 ? room_in_front(segment)
                                                         : segment->buffer_size;
    };
    std::uint32_t room = 0;
    for (const net_pkt* s = packet; s != nullptr; s = s->next_segment) room += offered(s);
    // Checked before a byte is written, so a failure changes nothing and the loop below can't run
    // off the chain.
    if (static_cast<std::uint32_t>(offset) + length > room) return net::kFailed;

    const auto* from = static_cast<const std::uint8_t*>(data);
    std::uint32_t skip = offset;
    std::uint32_t left = length;
    for (net_pkt* segment = packet; left != 0; segment = segment->next_segment) {
        const std::uint32_t size = offered(segment);
        if (skip >= size) {
            skip -= size;
            continue;
        }
        const std::uint32_t count = std::min(left, size - skip);
        std::memcpy(segment->buffer + skip, from, count);
        if (becomes_data) {
            // The length only grows by count, so in a buffer that holds data the new bytes must
            // end where that data begins. With 24 bytes in front, 20 bytes at offset 4 fit
            // exactly.
            segment->data = segment->buffer + skip;
            segment->length += count;
            packet->total_length += count;
        }
        from += count;
        left -= count;
        skip = 0;
    }
    return net::kOk;
}

int net_pkt_headroom(const net_pkt* packet, int wanted, bool* enough) {
    std::uint32_t room = 0;
    for (; packet->length == 0 && packet->next_segment != nullptr; packet = packet->next_segment) {
        room += packet->buffer_size;
    }
    const std::uint32_t own = packet->length != 0 ? room_in_front(packet) : packet->buffer_size;
    // Speaks of a single buffer, not of the sum. An empty buffer of 128 before one with 16 bytes
    // in front gives 144, yet 20 wanted bytes are not enough.
    if (enough != nullptr) *enough = static_cast<int>(own) >= wanted;
    return static_cast<int>(room + own);
}

int net_pkt_trim_tail(net_pkt* packet, int count, void* out) {
    if (packet == nullptr || static_cast<std::uint32_t>(count) > packet->total_length) {
        return net::kFailed;
    }
    packet->total_length -= count;
    // The new total is the offset of the bytes to cut, and they can still be read because the
    // buffers' own lengths have not changed yet.
    if (out != nullptr) net_pkt_copy_out(packet, packet->total_length, out, count);

    std::uint32_t kept = packet->total_length;
    net_pkt* last = packet;
    // Stops at the buffer with the last byte kept. With buffers of 100 and 50, cutting 50 stops at
    // the first, and the second is freed.
    for (; kept > last->length; last = last->next_segment) kept -= last->length;
    last->length = kept;
    pk_free(std::exchange(last->next_segment, nullptr));
    return net::kOk;
}

// Null means that nothing was cut and the packet is still the caller's. Otherwise the old pointer
// may be freed, and only the result counts.
net_pkt* net_pkt_trim_head(net_pkt* packet, int count, void* out) {
    if (packet == nullptr || static_cast<std::uint32_t>(count) > packet->total_length) {
        return nullptr;
    }
    if (out != nullptr) net_pkt_copy_out(packet, 0, out, count);

    const std::uint32_t total = packet->total_length - count;
    std::uint32_t left = count;
    // A buffer that is used up exactly goes too, but the last one stays, even when it ends up
    // empty.
    while (left >= packet->length && packet->next_segment != nullptr) {
        net_pkt* next = packet->next_segment;
        left -= packet->length;
        // Must come before the buffer is freed, as it holds what describes the whole packet.
        take_over(next, packet, kKeepAll);
        packet->prev_segment = nullptr;
        drop_segment(packet);
        packet = next;
    }
    // With buffers of 20 and 80, cutting 30 drops the first and moves the second by 10, which
    // leaves 70.
    packet->data += left;
    packet->length -= left;
    packet->total_length = total;
    return packet;
}

// Makes the first count bytes lie in one buffer, for callers that read a header through a plain
// pointer. keep matters only when a new buffer has to go in front. Even after a failure the caller
// must go on with the pointer in packet, which may have changed.
int net_pkt_pullup(net_pkt** packet, int count, std::uint32_t keep) {
    const auto wanted = static_cast<std::uint32_t>(count);
    if ((*packet)->length >= wanted) return net::kOk;
    if (wanted > pk_largest_size()) return net::kFailed;
    if (room_from_data(*packet) < wanted) {
        net_pkt* first = pk_alloc(wanted);
        if (first == nullptr) return net::kFailed;
        put_in_front(first, *packet, keep);
        *packet = first;
    }

    net_pkt* first = *packet;
    while (first->length < wanted) {
        net_pkt* next = first->next_segment;
        if (next == nullptr) return net::kFailed;
        const std::uint32_t moved = std::min(wanted - first->length, next->length);
        std::memcpy(first->data + first->length, next->data, moved);
        first->length += moved;
        next->data += moved;
        next->length -= moved;
        // drop_segment links first to the buffer behind next through this pointer; the loop then
        // reads first->next_segment again.
        next->prev_segment = first;
        if (next->length == 0) drop_segment(next);
    }
    return net::kOk;
}

namespace net {

net_pkt* alloc_packet(std::uint32_t headroom, std::uint32_t length) {
    // The headroom has to fit in the first buffer, and the sum passed to pk_alloc must not wrap.
    if (headroom >= pk_largest_size() || length > UINT32_MAX - headroom) return nullptr;
    net_pkt* packet = pk_alloc(headroom + length);
    if (packet == nullptr) return nullptr;
    packet->data += headroom;
    packet->total_length = length;
    for (net_pkt* segment = packet; segment != nullptr; segment = segment->next_segment) {
        // Spreads the length over the buffers in order. The first has less room, as its data
        // already starts behind the headroom.
        segment->length = std::min(length, room_from_data(segment));
        length -= segment->length;
    }
    return packet;
}

net_pkt* make_packet(std::uint32_t headroom, std::span<const std::uint8_t> bytes) {
    net_pkt* packet = alloc_packet(headroom, bytes.size());
    // Without a packet this fails and does nothing, so null is what the caller gets.
    net_pkt_copy_in(packet, 0, bytes.data(), static_cast<int>(bytes.size()));
    return packet;
}

net_pkt* copy_packet(const net_pkt* packet) {
    net_pkt* copy = alloc_packet(0, packet->total_length);
    if (copy == nullptr) return nullptr;
    net_pkt_copy_chain(copy, 0, packet, 0, static_cast<int>(packet->total_length));
    take_over(copy, packet, kKeepAll);
    return copy;
}

// Takes the packet over: the result is the same packet if it was one buffer, else a copy in one,
// or null.
net_pkt* flatten(net_pkt* packet) {
    if (packet->next_segment == nullptr) return packet;
    // Frees the old chain on return, after the copy was made, and also when the result is null.
    const Packet chain(packet);
    return packet->total_length <= pk_largest_size() ? copy_packet(packet) : nullptr;
}

// The new bytes are not filled in. On failure the packet is freed, so the caller must not touch it
// again.
net_pkt* prepend(net_pkt* packet, std::uint32_t count) {
    if (room_in_front(packet) < count) {
        net_pkt* first = count <= pk_largest_size() ? pk_alloc(count) : nullptr;
        if (first == nullptr) {
            pk_free(packet);
            return nullptr;
        }
        // Starts at the buffer's end, so that the step back below leaves the spare room in front
        // for later headers. With 20 bytes in a buffer of 128, data ends up at 108.
        first->data += first->buffer_size;
        put_in_front(first, packet, kKeepAll);
        packet = first;
    }
    packet->data -= count;
    packet->length += count;
    packet->total_length += count;
    return packet;
}

// Only the chain is joined; the tail then belongs to the packet and must not be freed by itself.
void append(net_pkt* packet, net_pkt* tail) {
    tail->prev_segment = last_of(packet);
    tail->prev_segment->next_segment = tail;
    packet->total_length += tail->total_length;
}

std::uint32_t segment_count(const net_pkt* packet) {
    std::uint32_t count = 0;
    for (; packet != nullptr; packet = packet->next_segment) ++count;
    return count;
}

Checksum& Checksum::add(std::span<const std::uint8_t> bytes) {
    const std::uint16_t swapped = swapped_sum(bytes);
    // After an odd number of bytes the next one is the low half of a word, which is how the
    // swapped sum already has it. 12 and then 34, added singly, give 0x1200 + 0x0034.
    sum_ += odd_ ? swapped : __builtin_bswap16(swapped);
    odd_ ^= bytes.size() % 2 != 0;
    return *this;
}

Checksum& Checksum::add(const net_pkt* packet, std::uint32_t offset) {
    // The length has no limit but the packet's end. Buffers of odd length are no trouble, as each
    // run goes through add, which keeps track of odd_.
    for_each_run(packet, offset, UINT32_MAX, [&](std::span<const std::uint8_t> run) {
        add(run);
        return true;
    });
    return *this;
}

Checksum& Checksum::add16(std::uint16_t value) {
    sum_ += odd_ ? __builtin_bswap16(value) : value;
    return *this;
}

std::uint16_t Checksum::sum() const { return fold(sum_); }

// Lowers the segment size that a TCP SYN announces to what fits the MTU, and never raises it.
// Other packets, and those whose first option is a different one, stay as they are.
void fit_segment_size(net_pkt* packet, std::uint32_t ip_header_size, std::uint32_t mtu) {
    constexpr std::uint32_t kHeaderSize = 20, kOffsetAndFlags = 12, kChecksum = 16;
    constexpr std::uint16_t kSyn = 0x02;
    constexpr std::uint16_t kSizeOption = 0x0204;  // with its length; all stacks put it first
    Peek<kHeaderSize + 4> header(packet, ip_header_size);
    ByteReader& in = header.reader();
    in.skip(kOffsetAndFlags);
    const std::uint16_t offset_and_flags = in.be16();
    in.skip(2);
    const std::uint16_t checksum = in.be16();
    in.skip(2);
    const std::uint16_t option = in.be16(), size = in.be16();
    // An MTU of 1500 with an IP header of 20 bytes gives 1460. The MTU must be larger than both
    // headers, or this wraps.
    const auto fits = static_cast<std::uint16_t>(mtu - ip_header_size - kHeaderSize);
    const bool has_options = offset_and_flags >> 12 > kHeaderSize / 4;
    if (!in.ok() || (offset_and_flags & kSyn) == 0 || !has_options) return;
    if (option != kSizeOption || size <= fits) return;

    // RFC 1624
    const std::uint16_t mended = Checksum().add16(~checksum).add16(~size).add16(fits).result();
    // Swapped because the words are copied as they lie in memory, and the header is big-endian.
    const std::uint16_t words[] = {__builtin_bswap16(fits), __builtin_bswap16(mended)};
    net_pkt_copy_in(packet, ip_header_size + kHeaderSize + 2, &words[0], sizeof words[0]);
    net_pkt_copy_in(packet, ip_header_size + kChecksum, &words[1], sizeof words[1]);
}

}  // namespace net
