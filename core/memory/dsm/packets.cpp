/*
 * Builds, reads and cuts packets, which are chains of items linked by pkt_ptr, each showing `used`
 * bytes from data_ptr on. Bytes can be added at either end, taken off the front, copied out by
 * offset, or shown a second time without copying. Such duplicates share one data area through
 * dup_ptr and the reference count, so adding in place first asks is_sole_owner and otherwise takes
 * new items from a pool. The functions that work by offset start from find, and those that chain
 * or free items leave the caller's pointer at the new head, or null once the packet is gone.
 */
#include <algorithm>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/memory/dsm/internal.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

using namespace dsm;

// Nobody else sees the data area: it may be written around the valid bytes.
bool is_sole_owner(const dsm_item_type* item) {
    // More than one reference means that duplicates show this area, and a set dup_ptr that the
    // bytes belong to another item. Items of a pool with item size 0 have no area of their own to
    // write to.
    return item->references == 1 && item->dup_ptr == nullptr && item->pool->item_size != 0;
}

dsm_item_type* last_item(dsm_item_type* packet) {
    while (packet != nullptr && packet->pkt_ptr != nullptr) packet = packet->pkt_ptr;
    return packet;
}

// The queue code judges a packet by the priority of its first item, so an item that goes in front
// has to carry that over. With no first item, the new one keeps what it came with.
void take_after(dsm_item_type* item, const dsm_item_type* first) {
    if (first == nullptr) return;
    item->kind = first->kind;
    item->priority = first->priority;
}

// Adds up to `length` bytes behind those of the item.
std::uint32_t fill(dsm_item_type* item, const std::uint8_t* data, std::uint32_t length) {
    const std::uint8_t* end = data_area(item) + item->pool->item_size;
    std::uint8_t* to = item->data_ptr + item->used;
    // Limited by the room behind the valid bytes: with 100 bytes used from the start of a 128-byte
    // area, a request for 50 adds 28 and the caller has to place the other 22.
    const std::uint32_t count = std::min<std::uint32_t>(length, end - to);
    // Null data still claims the bytes but leaves their content as it was, for the caller to write
    // later.
    if (data != nullptr) std::memcpy(to, data, count);
    item->used += count;
    return count;
}

// Adds the bytes in front of the item's own, if it has the room there.
bool prepend_in_place(dsm_item_type* item, const void* data, std::uint32_t length) {
    if (item == nullptr || !is_sole_owner(item)) return false;
    // The room in front is the gap between the start of the area and data_ptr, such as the one
    // left by an earlier pullup. It is all or nothing: with a gap of 8, a request for 10 changes
    // nothing.
    if (static_cast<std::uint32_t>(item->data_ptr - data_area(item)) < length) return false;
    item->data_ptr -= length;
    item->used += length;
    item->size += length;
    if (data != nullptr) std::memcpy(item->data_ptr, data, length);
    return true;
}

bool refuse_null(const void* packet, const char* file, std::uint32_t line) {
    if (packet == nullptr) MSG_TEXT(kMsgError, "no packet, %s:%u", file, unsigned(line));
    return packet == nullptr;
}

// An item of `pool` that shows the bytes of `item` from `offset` on; null when there is none.
dsm_item_type* duplicate(dsm_item_type* item, std::uint32_t offset, std::uint32_t length,
                         dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    // A duplicate of a duplicate refers to the item that owns the bytes, so dup_ptr is one step
    // deep and a single count covers all who show the area.
    dsm_item_type* source = item->dup_ptr != nullptr ? item->dup_ptr : item;
    // The count ends at UINT8_MAX; failing here keeps it from going past that.
    if (source->references == UINT8_MAX) return nullptr;
    dsm_item_type* copy = dsm_new_buffer(pool, file, line);
    if (copy == nullptr) return nullptr;
    // Counted after the allocation succeeded, so a failed duplicate leaves the source as it was.
    dsmi_ref_inc(source);
    copy->dup_ptr = source;
    // Taken from `item` and not from `source`: the item may be a duplicate that starts further on
    // in the shared area.
    copy->data_ptr = item->data_ptr + offset;
    copy->size = copy->used = length;
    take_after(copy, item);
    return copy;
}

