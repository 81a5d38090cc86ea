// Memory that a pool hands out carries the pool's mark in the word before it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/kernel/threads.h"

namespace kernel {

inline std::uint32_t pool_mark(const Record& pool) {
    return pool.number << 16 | (pool.generation & 0xFFFF);
}

template <class R>
R* find_pool(const void* block) {
    if (block == nullptr) return nullptr;
    const std::uint32_t mark = static_cast<const std::uint32_t*>(block)[-1];
    Record* record = records::at(mark >> 16, R::kKind);
    return record != nullptr && pool_mark(*record) == mark ? static_cast<R*>(record) : nullptr;
}

}  // namespace kernel
