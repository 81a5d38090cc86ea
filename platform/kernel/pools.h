// Memory that a pool hands out carries the pool's mark in the word before it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/kernel/threads.h"

namespace kernel {

inline std::uint32_t pool_mark(const Record& pool) {
    return pool.number << 16 | (pool.generation & 0xFFFF);
}

// Of an area that may begin and end anywhere.
inline std::span<std::uint32_t> whole_words(void* area, std::uint32_t bytes) {
    const std::uint32_t skipped = -reinterpret_cast<std::uintptr_t>(area) % 4;
    auto* first = reinterpret_cast<std::uint32_t*>(static_cast<std::byte*>(area) + skipped);
    return {first, bytes > skipped ? (bytes - skipped) / 4 : 0};
}

template <class R>
R* find_pool(const void* block) {
    if (block == nullptr || reinterpret_cast<std::uintptr_t>(block) % 4 != 0) return nullptr;
    const std::uint32_t mark = static_cast<const std::uint32_t*>(block)[-1];
    Record* record = records::at(mark >> 16, R::kKind);
    return record != nullptr && pool_mark(*record) == mark ? static_cast<R*>(record) : nullptr;
}

}  // namespace kernel
