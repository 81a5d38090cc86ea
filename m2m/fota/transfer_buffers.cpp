#include "m2m/fota/transfer_buffers.h"

#include <algorithm>
#include <iterator>

#include "core/kernel/memory/memory.h"

namespace {

struct Slot {
    kron_mem_region_t region;
    void* buffer;  // null: free
};
Slot slots[4];

Slot* find(const void* buffer) {
    Slot* slot = std::ranges::find(slots, buffer, &Slot::buffer);
    return slot != std::end(slots) ? slot : nullptr;
}

}  // namespace

void* fota_flash_dma_alloc(std::uint32_t size) {
    Slot* slot = find(nullptr);
    if (slot == nullptr) return nullptr;
    kron_mem_region_attr_t attr;
    kron_mem_region_attr_init(&attr);
    attr.cache = kCacheUncached;
    attr.permissions = kPermitAll;
    if (kron_mem_region_create(&slot->region, size, DEFAULT_PHYSPOOL, &attr) != kKronOk) {
        return nullptr;
    }
    kron_mem_region_attr_get(slot->region, &attr);
    slot->buffer = reinterpret_cast<void*>(attr.virtual_address);
    return slot->buffer;
}

void fota_flash_dma_free(void* buffer) {
    Slot* slot = buffer != nullptr ? find(buffer) : nullptr;
    if (slot == nullptr) return;
    kron_mem_region_delete(slot->region);
    *slot = {};
}
