// Memory heaps with checked block headers, and the default heap behind `heap::malloc`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

// The firmware's default heap. The C library's allocator stays what the kits and `platform/` use.
namespace heap {

void* malloc(std::size_t size);  // null for 0 and when there is no room
void* calloc(std::size_t count, std::size_t size);
void* realloc(void* block, std::size_t size);
void free(void* block);  // null is ignored

// For standard containers; running out of memory is fatal there.
[[noreturn]] void out_of_memory(std::size_t size);
template <typename T>
struct Allocator {
    using value_type = T;
    Allocator() = default;
    template <typename U>
    Allocator(const Allocator<U>&) {}
    T* allocate(std::size_t count) {
        void* block = heap::malloc(count * sizeof(T));
        if (block == nullptr) out_of_memory(count * sizeof(T));
        return static_cast<T*>(block);
    }
    void deallocate(T* block, std::size_t) { heap::free(block); }
    template <typename U>
    bool operator==(const Allocator<U>&) const { return true; }
};

// Owns a block: `heap::Ptr<T> p(static_cast<T*>(heap::malloc(n)))`.
struct Free {
    void operator()(void* block) const { heap::free(block); }
};

}  // namespace heap

struct memheap_stats_type {
    std::uint32_t total, blocks, used_blocks, header_overhead, used, free, padding, largest_free;
    std::uint32_t highest_used, largest_request;
};
static_assert(sizeof(memheap_stats_type) == 40);
