// The blocks of a heap: their headers, guards and the lists of free ones. Inside `core/memory`.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/memory/heap.h"

struct memheap_block {
    std::uint16_t checksum;
    std::uint16_t flags;  // the low byte is the pad: the size less the request and the header
    std::uint32_t size;   // with the header, a multiple of 16
    union {
        std::uint32_t caller;  // of a used block; in the default heap its entry in the debug table
        memheap_block* next;   // of a free block
    };
    memheap_block* previous;  // of a free block of 32 bytes or more; the user's area begins here
};
static_assert(sizeof(memheap_block) == 16);

namespace memheap {

inline constexpr std::uint32_t kHeader = offsetof(memheap_block, previous);
inline constexpr std::uint32_t kUnit = 16;

// Flags of a block.
inline constexpr std::uint16_t kPad = 0x00FF;
inline constexpr std::uint16_t kFree = 0x0100;
inline constexpr std::uint16_t kLast = 0x1000;
// Only this tells that the words before a header are a free block's and not the caller's data.
inline constexpr std::uint16_t kAfterFree = 0x2000;

// Modes of a heap.
inline constexpr std::uint8_t kBins = 0x02;
inline constexpr std::uint8_t kDebugTable = 0x04;

inline void* user_area(memheap_block* block) { return &block->previous; }
inline std::uint32_t request(const memheap_block* block) {
    return block->size - kHeader - (block->flags & kPad);
}
inline bool is_free(const memheap_block* block) { return (block->flags & kFree) != 0; }

// Null after the last one.
inline memheap_block* following(memheap_block* block) {
    if ((block->flags & kLast) != 0) return nullptr;
    return reinterpret_cast<memheap_block*>(reinterpret_cast<std::uint8_t*>(block) + block->size);
}

// The block of a pointer that `memheap_malloc` returned; anything else is fatal.
memheap_block* used_block(memheap_type& heap, void* user);

// A damaged header or guard is fatal.
void check(memheap_type& heap, memheap_block* block);

void seal_used(memheap_type& heap, memheap_block* block);

// The block is whole, used and on no list: it becomes free and joins free neighbours.
void release(memheap_type& heap, memheap_block* block);

// A free block of at least `size` bytes, which is then used, on no list and as large as asked for.
// Null when there is none.
memheap_block* take(memheap_type& heap, std::uint32_t size);

// Makes a used block larger or smaller where it stands; false when there is no room behind it.
bool resize(memheap_type& heap, memheap_block* block, std::uint32_t size);

}  // namespace memheap
