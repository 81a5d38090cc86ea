// Elements of one size, taken from blocks that are added when they run out and never given back.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/power/coreutils/core_mutex.h"

struct core_pool_config {
    std::uint32_t element_size;   // at least 4 are used
    std::uint32_t initial_count;  // elements of the first block
    std::uint32_t growth_count;   // of each later block; 0: there is none
};

struct core_pool {
    struct core_pool_block* blocks;
    std::uint32_t growth_size;  // bytes
    std::uint32_t block_count;  // elements of the newest block
    void* free_list;
    std::uint32_t element_size;
    std::uint32_t blocks_added;
    void* (*grow)(std::size_t size);
    core_mutex* lock;
};
static_assert(sizeof(core_pool) == 32);

void core_pool_init(core_pool* pool, const core_pool_config& config);  // no memory: fatal
void* core_pool_alloc(core_pool* pool);                                // null when exhausted
void core_pool_free(core_pool* pool, void* element);                   // null is fatal
