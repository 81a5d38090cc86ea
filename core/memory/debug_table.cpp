/*
 * Records who holds which block in a table of fixed size, whose unused entry numbers wait in a
 * ring. `heap_debug_take` draws from the front and `heap_debug_give` adds at the back, so a
 * returned entry stays unused as long as possible. `heap_debug_init` must come first, since the
 * ring is empty before it.
 */
#include "core/memory/debug_table.h"

#include "core/debugtools/err.h"
#include "core/kernel/threads.h"

heap_debug_entry heap_debug_table[kHeapDebugEntries];

namespace {

// The kernel's own first allocations come before there are threads.
constexpr std::uint32_t kFirstWithThread = 15;

// The free entries, oldest first.
struct {
    std::uint16_t entries[kHeapDebugEntries];
    std::uint32_t first;
    std::uint32_t count;
} free_entries;

std::uint32_t taken;

}  // namespace

void heap_debug_init() {
    for (std::uint32_t i = 0; i < kHeapDebugEntries; ++i) free_entries.entries[i] = i;
    free_entries.count = kHeapDebugEntries;
}

std::uint32_t heap_debug_take(const void* caller, std::size_t size, const void* block) {
    if (free_entries.count == 0) return kHeapDebugEntries;
    const std::uint32_t entry = free_entries.entries[free_entries.first];
    if (++free_entries.first == kHeapDebugEntries) free_entries.first = 0;
    --free_entries.count;

    const bool has_thread = ++taken > kFirstWithThread;
    heap_debug_table[entry] = {err_word(caller), has_thread ? err_word(kron_thread_get_id()) : 0,
                               size, err_word(block)};
    return entry;
}

void heap_debug_give(std::uint32_t entry) {
    // The number returned when the table was full has no entry to give back.
    if (entry >= kHeapDebugEntries) return;
    heap_debug_table[entry] = {};
    // With `first` at 16,380 and 5 free, the place is 16,385 - 16,383 = 2.
    std::uint32_t last = free_entries.first + free_entries.count;
    if (last >= kHeapDebugEntries) last -= kHeapDebugEntries;
    free_entries.entries[last] = entry;
    ++free_entries.count;
}
