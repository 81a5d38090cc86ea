// What the default heap asks of `memheap_` beyond its public calls. Inside `core/memory`.
#pragma once

#include "core/memory/heap.h"

namespace memheap {

// Mixed into the checksums of a heap's headers.
struct Keys {
    std::uint16_t free, used;
};

// `memheap_init` without the mutex.
void create(memheap_type* heap, void* area, std::size_t length, memheap_callback out_of_memory,
            Keys keys);

// With the caller's address.
void* allocate(memheap_type* heap, std::size_t size, const void* caller);
void* allocate_zeroed(memheap_type* heap, std::size_t count, std::size_t size, const void* caller);
void* reallocate(memheap_type* heap, void* user, std::size_t size, const void* caller);

}  // namespace memheap
