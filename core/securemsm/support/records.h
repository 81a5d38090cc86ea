// Records on the firmware's heap, and lists that need no memory of their own.
#pragma once

#include <memory>
#include <new>
#include <utility>

#include "core/memory/heap.h"

namespace securemsm {

struct Destroy {
    template <typename T>
    void operator()(T* record) const {
        record->~T();
        heap::free(record);
    }
};
template <typename T>
using Own = std::unique_ptr<T, Destroy>;

// Null when the heap is full.
template <typename T, typename... Arguments>
Own<T> make(Arguments&&... arguments) {
    void* memory = heap::malloc(sizeof(T));
    return Own<T>(memory != nullptr ? new (memory) T(std::forward<Arguments>(arguments)...)
                                    : nullptr);
}

// Of records with a member `T* next`, the oldest first.
template <typename T>
class List {
  public:
    T* first() const { return first_; }

    template <typename Fits>
    T* find(const Fits& fits) const {
        T* record = first_;
        while (record != nullptr && !fits(*record)) record = record->next;
        return record;
    }
    void add(T* record) {
        record->next = nullptr;
        *link_to(nullptr) = record;
    }
    T* remove(T* record) {
        *link_to(record) = record->next;
        return record;
    }

  private:
    T** link_to(const T* record) {
        T** link = &first_;
        while (*link != record) link = &(*link)->next;
        return link;
    }

    T* first_ = nullptr;
};

}  // namespace securemsm
