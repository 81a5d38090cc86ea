// Memory that a monitor call may name: a region of its own, uncached and zeroed.
#pragma once

#include <cstdint>
#include <span>

#include "core/kernel/memory/memory.h"

// A buffer that lives for good is made with `new`: no region is deleted once the kernel has
// stopped.
struct scm_buffer {
    explicit scm_buffer(std::uint32_t wanted) : size(wanted) {}
    ~scm_buffer() { kron_mem_region_delete(region); }
    scm_buffer(const scm_buffer&) = delete;
    scm_buffer& operator=(const scm_buffer&) = delete;

    std::span<std::uint8_t> bytes() const { return {address, size}; }
    int clean_cache(CacheOperation operation = CacheOperation::kClean) const {
        return kron_mem_cache_clean(address, size, operation, Cache::kData);
    }

    kron_mem_region_t region = nullptr;  // null until it is created
    std::uint8_t* address = nullptr;
    std::uint32_t physical = 0;
    const std::uint32_t size;
};

// 0, or the memory service's error.
[[nodiscard]] int create_scm_buffer(scm_buffer& buffer, kron_mem_pool_t pool = DEFAULT_PHYSPOOL);
