/*
 * Keeps equal-sized elements on a last-in, first-out list whose links lie in the unused elements
 * themselves. Initialisation lays out a first block; an allocation pops the list and, when that is
 * empty, may add a block and pop again. Allocating and freeing hold the pool's lock, since the
 * helpers that change the list take none themselves.
 */
#include "core/power/coreutils/core_pool.h"

#include <algorithm>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"

struct core_pool_block {
    core_pool_block* next;
    std::uint32_t size;
};

namespace {

struct FreeElement {
    FreeElement* next;
};

void push(core_pool& pool, void* element) {
    auto* freed = static_cast<FreeElement*>(element);
    freed->next = static_cast<FreeElement*>(pool.free_list);
    pool.free_list = freed;
}

void* pop(core_pool& pool) {
    auto* element = static_cast<FreeElement*>(pool.free_list);
    if (element != nullptr) pool.free_list = element->next;
    return element;
}

std::uint32_t block_size(std::uint32_t count, std::uint32_t element_size) {
    // Room for the elements and the header before them: 3 elements of 12 bytes take 36 + 8 = 44
    // bytes.
    return count * element_size + sizeof(core_pool_block);
}

bool add_block(core_pool& pool, std::uint32_t size) {
    auto* block = static_cast<core_pool_block*>(pool.grow(size));
    if (block == nullptr) return false;
    *block = {pool.blocks, size};
    pool.blocks = block;
    pool.block_count = (size - sizeof *block) / pool.element_size;
    ++pool.blocks_added;

    auto* first = reinterpret_cast<std::uint8_t*>(block + 1);
    // Pushed from the last to the first, so that a fresh block is handed out in rising addresses.
    for (std::uint32_t i = pool.block_count; i > 0; --i) {
        push(pool, first + (i - 1) * pool.element_size);
    }
    return true;
}

}  // namespace

void core_pool_init(core_pool* pool, const core_pool_config& config) {
    *pool = {};
    // An unused element has to hold the link, so a size of 1 becomes 4.
    pool->element_size = std::max<std::uint32_t>(config.element_size, sizeof(FreeElement));
    if (config.growth_count != 0) {
        pool->growth_size = block_size(config.growth_count, pool->element_size);
    }
    pool->grow = heap::malloc;
    pool->lock = core_mutex_create(kCoreMutexPlain, 0);
    const std::uint32_t size = block_size(config.initial_count, pool->element_size);
    if (!add_block(*pool, size)) ERR_FATAL("core_pool", __LINE__, size, 0, 0);
}

void* core_pool_alloc(core_pool* pool) {
    CoreLock lock(pool->lock);
    if (void* element = pop(*pool)) return element;
    const bool grown =
        pool->grow != nullptr && pool->growth_size != 0 && add_block(*pool, pool->growth_size);
    // Still under the lock, so no other thread can empty the new block before this pop.
    return grown ? pop(*pool) : nullptr;
}

void core_pool_free(core_pool* pool, void* element) {
    if (element == nullptr) ERR_FATAL("core_pool", __LINE__, pool, 0, 0);
    CoreLock lock(pool->lock);
    push(*pool, element);
}
