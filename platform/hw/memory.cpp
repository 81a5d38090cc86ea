#include "platform/hw/memory.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace hw {
namespace {

constexpr std::size_t kHeapSize = 8 << 20;

// Static memory and not a mapping: the leak checker looks for pointers in it.
alignas(4096) std::uint8_t heap_memory[kHeapSize];

}  // namespace

std::span<std::uint8_t> heap_region() { return heap_memory; }

#ifdef __SANITIZE_ADDRESS__
void poison(const void* memory, std::size_t size) { __asan_poison_memory_region(memory, size); }
void unpoison(const void* memory, std::size_t size) { __asan_unpoison_memory_region(memory, size); }
#else
void poison(const void*, std::size_t) {}
void unpoison(const void*, std::size_t) {}
#endif

}  // namespace hw
