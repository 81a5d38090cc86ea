/*
 * Divides the area of a heap into blocks that lie end to end under checksummed headers, and hands
 * them out, takes them back and resizes them in place. `take` finds a free block and cuts it to
 * size; `release` merges a block with free neighbours, so two free blocks do not stay side by
 * side. The way back to a free neighbour is `kAfterFree` in the header behind it and the size in
 * its own last word. `take` and `resize` do not seal the block they work on, so their caller must
 * call `seal_used` before the next `check`.
 */
#include "core/memory/blocks.h"

#include "core/debugtools/err.h"
#include "core/memory/free_lists.h"

namespace memheap {
namespace {

[[noreturn]] void damaged(memheap_type& heap, const void* block, unsigned line) {
    err_fatal({static_cast<std::uint16_t>(line), kErrFatalFormat, "memheap"}, err_word(&heap),
              err_word(block), 0);
}

std::uint8_t* bytes(void* memory) { return static_cast<std::uint8_t*>(memory); }

std::uint16_t used_checksum(const memheap_type& heap, const memheap_block* block) {
    return block->flags ^ folded(block->size) ^ heap.used_key;
}

// The last two words of a free block.
struct Guard {
    std::uint32_t magic;  // not in a block of 16 bytes
    std::uint32_t size;
};

Guard& guard(memheap_block* block) {
    return reinterpret_cast<Guard*>(bytes(block) + block->size)[-1];
}

// In a free block of 16 bytes the magic would lie on `next`, so the size alone is compared there.
bool guarded(const memheap_type& heap, memheap_block* block) {
    const Guard& end = guard(block);
    return end.size == block->size && (block->size == kUnit || end.magic == heap.magic);
}

bool inside(const memheap_type& heap, const memheap_block* block) {
    // Unsigned, so an address below the first block becomes a huge offset and is refused too.
    const std::uint32_t offset = err_word(block) - err_word(heap.first);
    const std::uint32_t end = heap.usable + kHeader;
    return offset < end && offset % kUnit == 0;
}

memheap_block* preceding(memheap_type& heap, memheap_block* block) {
    const std::uint32_t size = reinterpret_cast<const Guard*>(block)[-1].size;
    auto* before = reinterpret_cast<memheap_block*>(bytes(block) - size);
    if (size == 0 || !inside(heap, before)) damaged(heap, block, __LINE__);
    check(heap, before);
    if (!is_free(before)) damaged(heap, before, __LINE__);
    return before;
}

// The block behind must be a used one, since it is sealed as such. That holds because free
// neighbours are merged.
void tell_following(memheap_type& heap, memheap_block* block, bool block_is_free) {
    memheap_block* next = following(block);
    if (next == nullptr) return;
    next->flags = block_is_free ? next->flags | kAfterFree : next->flags & ~kAfterFree;
    seal_used(heap, next);
}

// `next` ends where `block` goes on.
void join(memheap_type& heap, memheap_block* block, memheap_block* next) {
    block->size += next->size;
    block->flags |= next->flags & kLast;
    --heap.blocks;
    if (heap.rover == next) heap.rover = block;
    next->checksum = ~next->checksum;  // a second `free` of the old block must not find a header
}

void unlist(memheap_type& heap, memheap_block* block) {
    if ((heap.mode & kBins) != 0) remove_free(heap, block);
}

// Cuts a used block to `size`; what is left becomes free.
void trim(memheap_type& heap, memheap_block* block, std::uint32_t size) {
    if (block->size == size) return;
    auto* rest = reinterpret_cast<memheap_block*>(bytes(block) + size);
    rest->size = block->size - size;
    rest->flags = block->flags & kLast;
    block->size = size;
    block->flags &= ~kLast;
    ++heap.blocks;
    release(heap, rest);
}

// The search goes on from the last block to the first and ends when the rover comes up again, so
// the rover must be the start of a block. `join` moves it for that reason.
memheap_block* first_fit(memheap_type& heap, std::uint32_t size) {
    memheap_block* block = heap.rover;
    do {
        check(heap, block);
        if (is_free(block) && block->size >= size) return block;
        block = following(block);
        if (block == nullptr) block = heap.first;
    } while (block != heap.rover);
    return nullptr;
}

}  // namespace

memheap_block* used_block(memheap_type& heap, void* user) {
    auto* block = reinterpret_cast<memheap_block*>(bytes(user) - kHeader);
    if (!inside(heap, block)) damaged(heap, block, __LINE__);
    check(heap, block);
    if (is_free(block)) damaged(heap, block, __LINE__);
    return block;
}

void check(memheap_type& heap, memheap_block* block) {
    if (is_free(block)) {
        // The guard is found through `size`, so the header is checked before that size is used.
        if (block->checksum != free_checksum(heap, block)) damaged(heap, block, __LINE__);
        if (!guarded(heap, block)) damaged(heap, block, __LINE__);
    } else if (block->checksum != used_checksum(heap, block)) {
        damaged(heap, block, __LINE__);
    }
}

void seal_used(memheap_type& heap, memheap_block* block) {
    block->checksum = used_checksum(heap, block);
}

// A block of 32 bytes between free ones of 48 and 64 becomes one of 144 at the address of the
// first, and the heap counts two blocks fewer.
void release(memheap_type& heap, memheap_block* block) {
    if (memheap_block* next = following(block)) {
        check(heap, next);
        if (is_free(next)) {
            unlist(heap, next);
            join(heap, block, next);
        }
    }
    if ((block->flags & kAfterFree) != 0) {
        memheap_block* before = preceding(heap, block);
        unlist(heap, before);
        join(heap, before, block);
        block = before;
    }
    block->flags = (block->flags & kLast) | kFree;
    block->next = nullptr;
    Guard& end = guard(block);
    if (block->size != kUnit) end.magic = heap.magic;
    end.size = block->size;
    block->checksum = free_checksum(heap, block);
    if ((heap.mode & kBins) != 0) add_free(heap, block);
    tell_following(heap, block, true);
}

memheap_block* take(memheap_type& heap, std::uint32_t size) {
    memheap_block* block = (heap.mode & kBins) != 0 ? best_fit(heap, size) : first_fit(heap, size);
    if (block == nullptr) return nullptr;
    check(heap, block);
    unlist(heap, block);
    block->flags &= ~kFree;
    // Must come before `trim`: afterwards the block behind could be the free rest, and it would be
    // sealed as a used one.
    tell_following(heap, block, false);
    trim(heap, block, size);
    memheap_block* next = following(block);
    heap.rover = next != nullptr ? next : heap.first;
    return block;
}

bool resize(memheap_type& heap, memheap_block* block, std::uint32_t size) {
    if (size > block->size) {
        memheap_block* next = following(block);
        if (next == nullptr) return false;
        check(heap, next);
        // Nothing has been changed when this fails. From 48 bytes to 80 with 64 free behind, the
        // two join to 112 and `trim` frees 32 again.
        if (!is_free(next) || block->size + next->size < size) return false;
        unlist(heap, next);
        join(heap, block, next);
        tell_following(heap, block, false);
    }
    trim(heap, block, size);
    return true;
}

}  // namespace memheap
