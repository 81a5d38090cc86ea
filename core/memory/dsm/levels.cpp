// Levels of free items, at which a pool's users are throttled and resumed.
#include <algorithm>
#include <iterator>

#include "core/debugtools/err.h"
#include "core/memory/dsm/internal.h"

namespace {

using namespace dsm;

// Ids start at 0, so no lookup can match a free slot.
constexpr std::int8_t kEmpty = -2;
constexpr int kLevels = std::size(dsm_pool_mgmt_type{}.levels);

dsm_level_type* find_level(dsm_pool_mgmt_type& pool, std::uint32_t id) {
    if (id >= kLevels) ERR_FATAL("dsm_pool", __LINE__, &pool, id, 0);
    for (dsm_level_type& level : pool.levels) {
        if (level.id == static_cast<int>(id)) return &level;
    }
    return nullptr;
}

dsm_level_type& registered_level(dsm_pool_mgmt_type& pool, std::uint32_t id) {
    dsm_level_type* level = find_level(pool, id);
    if (level == nullptr) ERR_FATAL("dsm_pool", __LINE__, &pool, id, 0);
    return *level;
}

// The index of the highest level reached; -1 means that none is.
void require_level(const dsm_pool_mgmt_type& pool) {
    if (pool.level >= kLevels) ERR_FATAL("dsm_pool", __LINE__, &pool, pool.level, 0);
}

// Used slots come first, the fewest free items in front.
bool comes_before(const dsm_level_type& a, const dsm_level_type& b) {
    // Free slots must sort last, because their count of 0 would otherwise put them in front.
    if ((a.id == kEmpty) != (b.id == kEmpty)) return b.id == kEmpty;
    return a.free_items < b.free_items;
}

// The next level up, when the free items reach it.
dsm_level_type* reached(dsm_pool_mgmt_type& pool) {
    if (pool.level + 1 >= kLevels) return nullptr;
    dsm_level_type& next = pool.levels[pool.level + 1];
    // With levels at 1, 2 and 3 and index 1, the one at 3 is reached once 3 items are free. A free
    // slot ends the climb.
    return next.id != kEmpty && next.free_items <= pool.free_count ? &next : nullptr;
}

}  // namespace

namespace dsm {

void clear_levels(dsm_pool_mgmt_type& pool) {
    pool.level = -1;
    for (dsm_level_type& level : pool.levels) level = {kEmpty, 0, 0, nullptr, nullptr};
}

void levels_after_take(dsm_pool_mgmt_type& pool) {
    require_level(pool);
    // Loops because levels may share a count: two levels at 10 both fall when 9 are left. The
    // index moves before the callback runs.
    while (pool.level >= 0 && pool.levels[pool.level].free_items > pool.free_count) {
        const dsm_level_type& left = pool.levels[pool.level--];
        if (left.falling != nullptr) left.falling(&pool, left.id, 0);
    }
}

// Climbs from the lowest level not yet reached, so callbacks come in rising order, the reverse of
// falling.
void levels_after_return(dsm_pool_mgmt_type& pool) {
    require_level(pool);
    while (const dsm_level_type* next = reached(pool)) {
        ++pool.level;
        if (next->rising != nullptr) next->rising(&pool, next->id, 1);
    }
}

}  // namespace dsm

void dsm_reg_mem_event_level(dsm_pool_mgmt_type* pool, std::uint32_t id, std::uint32_t free_items) {
    dsmi_verify_pool(pool);
    const LockGuard lock(pool->lock);
    dsm_level_type* level = find_level(*pool, id);
    // A known id is moved to its new count and keeps its callbacks; a new id takes a free slot,
    // and having none left is fatal.
    if (level == nullptr) {
        level = std::find_if(std::begin(pool->levels), std::end(pool->levels),
                             [](const dsm_level_type& slot) { return slot.id == kEmpty; });
        if (level == std::end(pool->levels)) ERR_FATAL("dsm_pool", __LINE__, pool, id, 0);
    }
    level->id = id;
    level->free_items = free_items;
    // Sorting moves whole slots, which makes the old index meaningless. It is counted again from
    // the bottom, without calling anybody, so registering a level reports nothing by itself.
    std::stable_sort(std::begin(pool->levels), std::end(pool->levels), comes_before);
    pool->level = -1;
    while (reached(*pool) != nullptr) ++pool->level;
}

void dsm_reg_mem_event_cb(dsm_pool_mgmt_type* pool, std::uint32_t id, std::uint32_t rising,
                          dsm_level_callback callback) {
    dsmi_verify_pool(pool);
    if (rising > 1) ERR_FATAL("dsm_pool", __LINE__, pool, id, rising);
    const LockGuard lock(pool->lock);
    // The level must be registered first. The callback waits for the next crossing, even if the
    // level is already reached.
    dsm_level_type& level = registered_level(*pool, id);
    (rising != 0 ? level.rising : level.falling) = callback;
}

std::uint16_t dsm_get_mem_event_level(dsm_pool_mgmt_type* pool, std::uint32_t id) {
    dsmi_verify_pool(pool);
    const LockGuard lock(pool->lock);
    // Returns the count the level was set to, not the number of items free now; an id without a
    // level is fatal.
    return registered_level(*pool, id).free_items;
}