// Where an offset falls in a packet. `before` is the item whose link must be cut to split at
// `item`, and is null when that is the first one.
struct Place {
    dsm_item_type* before;
    dsm_item_type* item;   // null: the packet ends before the offset
    std::uint32_t offset;  // in the item
};
Place find(dsm_item_type* packet, std::uint32_t offset) {
    Place place{nullptr, packet, offset};
    // With items of 100 and 50 bytes, offset 120 ends at 20 in the second item, and 100 at its
    // very start. Because of >= an offset equal to the length finds no item, and empty items are
    // passed over.
    while (place.item != nullptr && place.offset >= place.item->used) {
        place.offset -= place.item->used;
        place.before = place.item;
        place.item = place.item->pkt_ptr;
    }
    return place;
}

// Copies up to `count` bytes from `offset` on.
std::uint32_t copy_out(dsm_item_type* packet, std::uint32_t offset, void* to, std::uint32_t count) {
    auto [before, item, skip] = find(packet, offset);
    std::uint32_t copied = 0;
    // The offset counts in the first item found; from the next one on copying starts at its first
    // byte.
    for (; item != nullptr && copied < count; item = item->pkt_ptr, skip = 0) {
        const std::uint32_t taken = std::min<std::uint32_t>(count - copied, item->used - skip);
        std::memcpy(static_cast<std::uint8_t*>(to) + copied, item->data_ptr + skip, taken);
        copied += taken;
    }
    return copied;
}

}  // namespace

// dsm_free_buffer hands back the item that followed, which makes the loop walk the chain and
// leaves the caller's pointer null. An empty packet is fine, a null address is fatal.
void dsm_free_packet(dsm_item_type** packet, const char* file, std::uint32_t line) {
    if (packet == nullptr) ERR_FATAL("dsm", __LINE__, 0, 0, 0);
    while (*packet != nullptr) *packet = dsm_free_buffer(*packet, file, line);
}

std::uint32_t dsm_length_packet(const dsm_item_type* packet) {
    std::uint32_t length = 0;
    for (; packet != nullptr; packet = packet->pkt_ptr) length += packet->used;
    return length;
}

// Moves the items of `tail` behind those of `packet` and nulls `tail`, so the chain has one owner.
// An empty packet simply becomes the tail, and an empty tail changes nothing.
void dsm_append(dsm_item_type** packet, dsm_item_type** tail, const char* file,
                std::uint32_t line) {
    if (packet == nullptr || tail == nullptr) ERR_FATAL("dsm", __LINE__, packet, tail, 0);
    if (*tail == nullptr) return;
    dsm_item_type* last = last_item(*packet);
    (last != nullptr ? last->pkt_ptr : *packet) = *tail;
    dsm_item_touch(*packet, file, line);
    *tail = nullptr;
}

// Fills up the last item if nobody shares it, then chains new items until all bytes are placed.
// With 28 bytes free there and a pool that gives empty 128-byte items, 200 bytes go in as 28, 128
// and 44. When the pool runs out, the bytes added so far stay in the packet and their number is
// returned, so callers must compare it with `length`.
std::uint32_t dsm_pushdown_tail_ext(dsm_item_type** packet, const void* data, std::uint32_t length,
                                    dsm_pool_mgmt_type* pool, const char* file,
                                    std::uint32_t line) {
    if (refuse_null(packet, file, line)) return 0;
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    // Keeps null data null at every offset, so that fill goes on reserving without copying.
    const auto from = [&](std::uint32_t at) { return bytes != nullptr ? bytes + at : nullptr; };

    dsm_item_type* last = last_item(*packet);
    std::uint32_t written = 0;
    if (last != nullptr && is_sole_owner(last)) written = fill(last, bytes, length);
    while (written < length) {
        dsmi_verify_pool(pool);
        // Items of size 0 would take no bytes and the loop would not end, so such a pool counts as
        // exhausted.
        dsm_item_type* item = pool->item_size != 0 ? dsm_new_buffer(pool, file, line) : nullptr;
        if (item == nullptr) {
            MSG_TEXT(kMsgError, "%u of %u bytes appended, %s:%u", unsigned(written),
                     unsigned(length), file, unsigned(line));
            return written;
        }
        take_after(item, *packet);
        (last != nullptr ? last->pkt_ptr : *packet) = item;
        last = item;
        written += fill(item, from(written), length - written);
    }
    return written;
}

