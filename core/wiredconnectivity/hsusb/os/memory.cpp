/*
 * Allocates uncached memory regions and manages the linked records that hold such buffers. Each
 * region has a heap block in a list, through which usb_free_memory finds it again by its address.
 * rb_queue_init links the records and can give each a buffer; the other rb_ functions follow those
 * links, and rb_free_buffers gives the memory back.
 */
#include "core/wiredconnectivity/hsusb/os/memory.h"

#include <utility>

#include "core/kernel/memory/memory.h"
#include "core/memory/heap.h"
#include "core/wiredconnectivity/hsusb/log/log.h"

namespace {

// Added for each block when the total is counted: a buffer of 2048 bytes counts as 2080.
constexpr std::uint32_t kBookkeeping = 32;

struct Block {
    Block* next;
    kron_mem_region_t region;
    void* address;
    std::uint32_t size;
};
Block* blocks = nullptr;
std::uint32_t total = 0;

}  // namespace

int usb_alloc_memory(std::uint32_t size, void** address, std::uint32_t* physical) {
    heap::Ptr<Block> block(static_cast<Block*>(heap::malloc(sizeof(Block))));
    kron_mem_region_attr_t attr;
    kron_mem_region_attr_init(&attr);
    // Processor and controller then see the same bytes without cache maintenance.
    attr.cache = kCacheUncached;
    kron_mem_region_t region;
    if (block == nullptr ||
        kron_mem_region_create(&region, size, DEFAULT_PHYSPOOL, &attr) != kKronOk) {
        HSU_LOG(kFailures, "%s, uncached mem alloc failed size (%d)", size);
        return 0;
    }
    kron_mem_region_attr_get(region, &attr);
    *address = reinterpret_cast<void*>(attr.virtual_address);
    *physical = attr.physical;
    *block = {blocks, region, *address, size};
    // From here on the list owns the block; until now heap::Ptr would have freed it on a return.
    blocks = block.release();
    total += size + kBookkeeping;
    HSU_LOG(kEngineering, "%s, vir_addr 0x%X, phy_addr 0x%X, size %u", *address, *physical, size);
    return 1;
}

int usb_free_memory(void* address) {
    Block** link = &blocks;
    while (*link != nullptr && (*link)->address != address) link = &(*link)->next;
    heap::Ptr<Block> block(*link != nullptr ? std::exchange(*link, (*link)->next) : nullptr);
    // An address that is not in the list leaves the block null and ends as a failure.
    const int result = block != nullptr ? kron_mem_region_delete(block->region) : kKronBadArgument;
    if (result == kKronOk) {
        total -= block->size + kBookkeeping;
        return 1;
    }
    // The region was not deleted, so its block goes back into the list and a later call can try
    // again.
    if (block != nullptr) {
        block->next = blocks;
        blocks = block.release();
    }
    HSU_LOG(kFailures, "%s, free_mem_fail %u, vir_addr 0x%X", result, address);
    return 0;
}

std::uint32_t usb_memory_total() { return total + hsu::log_bytes(); }

void rb_init(rb_record* record, std::uint32_t size) {
    *record = {};
    record->size = size;
    record->is_free = 1;
}

int rb_queue_init(rb_record* first, std::uint32_t size, std::uint32_t count, bool allocate) {
    for (std::uint32_t i = 0; i < count; ++i) {
        rb_init(&first[i], size);
        if (i != 0) first[i - 1].next = &first[i];
        if (allocate && usb_alloc_memory(size, &first[i].buffer, &first[i].physical) == 0) {
            HSU_LOG(kFailures, "%s, failed_to_allocate_mem_for_buffer");
            // Walks the records linked so far. The one whose allocation failed has no buffer and
            // is skipped.
            rb_free_buffers(first);
            return 0;
        }
    }
    return 1;
}

rb_record* rb_find_buffer(rb_record* first, const void* buffer) {
    while (first != nullptr && first->buffer != buffer) first = first->next;
    return first;
}

// The record found is not marked as taken; that is left to the caller.
rb_record* rb_find_free(rb_record* first, std::uint32_t count) {
    for (; first != nullptr && count != 0; first = first->next, --count) {
        if (first->is_free != 0) return first;
    }
    return nullptr;
}

// An empty list counts as all free.
bool rb_all_are_free(const rb_record* first) {
    while (first != nullptr && first->is_free != 0) first = first->next;
    return first == nullptr;
}

void rb_free_buffers(rb_record* first) {
    for (; first != nullptr; first = first->next) {
        if (first->buffer != nullptr) HSU_ASSERT(usb_free_memory(first->buffer) != 0);
        // With the pointer cleared, a second call passes over this record.
        first->buffer = nullptr;
    }
}
