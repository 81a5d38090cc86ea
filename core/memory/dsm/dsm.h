// Data-service memory: fixed-size buffers from pools, chained into packets.
//
// Every call ends in the caller's file and line, which are kept in the items it touches. Left out,
// they are filled in. Calls lock the pool, so none may be made from an interrupt.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/services/utils/queue.h"

struct dsm_pool_mgmt_type;

// Followed by the data area (the pool's item size) and a trailer word.
struct dsm_item_type {
    q_link_type link;  // for queues of packets
    std::uint32_t reserved;
    dsm_item_type* pkt_ptr;  // next item of the packet
    dsm_item_type* dup_ptr;  // the item whose data a duplicate shows, else null
    std::uint8_t* data_ptr;
    std::uint32_t app_field;  // the owner's
    void* app_ptr;            // the owner's
    dsm_pool_mgmt_type* pool;
    std::uint16_t size;  // bytes that fit from `data_ptr` on
    std::uint16_t used;  // valid bytes from `data_ptr` on
    std::uint8_t references;
    std::uint8_t kind;
    std::uint8_t priority;
    std::uint8_t reserved_byte;
    const char* file;
    std::uint32_t line;
    std::uint32_t cookie;
};
static_assert(sizeof(dsm_item_type) == 52);

inline constexpr std::uint8_t kDsmHighPriority = 0x7F;  // passes the others in a watermark queue

#define DSM_CALLER const char *file = __builtin_FILE(), std::uint32_t line = __builtin_LINE()

// ---- Pools

// `rising` tells the direction in which the level was crossed. The pool is locked.
using dsm_level_callback = void (*)(dsm_pool_mgmt_type* pool, std::int8_t level,
                                    std::uint32_t rising);
using dsm_free_callback = void (*)(void* argument, dsm_item_type* item);

struct dsm_level_type {
    std::int8_t id;  // -2: empty
    std::uint8_t reserved;
    std::uint16_t free_items;
    dsm_level_callback rising;
    dsm_level_callback falling;
};

struct dsm_pool_mgmt_type {  // zeroed by its owner before `dsm_init_pool`
    std::uint32_t cookie;
    dsm_item_type* first;
    dsm_item_type** free_stack;
    std::uint16_t free_count;
    std::uint16_t item_count;
    std::uint16_t item_size;  // 0: items that only show other items' data
    std::uint16_t pad;
    std::uint16_t lowest_free;        // since the start
    std::uint16_t lowest_free_read;   // since the last `dsm_pool_get_stats`
    std::uint16_t highest_free_read;  // likewise
    std::int8_t level;                // the last one that is reached, -1: none
    std::uint8_t reserved;
    dsm_level_type levels[25];
    dsm_free_callback free_callback;
    void* free_argument;
    dsm_pool_mgmt_type* next;
    std::uint32_t id;
    const char* file;
    std::uint32_t line;
    kron_mutex_t* lock;
};
static_assert(sizeof(dsm_level_type) == 12 && sizeof(dsm_pool_mgmt_type) == 356);

struct dsm_pool_stats_type {
    dsm_pool_mgmt_type* pool;
    std::uint16_t item_count;
    std::uint16_t free_count;
    std::uint16_t lowest_free;
    std::uint16_t highest_free;
};
static_assert(sizeof(dsm_pool_stats_type) == 12);

// Returns the number of items that fit into the area: each needs its size, rounded up to 32, the
// pad and 60 bytes. An area on a 64-byte boundary loses 12 bytes more.
std::uint16_t dsm_init_pool(dsm_pool_mgmt_type* pool, void* area, std::uint32_t bytes,
                            std::uint32_t item_size, std::uint32_t pad, std::uint32_t id,
                            DSM_CALLER);
void dsm_remove_pool(dsm_pool_mgmt_type* pool);  // with an item out: fatal

// Calls back when the number of free items reaches a level or falls below it. Level ids: 0 to 24.
void dsm_reg_mem_event_level(dsm_pool_mgmt_type* pool, std::uint32_t level,
                             std::uint32_t free_items);
void dsm_reg_mem_event_cb(dsm_pool_mgmt_type* pool, std::uint32_t level, std::uint32_t rising,
                          dsm_level_callback callback);
std::uint16_t dsm_get_mem_event_level(dsm_pool_mgmt_type* pool, std::uint32_t level);
void dsm_pool_set_free_cb(dsm_pool_mgmt_type* pool, dsm_free_callback callback, void* argument);
void dsm_pool_get_stats(dsm_pool_mgmt_type* pool, dsm_pool_stats_type* out);

// The system's pools, made by the start-up row `dsm`.
extern dsm_pool_mgmt_type dsm_small_pool;      // 128 items of 128 bytes
extern dsm_pool_mgmt_type dsm_large_pool;      // 100 items of 1024 bytes
extern dsm_pool_mgmt_type dsm_duplicate_pool;  // 100 items without data of their own
void dsm_init();

// ---- Items. Null when the pool is empty.

dsm_item_type* dsm_new_buffer(dsm_pool_mgmt_type* pool, DSM_CALLER);
// With room for later prepends in front of the data.
dsm_item_type* dsm_new_buffer_reserved(dsm_pool_mgmt_type* pool, std::uint32_t reserve, DSM_CALLER);

