// The free blocks of a heap with size bins, for `blocks.cpp`.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "core/memory/blocks.h"

namespace memheap {

// The largest block of each bin but the last.
inline constexpr std::uint32_t kBounds[] = {16,    32,    48,    80,    96,    128,   144,   192,
                                            224,   256,   288,   336,   384,   512,   592,   768,
                                            1024,  1536,  2048,  3072,  4096,  6144,  8192,  12288,
                                            16384, 24576, 32768, 49152, 65536, 98304, 131072};
static_assert(std::size(kBounds) + 1 == std::size(memheap_type{}.bins));

// Gives the index of the first bound that is not below `size`: 100 gives bin 5, whose largest
// block is 128. It fills the table for `bin_of` and is the measure that `bin_of` is checked
// against.
constexpr unsigned search_bin(std::uint32_t size) {
    return std::lower_bound(std::begin(kBounds), std::end(kBounds), size) - std::begin(kBounds);
}

inline constexpr std::uint32_t kIrregular = 1024;  // above it each power of two is cut in half
inline constexpr auto kBinOfUnits = [] {
    std::array<std::uint8_t, kIrregular / kUnit + 1> bins{};
    for (std::size_t i = 0; i < bins.size(); ++i) bins[i] = search_bin(i * kUnit);
    return bins;
}();

inline constexpr unsigned kFirstRegular = search_bin(kIrregular) + 1;
inline constexpr unsigned kFirstPower = std::bit_width(kIrregular) - 1;

// Sizes must be multiples of `kUnit`, since the table index rounds down. Above 1024 the bin comes
// from the highest bit of `size - 1` and the bit below it; the 1 is taken off so that a bound
// stays in its own bin. 1536 gives power 10, half 0 and bin 17, while 1552 gives half 1 and bin
// 18.
constexpr unsigned bin_of(std::uint32_t size) {
    if (size <= kIrregular) return kBinOfUnits[size / kUnit];
    const unsigned power = std::bit_width(size - 1) - 1;
    const unsigned half = (size - 1) >> (power - 1) & 1;
    const unsigned bin = kFirstRegular + 2 * (power - kFirstPower) + half;
    return std::min<unsigned>(bin, std::size(kBounds));
}
// Bins change between a bound and the next block size above it, so these are the sizes to compare.
static_assert(std::all_of(std::begin(kBounds), std::end(kBounds), [](std::uint32_t bound) {
    return bin_of(bound) == search_bin(bound) && bin_of(bound + kUnit) == search_bin(bound + kUnit);
}));

inline std::uint16_t folded(std::uint32_t word) { return word ^ word >> 16; }

// Does not cover `previous`, so that link may change without a new checksum.
inline std::uint16_t free_checksum(const memheap_type& heap, const memheap_block* block) {
    return block->flags ^ folded(block->size) ^ folded(block->caller) ^ heap.free_key;
}

// `next` links are changed through here, so that the checksum is renewed along with them.
inline void set_next(memheap_type& heap, memheap_block* block, memheap_block* next) {
    block->next = next;
    block->checksum = free_checksum(heap, block);
}

// ---- Blocks of 16 bytes: 64 lists by address, so that one is found without a link back.

inline unsigned small_list(const memheap_block* block) {
    return reinterpret_cast<std::uintptr_t>(block) / kUnit % std::size(memheap_type{}.smallest);
}

inline void add_small(memheap_type& heap, memheap_block* block) {
    const unsigned list = small_list(block);
    set_next(heap, block, heap.smallest[list]);
    heap.smallest[list] = block;
    heap.filled_smallest |= std::uint64_t{1} << list;
}

// The block must be on its list, because the walk stops at nothing else.
inline void remove_small(memheap_type& heap, memheap_block* block) {
    const unsigned list = small_list(block);
    if (heap.smallest[list] == block) {
        heap.smallest[list] = block->next;
        if (block->next == nullptr) heap.filled_smallest &= ~(std::uint64_t{1} << list);
        return;
    }
    memheap_block* before = heap.smallest[list];
    while (before->next != block) before = before->next;
    set_next(heap, before, block->next);
}

// ---- Larger ones: a list for each bin, the smallest block first.

inline void add_free(memheap_type& heap, memheap_block* block) {
    if (block->size == kUnit) return add_small(heap, block);

    const unsigned bin = bin_of(block->size);
    memheap_block* before = nullptr;
    memheap_block* after = heap.bins[bin];
    // Stops at the first block that is not smaller, so the new one goes before others of its size.
    while (after != nullptr && after->size < block->size) {
        before = after;
        after = after->next;
    }
    block->previous = before;
    set_next(heap, block, after);
    if (after != nullptr) after->previous = block;
    if (before != nullptr) {
        set_next(heap, before, block);
    } else {
        heap.bins[bin] = block;
        heap.filled_bins |= 1u << bin;
    }
}

// The size must still be the one that the block was added with, because it selects the list and
// the bit to clear. A null `previous` marks the head of a bin.
inline void remove_free(memheap_type& heap, memheap_block* block) {
    if (block->size == kUnit) return remove_small(heap, block);

    if (block->next != nullptr) block->next->previous = block->previous;
    if (block->previous != nullptr) return set_next(heap, block->previous, block->next);
    const unsigned bin = bin_of(block->size);
    heap.bins[bin] = block->next;
    if (block->next == nullptr) heap.filled_bins &= ~(1u << bin);
}

// Null when there is none.
inline memheap_block* best_fit(memheap_type& heap, std::uint32_t size) {
    if (size == kUnit && heap.filled_smallest != 0) {
        return heap.smallest[std::countr_zero(heap.filled_smallest)];
    }
    // Also reached for 16 bytes when the short lists are empty. Bin 0 holds nothing then, so a
    // larger bin serves.
    const unsigned bin = bin_of(size);
    for (memheap_block* block = heap.bins[bin]; block != nullptr; block = block->next) {
        if (block->size >= size) return block;
    }
    // Shifted twice, since a single shift by 32 would be undefined for bin 31. Blocks in higher
    // bins are larger than any in this one and each list starts with its smallest, so the first
    // block of the lowest filled bin is the best fit.
    const std::uint32_t larger = heap.filled_bins & (~0u << bin << 1);
    return larger == 0 ? nullptr : heap.bins[std::countr_zero(larger)];
}

}  // namespace memheap
