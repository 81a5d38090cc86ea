/*
 * Takes items from a pool's stack of free ones and gives them back, checking an item's marks on
 * the way out and on the way in. A taken item starts with one reference and goes back when the
 * last is dropped; a duplicate that goes back then drops its reference to the item whose data it
 * showed. Counts and stack change under the pool's lock, which is still held while the level and
 * free callbacks run.
 */
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/memory/dsm/internal.h"
#include "core/services/msg/msg.h"

// When set, returned items are overwritten, so that data read after a free stands out.
bool dsm_fill_freed = false;

namespace {

using namespace dsm;

// Read from a RAM dump: the line that last touched an item which was then freed twice.
char freed_twice_line[8];

// With the pool locked, as the next one.
std::uint8_t drop_reference(dsm_item_type* item) {
    // Tested before the decrement, which would turn 0 into 255 and hide the second free.
    if (item->references == 0) {
        std::snprintf(freed_twice_line, sizeof freed_twice_line, "%lu:", item->line + 0ul);
        ERR_FATAL("dsmi", __LINE__, item, item->line, 0);
    }
    return --item->references;
}

void return_to_pool(dsm_item_type* item, const char* file, std::uint32_t line) {
    dsm_pool_mgmt_type& pool = *item->pool;
    // Resetting leaves cookie and reference count alone. The touch records where the item was
    // freed, which is the line a second free reports.
    dsm_item_reset(item);
    dsm_item_touch(item, file, line);
    if (dsm_fill_freed) std::memset(data_area(item), kFreedFill, pool.item_size);

    if (pool.free_count >= pool.item_count) {
        ERR_FATAL("dsm", __LINE__, &pool, pool.free_count, pool.item_count);
    }
    pool.free_stack[pool.free_count++] = item;
    pool.highest_free_read = std::max(pool.highest_free_read, pool.free_count);
    if (pool.free_callback != nullptr) pool.free_callback(pool.free_argument, item);
    levels_after_return(pool);
}

// A duplicate keeps the item whose data it shows until it goes itself: that one is then returned.
dsm_item_type* release(dsm_item_type* item, const char* file, std::uint32_t line) {
    const LockGuard lock(item->pool->lock);
    if (drop_reference(item) != 0) return nullptr;
    // Read first, because returning the item clears the pointer.
    dsm_item_type* source = item->dup_ptr;
    return_to_pool(item, file, line);
    return source;
}

}  // namespace

void dsmi_verify_item(const dsm_item_type* item) {
    if (item == nullptr || item->cookie != kItemCookie) ERR_FATAL("dsmi", __LINE__, item, 0, 0);
    dsmi_verify_pool(item->pool);
    const std::uint8_t* area = data_area(item);
    const std::uint8_t* end = area + item->pool->item_size;
    std::uint32_t trailer_cookie;
    std::memcpy(&trailer_cookie, end, sizeof trailer_cookie);
    if (trailer_cookie != kTrailerCookie) {
        ERR_FATAL("dsmi", __LINE__, item, trailer_cookie, item->line);
    }
    // A duplicate's data pointer leads into another item, so the bounds of its own area say
    // nothing about it.
    if (item->dup_ptr != nullptr || item->pool->item_size == 0) return;
    // The pointer is checked first, so the remaining room cannot be negative. With data at offset
    // 10 of 128, up to 118 bytes may be used.
    if (item->data_ptr < area || item->data_ptr > end || item->used > end - item->data_ptr) {
        ERR_FATAL("dsmi", __LINE__, item, item->data_ptr, item->used);
    }
}

void dsmi_ref_inc(dsm_item_type* item) {
    const LockGuard lock(item->pool->lock);
    if (item->references == 0) ERR_FATAL("dsmi", __LINE__, item, item->line, 0);
    ++item->references;
}

// Only counts: at 0 the item is not put back here.
std::uint8_t dsmi_ref_dec(dsm_item_type* item) {
    const LockGuard lock(item->pool->lock);
    return drop_reference(item);
}

void dsm_item_reset(dsm_item_type* item) {
    q_link(item, &item->link);
    item->pkt_ptr = nullptr;
    item->dup_ptr = nullptr;
    item->data_ptr = data_area(item);
    item->app_field = 0;
    item->app_ptr = nullptr;
    item->size = item->pool->item_size;
    item->used = 0;
    item->kind = 0;
    item->priority = 0;
}

void dsm_item_touch(dsm_item_type* item, const char* file, std::uint32_t line) {
    item->file = file;
    item->line = line;
}

dsm_item_type* dsm_new_buffer(dsm_pool_mgmt_type* pool, const char* file, std::uint32_t line) {
    dsmi_verify_pool(pool);
    const LockGuard lock(pool->lock);
    if (pool->free_count == 0) {
        MSG_TEXT(kMsgError, "pool %p is empty, %s:%u", static_cast<void*>(pool), file,
                 unsigned(line));
        return nullptr;
    }
    if (pool->free_count > pool->item_count) {
        ERR_FATAL("dsm", __LINE__, pool, pool->free_count, pool->item_count);
    }
    dsm_item_type* item = pool->free_stack[--pool->free_count];
    pool->lowest_free = std::min(pool->lowest_free, pool->free_count);
    pool->lowest_free_read = std::min(pool->lowest_free_read, pool->free_count);
    if (item->references != 0) ERR_FATAL("dsm", __LINE__, item, item->references, item->line);
    item->references = 1;
    dsm_item_touch(item, file, line);
    // Comes before the reset, which would wipe out the traces of a write to the free item's
    // fields.
    dsmi_verify_item(item);
    levels_after_take(*pool);
    dsm_item_reset(item);
    return item;
}

dsm_item_type* dsm_new_buffer_reserved(dsm_pool_mgmt_type* pool, std::uint32_t reserve,
                                       const char* file, std::uint32_t line) {
    dsmi_verify_pool(pool);
    // Checked before taking, so a refusal costs no item. Reserving the whole item is allowed and
    // leaves a size of 0.
    if (reserve > pool->item_size) {
        MSG_TEXT(kMsgError, "no %u bytes in front, %s:%u", unsigned(reserve), file, unsigned(line));
        return nullptr;
    }
    dsm_item_type* item = dsm_new_buffer(pool, file, line);
    if (item == nullptr) return nullptr;
    item->data_ptr += reserve;
    item->size -= reserve;
    return item;
}

dsm_item_type* dsm_free_buffer(dsm_item_type* item, const char* file, std::uint32_t line) {
    if (item == nullptr) return nullptr;
    dsmi_verify_item(item);
    // Kept for the caller, who frees a packet item by item. The loop follows the duplicate's
    // source, not the packet.
    dsm_item_type* next = item->pkt_ptr;
    while (item != nullptr) item = release(item, file, line);
    return next;
}
