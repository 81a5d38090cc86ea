// The memory of a run: the caller's RAM window, handed out from both ends in multiples of 8 bytes.
// Nothing is freed singly; the ends are moved back.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "m2m/fota/installer/context.h"

namespace installer {

void mal_create(void* address, std::uint32_t size);
// Null, and `kNoRam` as the last error, when it does not fit.
void* mal_allocate(std::uint64_t size);
void* mal_allocate_from_end(std::uint64_t size);

void mal_free_all();
void mal_free_to_start();
void mal_free_to_finish();
// None of these lets the two ends pass each other.
void mal_free_start(void* address);
int mal_set_free_start(void* address);  // 1: done
void mal_set_free_finish(void* address);

Bytes free_memory();  // between the two ends

// For the small blocks of libraries: from the fixed region while that lasts, then from the arena.
void* kv_arena_alloc_fixed(std::uint32_t size);
void set_fixed_region(Bytes region);  // it may be empty

// What is allocated during its life is given back at its end.
class ArenaScope {
  public:
    ArenaScope() = default;
    ArenaScope(const ArenaScope&) = delete;
    ArenaScope& operator=(const ArenaScope&) = delete;
    ~ArenaScope() {
        mal_set_free_start(free_.data());
        mal_set_free_finish(free_.data() + free_.size());
    }

  private:
    const Bytes free_ = free_memory();
};

template <typename T>
[[nodiscard]] bool allocate(std::span<T>* out, std::uint64_t count) {
    T* const items = static_cast<T*>(mal_allocate(count * sizeof(T)));
    if (items == nullptr) return false;
    std::uninitialized_value_construct_n(items, count);
    *out = {items, static_cast<std::size_t>(count)};
    return true;
}

// For bytes of the image. A trace of their reading signs this many bytes more than were read.
inline constexpr std::uint32_t kSpareBytes = 20;
[[nodiscard]] bool allocate_buffer(Bytes* out, std::uint64_t size);

}  // namespace installer
