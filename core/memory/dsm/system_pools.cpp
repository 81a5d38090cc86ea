// The pools that data services share.

#include "core/memory/dsm/dsm.h"
#include "core/services/diag/event/event.h"

// Static storage starts out zeroed, as dsm_init_pool needs in order to see that a pool is new.
dsm_pool_mgmt_type dsm_small_pool;
dsm_pool_mgmt_type dsm_large_pool;
dsm_pool_mgmt_type dsm_duplicate_pool;

namespace {

// Larger than one small item, which holds 128 bytes: a 300-byte request gets one item, and the
// push functions chain the others.
constexpr std::uint32_t kLargestSmallRequest = 512;

// On another boundary fewer items would fit.
alignas(64) std::uint8_t small_area[25119];
alignas(64) std::uint8_t large_area[109231];
alignas(64) std::uint8_t duplicate_area[6831];

// Duplicates have item size 0 because they show bytes that lie in the area of another item.
constexpr struct {
    dsm_pool_mgmt_type* pool;
    std::uint8_t* area;
    std::uint32_t bytes;
    std::uint32_t item_size;
} kPools[] = {
    {&dsm_small_pool, small_area, sizeof small_area, 128},
    {&dsm_large_pool, large_area, sizeof large_area, 1024},
    {&dsm_duplicate_pool, duplicate_area, sizeof duplicate_area, 0},
};

// Ids count per pool: id 0 stands for 3 free items in the small pool and for 1 in the large one.
constexpr struct {
    dsm_pool_mgmt_type* pool;
    std::uint8_t id;
    std::uint8_t free_items;
} kLevels[] = {
    {&dsm_small_pool, 0, 3},   {&dsm_small_pool, 1, 6},      {&dsm_small_pool, 2, 10},
    {&dsm_small_pool, 3, 10},  {&dsm_small_pool, 4, 10},     {&dsm_small_pool, 5, 10},
    {&dsm_small_pool, 6, 10},  {&dsm_small_pool, 7, 10},     {&dsm_small_pool, 8, 10},
    {&dsm_small_pool, 9, 20},  {&dsm_small_pool, 10, 20},    {&dsm_small_pool, 11, 20},
    {&dsm_large_pool, 0, 1},   {&dsm_large_pool, 2, 3},      {&dsm_large_pool, 3, 7},
    {&dsm_large_pool, 6, 7},   {&dsm_large_pool, 7, 7},      {&dsm_large_pool, 10, 11},
    {&dsm_large_pool, 11, 11}, {&dsm_duplicate_pool, 6, 25}, {&dsm_duplicate_pool, 10, 50},
};

// 1: the large pool is short. 0: the small one too.
void report_shortage(std::uint8_t what) {
    const std::uint8_t payload[] = {1, what};
    event_report_payload(1926, sizeof payload, payload);
}

}  // namespace

// Levels come second, since setting up a new pool clears them.
void dsm_init() {
    for (const auto& [pool, area, bytes, item_size] : kPools) {
        dsm_init_pool(pool, area, bytes, item_size, 0, 0);
    }
    for (const auto& [pool, id, free_items] : kLevels) {
        dsm_reg_mem_event_level(pool, id, free_items);
    }
}

// The size alone picks the pool; the pool argument is ignored. Small requests may always move to
// the large pool, while large ones move to the small pool just with `fallback`. So 600 bytes
// without it give null once the large pool is empty.
dsm_item_type* dsm_ds_new_buffer_by_size(dsm_pool_mgmt_type*, std::uint32_t size, bool fallback,
                                         const char* file, std::uint32_t line) {
    const bool small = size <= kLargestSmallRequest;
    dsm_item_type* item = dsm_new_buffer(small ? &dsm_small_pool : &dsm_large_pool, file, line);
    if (item != nullptr || (!small && !fallback)) return item;
    return dsm_new_buffer(small ? &dsm_large_pool : &dsm_small_pool, file, line);
}

// Takes an item where more than `threshold` are free, the large pool first: with a threshold of
// 10, a pool with 10 free counts as short. Shortages are reported even if the small pool then
// serves the request.
dsm_item_type* dsm_ds_new_buffer_flow(dsm_pool_mgmt_type*, bool fallback, std::uint32_t threshold,
                                      const char* file, std::uint32_t line) {
    const bool small_has_room = threshold < dsm_small_pool.free_count;
    if (threshold < dsm_large_pool.free_count) {
        dsm_item_type* item = dsm_new_buffer(&dsm_large_pool, file, line);
        // An allocation can fail in spite of the count, and then the small pool is tried if
        // allowed.
        if (item != nullptr || !fallback || !small_has_room) return item;
    }
    report_shortage(1);
    if (!small_has_room) report_shortage(0);
    if (!fallback || !small_has_room) return nullptr;
    return dsm_new_buffer(&dsm_small_pool, file, line);
}

// For the two shared pools the item may come from either one. Any other pool is used as given,
// whatever the size and `fallback`.
dsm_item_type* dsm_new_buffer_any(dsm_pool_mgmt_type* pool, std::uint32_t size, bool fallback,
                                  const char* file, std::uint32_t line) {
    if (pool == &dsm_small_pool || pool == &dsm_large_pool) {
        return dsm_ds_new_buffer_by_size(pool, size, fallback, file, line);
    }
    return dsm_new_buffer(pool, file, line);
}
