// Who allocated the blocks of the default heap: read from a RAM dump. Inside `core/memory`.
#pragma once

#include <cstddef>
#include <cstdint>

struct heap_debug_entry {
    std::uint32_t caller;
    std::uint32_t thread;
    std::uint32_t size;   // as asked for
    std::uint32_t block;  // the user's address; 0 in a free entry
};

inline constexpr std::uint32_t kHeapDebugEntries = 0x3FFF;
extern heap_debug_entry heap_debug_table[kHeapDebugEntries];

void heap_debug_init();
// The entry's number, or `kHeapDebugEntries` when the table is full.
std::uint32_t heap_debug_take(const void* caller, std::size_t size, const void* block);
void heap_debug_give(std::uint32_t entry);
