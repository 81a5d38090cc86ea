// Memory heaps with checked block headers, and the default heap behind `heap::malloc`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "core/kernel/mutexes.h"

struct memheap_type;

// The firmware's default heap. The C library's allocator stays what the kits and `platform/` use.
namespace heap {

void* malloc(std::size_t size);  // null for 0 and when there is no room
void* calloc(std::size_t count, std::size_t size);
void* realloc(void* block, std::size_t size);
void free(void* block);  // null is ignored

memheap_type& record();  // for `memheap_get_stats` and its sisters

// For standard containers; running out of memory is fatal there.
[[noreturn]] void out_of_memory(std::size_t size);
template <typename T>
struct Allocator {
    using value_type = T;
    Allocator() = default;
    template <typename U>
    Allocator(const Allocator<U>&) {}
    T* allocate(std::size_t count) {
        void* block = count > SIZE_MAX / sizeof(T) ? nullptr : heap::malloc(count * sizeof(T));
        if (block == nullptr) out_of_memory(count * sizeof(T));
        return static_cast<T*>(block);
    }
    void deallocate(T* block, std::size_t) { heap::free(block); }
    template <typename U>
    bool operator==(const Allocator<U>&) const {
        return true;
    }
};

// Owns a block: `heap::Ptr<T> p(static_cast<T*>(heap::malloc(n)))`.
struct Free {
    void operator()(void* block) const { heap::free(block); }
};
template <typename T>
using Ptr = std::unique_ptr<T, Free>;

}  // namespace heap

// Heaps over an area of the caller's, which stays the heap's for good. There may be 31.

struct memheap_block;
using memheap_callback = void (*)(memheap_type* heap, std::size_t size);

struct memheap_type {  // zeroed by its owner before `memheap_init`
    std::uint32_t magic;
    memheap_block* first;
    memheap_block* rover;  // first fit: where the next search begins
    std::uint32_t blocks;
    std::uint32_t usable;  // the largest request that the empty heap could serve
    std::uint32_t used;    // sum of the requests
    std::uint32_t used_with_overhead;
    std::uint32_t highest_used;
    std::uint32_t largest_request;
    memheap_callback out_of_memory;
    void (*lock)(memheap_type* heap);
    void (*unlock)(memheap_type* heap);
    void* area;
    std::uint8_t mode;
    std::uint8_t magic_slot;
    std::uint16_t skipped;  // bytes before the first block
    std::uint16_t free_key;
    std::uint16_t used_key;
    kron_mutex_t mutex;

    // Size bins. Blocks of 16 bytes have no room for two links: they hang in short lists of their
    // own.
    std::uint32_t filled_bins;
    memheap_block* bins[32];
    std::uint64_t filled_smallest;
    memheap_block* smallest[64];
    std::uint32_t reserved[15];
};
static_assert(sizeof(memheap_type) == 580);

struct memheap_stats_type {
    std::uint32_t total, blocks, used_blocks, header_overhead, used, free, padding, largest_free;
    std::uint32_t highest_used, largest_request;
};
static_assert(sizeof(memheap_stats_type) == 40);

// `out_of_memory` (may be null) is called without the lock; the allocation is then tried once more.
void memheap_init(memheap_type* heap, void* area, std::size_t length,
                  memheap_callback out_of_memory);
void* memheap_malloc(memheap_type* heap, std::size_t size);
void* memheap_calloc(memheap_type* heap, std::size_t count, std::size_t size);
void* memheap_realloc(memheap_type* heap, void* block, std::size_t size);
void memheap_free(memheap_type* heap, void* block);

// total = used + padding + header_overhead + free. A damaged heap is fatal.
void memheap_get_stats(memheap_type* heap, memheap_stats_type* out);
// The sizes of the largest free blocks, largest first, then zeros.
void memheap_get_largest_free(memheap_type* heap, std::size_t count, std::uint32_t* sizes);
int memheap_set_alt_lock(memheap_type* heap);  // 0 for null, else 1

// Called when an allocation failed for good.
extern memheap_callback memheap_failed;