// From the small or the large system pool, whichever `pool` names: up to 512 bytes from the small
// one first; more from the large one, and from the small one only with `fallback`.
dsm_item_type* dsm_ds_new_buffer_by_size(dsm_pool_mgmt_type* pool, std::uint32_t size,
                                         bool fallback, DSM_CALLER);
// From the large pool, or with `fallback` from the small one, while more than `threshold` items are
// free there.
dsm_item_type* dsm_ds_new_buffer_flow(dsm_pool_mgmt_type* pool, bool fallback,
                                      std::uint32_t threshold, DSM_CALLER);
// By size for a data-service pool, else from `pool`.
dsm_item_type* dsm_new_buffer_any(dsm_pool_mgmt_type* pool, std::uint32_t size, bool fallback,
                                  DSM_CALLER);

// Drops one reference; returns the next item of the packet.
dsm_item_type* dsm_free_buffer(dsm_item_type* item, DSM_CALLER);
void dsm_item_reset(dsm_item_type* item);
void dsm_item_touch(dsm_item_type* item, DSM_CALLER);

// ---- Packets. `packet` is the address of the pointer to the first item, which may be null.

void dsm_free_packet(dsm_item_type** packet, DSM_CALLER);
std::uint32_t dsm_length_packet(const dsm_item_type* packet);
void dsm_append(dsm_item_type** packet, dsm_item_type** tail, DSM_CALLER);

// Write `length` bytes behind or in front of the packet and return how many were written: fewer
// when the pool ran empty. Null data: the bytes are only counted. In front it is all or nothing.
std::uint32_t dsm_pushdown_tail_ext(dsm_item_type** packet, const void* data, std::uint32_t length,
                                    dsm_pool_mgmt_type* pool, DSM_CALLER);
std::uint32_t dsm_pushdown_ext(dsm_item_type** packet, const void* data, std::uint32_t length,
                               dsm_pool_mgmt_type* pool, DSM_CALLER);
std::uint32_t dsm_pushdown_tail(dsm_item_type** packet, const void* data, std::uint32_t length,
                                dsm_pool_mgmt_type* pool, DSM_CALLER);
std::uint32_t dsm_pushdown(dsm_item_type** packet, const void* data, std::uint32_t length,
                           dsm_pool_mgmt_type* pool, DSM_CALLER);
// As `dsm_pushdown`; what needs a new item lies at its end, with room for the next header in front.
std::uint32_t dsm_pushdown_packed(dsm_item_type** packet, const void* data, std::uint32_t length,
                                  dsm_pool_mgmt_type* pool, DSM_CALLER);

// Remove up to `count` bytes from the front, copied to `buffer` unless that is null, and return how
// many there were. Emptied items are freed.
std::uint32_t dsm_pullup_ext(dsm_item_type** packet, void* buffer, std::uint32_t count, DSM_CALLER);
std::uint16_t dsm_pullup(dsm_item_type** packet, void* buffer, std::uint16_t count, DSM_CALLER);

// Remove a big-endian number from the front. -1 (0 for the 32-bit form) when it is not there whole:
// what there was of it is removed too.
std::int32_t dsm_pull8(dsm_item_type** packet, DSM_CALLER);
std::int32_t dsm_pull16(dsm_item_type** packet, DSM_CALLER);
std::uint32_t dsm_pull32(dsm_item_type** packet, DSM_CALLER);

// Read without changing the packet. The first returns 1, or 0 when there is no such byte. The
// second copies up to `*count` bytes from `*offset` on, moves the offset behind them and stores how
// many they were.
int dsm_peek_byte(const dsm_item_type* packet, std::uint32_t offset, std::uint8_t* out);
void dsm_seek_extract(dsm_item_type** packet, std::uint32_t* offset, void* to,
                      std::uint32_t* count);

// A new packet that shows the same bytes without copying them. Returns how many it shows: fewer
// than asked for when the packet ends before, 0 (and null in `*out`) when the duplicate pool is
// empty.
std::uint32_t dsm_dup_packet(dsm_item_type** out, dsm_item_type* packet, std::uint32_t offset,
                             std::uint32_t length, DSM_CALLER);
// Moves the bytes from `offset` on to `*rest`, which is null before. An item in which the border
// falls is shown from both sides; that takes an item of `pool`. False, and nothing is changed, when
// the pool is empty.
[[nodiscard]] bool dsm_split_packet(dsm_item_type** packet, dsm_item_type** rest,
                                    std::uint32_t offset, dsm_pool_mgmt_type* pool, DSM_CALLER);

// ---- What the pool and packet calls are made of. Misuse is fatal.

void dsmi_lock_create(kron_mutex_t** lock);
void dsmi_lock_destroy(kron_mutex_t** lock);
void dsmi_lock(kron_mutex_t** lock);
void dsmi_unlock(kron_mutex_t** lock);
void dsmi_verify_pool(const dsm_pool_mgmt_type* pool);
void dsmi_verify_item(const dsm_item_type* item);
void dsmi_ref_inc(dsm_item_type* item);
std::uint8_t dsmi_ref_dec(dsm_item_type* item);  // the new count

// Fills the data of freed items with 0xAA, so that a late reader is noticed.
extern bool dsm_fill_freed;
