/*
 * Turns a caller's memory area into a pool of equally sized items, and takes pools out of use
 * again. dsm_init_pool lays the items out at a fixed stride with a stack of free-item pointers
 * behind them in the same area, marks pool and items with cookies, and links the pool into the
 * list at first_pool. The other functions check the pool cookie before they touch the pool, and
 * removal demands that every item is back.
 */
#include <algorithm>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/memory/dsm/internal.h"
#include "core/services/msg/msg.h"

namespace {

using namespace dsm;

// A multiple of 32, so rounding up cannot push a size beyond 16 bits.
constexpr std::uint32_t kLargestItem = 0xFFE0;
// Eight more than a multiple of 32, which aligning_pad returns unchanged.
constexpr std::uint32_t kLargestPad = 0xFFE8;
constexpr std::uint32_t kAreaAlignment = 64;
constexpr std::uint32_t kItemOverhead = sizeof(dsm_item_type) + sizeof kTrailerCookie;

dsm_pool_mgmt_type* first_pool = nullptr;  // the newest

std::uint32_t rounded(std::uint32_t value, std::uint32_t unit) {
    return (value + unit - 1) / unit * unit;
}

// With this pad the data areas lie on 32-byte boundaries.
std::uint32_t aligning_pad(std::uint32_t wanted) {
    // Yields 8, 40, 72 and so on: a wish for 9 becomes 40, one for 41 becomes 72. Small wishes are
    // caught first, as subtracting 8 would wrap below zero.
    return wanted <= 8 ? 8 : rounded(std::min(wanted, kLargestPad) - 8, 32) + 8;
}

dsm_item_type* item_at(const dsm_pool_mgmt_type& pool, std::uint32_t index) {
    const std::uint32_t stride = pool.item_size + pool.pad + kItemOverhead;
    return reinterpret_cast<dsm_item_type*>(reinterpret_cast<std::uint8_t*>(pool.first) +
                                            index * stride);
}

void format(dsm_pool_mgmt_type& pool) {
    for (std::uint32_t i = 0; i < pool.item_count; ++i) {
        dsm_item_type* item = item_at(pool, i);
        *item = {};
        item->pool = &pool;
        dsm_item_reset(item);
        std::memset(data_area(item), kFreedFill, pool.item_size);
        item->cookie = kItemCookie;
        trailer(item) = kTrailerCookie;
        pool.free_stack[i] = item;
    }
}

}  // namespace

void dsmi_verify_pool(const dsm_pool_mgmt_type* pool) {
    // An address this low is a null pointer or a small offset from one, so it is refused before
    // the cookie is read.
    if (err_word(pool) <= 256 || pool->cookie != kPoolCookie) {
        ERR_FATAL("dsm_pool", __LINE__, pool, 0, 0);
    }
}

std::uint16_t dsm_init_pool(dsm_pool_mgmt_type* pool, void* area, std::uint32_t bytes,
                            std::uint32_t item_size, std::uint32_t pad, std::uint32_t id,
                            const char* file, std::uint32_t line) {
    if (pool == nullptr || area == nullptr) ERR_FATAL("dsm_pool", __LINE__, pool, area, 0);
    // Reads the pool before anything is written, so its memory must be zeroed before the first
    // use. A second call ignores the new arguments and keeps the items.
    if (pool->cookie == kPoolCookie) {
        MSG_TEXT(kMsgHigh, "pool %p exists already, %s:%u", static_cast<void*>(pool), file,
                 unsigned(line));
        return pool->item_count;
    }

    *pool = {};
    pool->item_size = rounded(std::min(item_size, kLargestItem), 32);
    pool->pad = aligning_pad(pad);

    const std::uint32_t start = err_word(area);
    const std::uint32_t first = rounded(start, kAreaAlignment) + 4 + pool->pad;
    const std::uint32_t stride = pool->item_size + pool->pad + kItemOverhead;
    // An area too small for the alignment loss gives a pool with no items instead of a wrapped,
    // huge size.
    const std::uint32_t room = bytes > first - start ? bytes - (first - start) : 0;
    // Every item also costs one pointer on the free stack.
    pool->item_count =
        std::min<std::uint32_t>(room / (stride + sizeof(dsm_item_type*)), UINT16_MAX);
    pool->first = reinterpret_cast<dsm_item_type*>(first);
    // The pad lies in front of each item, so none is needed behind the last and the stack starts
    // that much earlier.
    pool->free_stack =
        reinterpret_cast<dsm_item_type**>(first + pool->item_count * stride - pool->pad);
    pool->free_count = pool->lowest_free = pool->lowest_free_read = pool->item_count;
    pool->highest_free_read = pool->item_count;

    pool->cookie = kPoolCookie;
    pool->id = id;
    pool->file = file;
    pool->line = line;
    clear_levels(*pool);
    format(*pool);
    pool->next = first_pool;
    first_pool = pool;
    // Created last, so nothing may use the pool until this call has returned.
    dsmi_lock_create(&pool->lock);
    return pool->item_count;
}

void dsm_remove_pool(dsm_pool_mgmt_type* pool) {
    dsmi_verify_pool(pool);
    // Items still in use point back to this pool, so removing it under them is fatal; the number
    // missing is reported.
    if (pool->free_count != pool->item_count) {
        ERR_FATAL("dsm_pool", __LINE__, pool, pool->item_count - pool->free_count, 0);
    }
    dsm_pool_mgmt_type** place = &first_pool;
    while (*place != nullptr && *place != pool) place = &(*place)->next;
    if (*place == nullptr) ERR_FATAL("dsm_pool", __LINE__, pool, 0, 0);
    *place = pool->next;
    dsmi_lock_destroy(&pool->lock);
    *pool = {};
}

void dsm_pool_set_free_cb(dsm_pool_mgmt_type* pool, dsm_free_callback callback, void* argument) {
    dsmi_verify_pool(pool);
    pool->free_callback = callback;
    pool->free_argument = argument;
}

void dsm_pool_get_stats(dsm_pool_mgmt_type* pool, dsm_pool_stats_type* out) {
    dsmi_verify_pool(pool);
    if (out == nullptr) ERR_FATAL("dsm_pool", __LINE__, pool, 0, 0);
    const LockGuard lock(pool->lock);
    *out = {pool, pool->item_count, pool->free_count, pool->lowest_free_read,
            pool->highest_free_read};
    // Both marks restart from the present count, so each read covers the time since the previous
    // one. `lowest_free` is not reset.
    pool->lowest_free_read = pool->highest_free_read = pool->free_count;
}