// Adds bytes in front, either in the free room of the first item or in new items. Unlike the tail
// version it is all or nothing: on failure the new items are freed, the packet stays as it was and
// 0 is returned.
std::uint32_t dsm_pushdown_ext(dsm_item_type** packet, const void* data, std::uint32_t length,
                               dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    // Without the check for length 0 an empty item could end up in front of the packet.
    if (refuse_null(packet, file, line) || length == 0) return 0;
    if (prepend_in_place(*packet, data, length)) return length;

    dsm_item_type* front = dsm_new_buffer(pool, file, line);
    if (front == nullptr) return 0;
    // Done before the bytes go in, since dsm_pushdown_tail_ext copies kind and priority from this
    // item to those it chains behind it.
    take_after(front, *packet);
    if (dsm_pushdown_tail_ext(&front, data, length, pool, file, line) != length) {
        dsm_free_packet(&front, file, line);
        return 0;
    }
    dsm_append(&front, packet, file, line);
    *packet = front;
    return length;
}

std::uint32_t dsm_pushdown_tail(dsm_item_type** packet, const void* data, std::uint32_t length,
                                dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    return dsm_pushdown_tail_ext(packet, data, length, pool, file, line);
}

std::uint32_t dsm_pushdown(dsm_item_type** packet, const void* data, std::uint32_t length,
                           dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    return dsm_pushdown_ext(packet, data, length, pool, file, line);
}

// Like dsm_pushdown_ext, but the free room ends up at the very front, where later headers can use
// it in place. With 128-byte items, 300 bytes are placed as 172 to 299, then 44 to 171, then 0 to
// 43, which leaves 84 bytes free before the first one.
std::uint32_t dsm_pushdown_packed(dsm_item_type** packet, const void* data, std::uint32_t length,
                                  dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    if (refuse_null(packet, file, line) || length == 0) return 0;
    if (prepend_in_place(*packet, data, length)) return length;

    dsmi_verify_pool(pool);
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    dsm_item_type* front = nullptr;
    // From the last byte to the first, each item filled up to its end.
    for (std::uint32_t left = length; left != 0;) {
        // Reserving the whole area gives prepend_in_place the room in front that it needs.
        dsm_item_type* item = dsm_new_buffer_reserved(pool, pool->item_size, file, line);
        const std::uint32_t count = std::min<std::uint32_t>(left, pool->item_size);
        // A count of 0 means a pool with item size 0, where `left` would never shrink. Either way
        // the items built so far are given back and the packet is untouched.
        if (item == nullptr || count == 0) {
            dsm_free_buffer(item, file, line);
            dsm_free_packet(&front, file, line);
            return 0;
        }
        take_after(item, *packet);
        left -= count;
        prepend_in_place(item, bytes != nullptr ? bytes + left : nullptr, count);
        // The bytes are handled back to front, so linking each item before the last one made puts
        // the chain in reading order.
        item->pkt_ptr = front;
        front = item;
    }
    dsm_append(&front, packet, file, line);
    *packet = front;
    return length;
}

// Removes up to `count` bytes from the front, copying them unless `buffer` is null. From items of
// 100 and 50 bytes, pulling 120 frees the first and leaves 30 in the second. If the packet is
// shorter, all of it is gone and the return value tells how much there was.
std::uint32_t dsm_pullup_ext(dsm_item_type** packet, void* buffer, std::uint32_t count,
                             const char* file, std::uint32_t line) {
    if (packet == nullptr) return 0;
    std::uint32_t removed = 0;
    while (*packet != nullptr && removed < count) {
        dsm_item_type* item = *packet;
        const std::uint32_t taken = std::min<std::uint32_t>(count - removed, item->used);
        if (buffer != nullptr) {
            std::memcpy(static_cast<std::uint8_t*>(buffer) + removed, item->data_ptr, taken);
        }
        item->data_ptr += taken;
        item->size -= taken;
        item->used -= taken;
        dsm_item_touch(item, file, line);
        removed += taken;
        // Also drops items that were empty from the start, and leaves *packet null after the last
        // one.
        if (item->used == 0) *packet = dsm_free_buffer(item, file, line);
    }
    return removed;
}

std::uint16_t dsm_pullup(dsm_item_type** packet, void* buffer, std::uint16_t count,
                         const char* file, std::uint32_t line) {
    return dsm_pullup_ext(packet, buffer, count, file, line);
}

