// What an address stands for.
#include <atomic>

#include "core/kernel/memory/memory.h"
#include "core/kernel/memory/ranges.h"
#include "core/memory/heap.h"
#include "platform/hw/pages.h"

int kron_mapping_create(std::uint32_t virtual_address, std::uint32_t physical, std::uint32_t size,
                        std::uint32_t cache, std::uint32_t permissions) {
    if (virtual_address != physical || size == 0) return kKronBadArgument;

    const MappedRange wanted = pages_around(physical, size, cache, permissions);
    MappedRange* known = nullptr;
    if (range_find(wanted, &known) == RangeMatch::kFits) {
        ++known->users;
        return kKronOk;
    }
    auto* range = static_cast<MappedRange*>(heap::malloc(sizeof(MappedRange)));
    if (range == nullptr) return kKronNoMemory;
    *range = wanted;
    range_add(*range);
    return kKronOk;
}

int kron_mem_region_phys_to_virt(std::uint32_t* virtual_address, std::uint32_t physical,
                                 std::uint32_t size, std::uint32_t cache,
                                 std::uint32_t permissions) {
    if (virtual_address == nullptr) return kKronBadArgument;
    *virtual_address = kAnyAddress;
    MappedRange* range = nullptr;
    switch (range_find(pages_around(physical, size, cache, permissions), &range)) {
        case RangeMatch::kNone:
            return kKronNotMapped;
        case RangeMatch::kOther:
            return kKronMismatch;
        case RangeMatch::kFits:
            break;
    }
    *virtual_address = physical;
    return kKronOk;
}

std::uint32_t kron_lookup_physaddr(const void* address) {
    const auto value = reinterpret_cast<std::uintptr_t>(address);
    return hw::is_mapped(value) ? value : 0;
}

int kron_mem_cache_clean(const void* address, std::uint32_t size, CacheOperation, Cache) {
    if (address == nullptr || size == 0) return kKronBadArgument;
    // Every device of this board sees the caches; what is left to do is to keep the order.
    std::atomic_thread_fence(std::memory_order_seq_cst);
    return kKronOk;
}
