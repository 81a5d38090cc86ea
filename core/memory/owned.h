// Objects on the firmware's heap, with their constructors and destructors.
#pragma once

#include <memory>
#include <new>
#include <utility>

#include "core/memory/heap.h"

namespace heap {

struct Destroy {
    template <typename T>
    void operator()(T* object) const {
        object->~T();
        heap::free(object);
    }
};
template <typename T>
using Owner = std::unique_ptr<T, Destroy>;

// Null when the heap is full.
template <typename T, typename... Arguments>
Owner<T> make(Arguments&&... arguments) {
    void* block = heap::malloc(sizeof(T));
    return Owner<T>(block != nullptr ? new (block) T(std::forward<Arguments>(arguments)...)
                                     : nullptr);
}

}  // namespace heap