std::int32_t dsm_pull8(dsm_item_type** packet, const char* file, std::uint32_t line) {
    if (packet == nullptr || *packet == nullptr) return -1;
    dsm_item_type* item = *packet;
    // With more than one byte left the item cannot run empty, so nothing has to be freed. The last
    // byte takes the general way below.
    if (item->used > 1) {
        --item->used;
        --item->size;
        dsm_item_touch(item, file, line);
        return *item->data_ptr++;
    }
    std::uint8_t byte;
    return dsm_pullup_ext(packet, &byte, 1, file, line) == 1 ? byte : -1;
}

// Big-endian, or -1 if there are fewer than two bytes; a single byte left has then been removed
// all the same.
std::int32_t dsm_pull16(dsm_item_type** packet, const char* file, std::uint32_t line) {
    std::uint8_t bytes[2];
    if (dsm_pullup_ext(packet, bytes, sizeof bytes, file, line) != sizeof bytes) return -1;
    return ByteReader(bytes).be16();
}

// Returns 0 when fewer than four bytes are left, which looks the same as a stored 0. Callers who
// care must check the length first, as the leftover bytes are consumed too.
std::uint32_t dsm_pull32(dsm_item_type** packet, const char* file, std::uint32_t line) {
    std::uint8_t bytes[4];
    if (dsm_pullup_ext(packet, bytes, sizeof bytes, file, line) != sizeof bytes) return 0;
    return ByteReader(bytes).be32();
}

// Returns 1, or 0 with `out` untouched when the offset lies behind the end. The const_cast is
// there for find; copy_out just reads the items.
int dsm_peek_byte(const dsm_item_type* packet, std::uint32_t offset, std::uint8_t* out) {
    return copy_out(const_cast<dsm_item_type*>(packet), offset, out, 1);
}

// Leaves the packet as it is and moves `offset` on by what was copied, so repeated calls read
// onwards. `count` comes back smaller at the end of the packet.
void dsm_seek_extract(dsm_item_type** packet, std::uint32_t* offset, void* to,
                      std::uint32_t* count) {
    *count = copy_out(*packet, *offset, to, *count);
    *offset += *count;
}

// Shows a range of the packet through duplicates, with no bytes copied. The result is shorter than
// `length` if the packet ends first, and 0 with a null `out` if the offset is too far or a
// duplicate fails.
std::uint32_t dsm_dup_packet(dsm_item_type** out, dsm_item_type* packet, std::uint32_t offset,
                             std::uint32_t length, const char* file, std::uint32_t line) {
    *out = nullptr;
    // Points at the link to fill next: first the caller's pointer, then the pkt_ptr of the newest
    // duplicate.
    dsm_item_type** end = out;
    auto [before, item, skip] = find(packet, offset);
    std::uint32_t shown = 0;
    for (; item != nullptr && shown < length; item = item->pkt_ptr, skip = 0) {
        const std::uint32_t count = std::min<std::uint32_t>(length - shown, item->used - skip);
        if (count == 0) continue;
        *end = duplicate(item, skip, count, &dsm_duplicate_pool, file, line);
        if (*end == nullptr) {
            dsm_free_packet(out, file, line);
            return 0;
        }
        end = &(*end)->pkt_ptr;
        shown += count;
    }
    return shown;
}

// Leaves the first `offset` bytes in `packet` and gives the others to `rest`. An offset at or
// behind the end succeeds without writing `rest`, so set that to null beforehand.
bool dsm_split_packet(dsm_item_type** packet, dsm_item_type** rest, std::uint32_t offset,
                      dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    const auto [before, item, skip] = find(*packet, offset);
    if (item == nullptr) return true;
    // A cut between two items needs no new item. At offset 0 of a packet with bytes in its first
    // item, everything moves to `rest` and `packet` becomes null.
    if (skip == 0) {
        (before != nullptr ? before->pkt_ptr : *packet) = nullptr;
        *rest = item;
        return true;
    }
    // A cut inside an item leaves both halves on the same area: of 100 bytes cut at 60, the
    // duplicate shows the last 40. The extra reference then keeps a later append to the first half
    // from writing over them. Until this succeeds the packet is unchanged.
    dsm_item_type* behind = duplicate(item, skip, item->used - skip, pool, file, line);
    if (behind == nullptr) return false;
    behind->pkt_ptr = item->pkt_ptr;
    item->pkt_ptr = nullptr;
    item->used = skip;
    *rest = behind;
    return true;
}
