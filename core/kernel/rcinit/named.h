// Records of the named registries of this folder.
#pragma once

#include <cstring>
#include <new>

#include "core/memory/heap.h"

// A record that starts with a copy of its name, in one block of the default heap. Null when memory
// runs out.
template <typename Record>
Record* make_named(const char* name) {
    const std::size_t length = std::strlen(name) + 1;
    auto* block = static_cast<char*>(heap::malloc(sizeof(Record) + length));
    if (block == nullptr) return nullptr;
    auto* record = new (block) Record{};
    record->name = static_cast<char*>(std::memcpy(block + sizeof(Record), name, length));
    return record;
}
