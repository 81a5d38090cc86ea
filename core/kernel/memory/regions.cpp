// Pools and the regions taken from them.
#include <cstring>

#include "core/kernel/memory/memory.h"
#include "core/kernel/memory/ranges.h"
#include "core/memory/heap.h"
#include "platform/hw/pages.h"

struct kron_mem_pool {
    const char* name;
    std::uint32_t left;  // bytes
};

struct kron_mem_region {
    kron_mem_region_attr_t attr;
    kron_mem_pool_t pool;
    bool owns_memory;
    MappedRange range;
};

namespace {

// The installer's work area comes from FOTA_POOL: its size is what an update package may ask for.
kron_mem_pool pools[] = {
    {"DEFAULT_PHYSPOOL", 16 << 20}, {"STATIC_POOL", 4 << 20}, {"FOTA_POOL", 16 << 20},
    {"VAULTCOM_POOL", 1 << 20},     {"HWIO_POOL", 0},  // addresses only
};

// Takes the pages, unless the region is a given range of addresses.
bool take_memory(kron_mem_region& region) {
    if (region.attr.physical != kAnyAddress) return true;
    const std::uint32_t size = region.range.size;
    if (size > region.pool->left) return false;
    void* pages = hw::pages_allocate(size);
    if (pages == nullptr) return false;
    region.pool->left -= size;
    region.owns_memory = true;
    region.attr.physical = region.range.start = reinterpret_cast<std::uintptr_t>(pages);
    return true;
}

}  // namespace

const kron_mem_pool_t DEFAULT_PHYSPOOL = &pools[0];

int kron_mem_pool_attach(const char* name, kron_mem_pool_t* pool) {
    if (name == nullptr || pool == nullptr) return kKronBadArgument;
    for (kron_mem_pool& known : pools) {
        if (std::strcmp(known.name, name) != 0) continue;
        *pool = &known;
        return kKronOk;
    }
    return kKronBadArgument;
}

std::uint32_t kron_mem_pool_free(kron_mem_pool_t pool) { return pool->left; }

int kron_mem_region_attr_init(kron_mem_region_attr_t* attr) {
    if (attr == nullptr) return kKronBadArgument;
    *attr = {0, 0, kCacheNormal, kPermitReadWrite, kAnyAddress, kAnyAddress, 0};
    return kKronOk;
}

int kron_mem_region_create(kron_mem_region_t* region, std::uint32_t size, kron_mem_pool_t pool,
                           const kron_mem_region_attr_t* attr) {
    if (region == nullptr || pool == nullptr || attr == nullptr || size == 0) {
        return kKronBadArgument;
    }
    auto* made = static_cast<kron_mem_region*>(heap::calloc(1, sizeof(kron_mem_region)));
    if (made == nullptr) return kKronNoMemory;

    const std::uint32_t start = attr->physical == kAnyAddress ? 0 : attr->physical;
    made->attr = *attr;
    made->pool = pool;
    made->range = pages_around(start, size, attr->cache, attr->permissions);
    if (!take_memory(*made)) {
        heap::free(made);
        return kKronNoMemory;
    }
    made->attr.virtual_address = made->attr.physical;
    made->attr.size = made->range.size;
    range_add(made->range);
    *region = made;
    return kKronOk;
}

int kron_mem_region_attr_get(kron_mem_region_t region, kron_mem_region_attr_t* attr) {
    if (region == nullptr || attr == nullptr) return kKronBadArgument;
    *attr = region->attr;
    return kKronOk;
}

int kron_mem_region_delete(kron_mem_region_t region) {
    if (region == nullptr) return kKronBadArgument;
    if (region->range.users != 0) return kKronInUse;
    range_remove(region->range);
    if (region->owns_memory) {
        hw::pages_release(reinterpret_cast<void*>(region->range.start), region->range.size);
        region->pool->left += region->range.size;
    }
    heap::free(region);
    return kKronOk;
}
