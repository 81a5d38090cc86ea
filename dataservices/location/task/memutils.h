// The allocator of the location services: guarded blocks of the firmware's heap. The small ones are
// kept for the next request of their size class while somebody has caching on. From any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

inline constexpr std::int32_t kLocNoSizeClass = -2;
std::int32_t loc_size_class(std::size_t size);

void* loc_malloc(std::size_t size);  // null: no room
void loc_free(void* block);          // null is ignored; a damaged guard is fatal

// They count. The last one to switch it off gives the kept blocks back to the heap.
void loc_enable_caching();
void loc_disable_caching();

namespace loc {

struct Free {
    void operator()(void* block) const { loc_free(block); }
};
template <typename T>
using Ptr = std::unique_ptr<T, Free>;

// A base for objects that live in these blocks: `new` answers null when there is no room.
struct Allocated {
    static void* operator new(std::size_t size) noexcept { return loc_malloc(size); }
    static void operator delete(void* block) { loc_free(block); }
};

}  // namespace loc
