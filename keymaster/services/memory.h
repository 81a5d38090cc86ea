// The application's heap, and owners that erase what they held. `new` would take the host's heap.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>

#include "platform/secure/ikeyrix/ikeyrix.h"

void* km_malloc(std::size_t size);  // zeroed; null when there is no room
void km_free(void* block);

// 0 when equal, else 1, in a time that depends on the length alone.
int km_memcmp_ct(const void* left, const void* right, std::size_t length);

namespace km {

// Writes zeros, also when nobody reads them any more.
void erase(void* data, std::size_t length);

struct Delete {
    template <typename T>
    void operator()(T* object) const {
        object->~T();
        erase(object, sizeof(T));
        km_free(object);
    }
};
template <typename T>
using Ptr = std::unique_ptr<T, Delete>;

// Null when there is no room.
template <typename T>
Ptr<T> make() {
    void* block = km_malloc(sizeof(T));
    return Ptr<T>(block != nullptr ? new (block) T{} : nullptr);
}

// Bytes on the heap.
class Buffer {
  public:
    Buffer() = default;
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() { clear(); }

    // Both drop what it held, and answer 0 or `kNoMemory`.
    [[nodiscard]] int allocate(std::size_t size);
    [[nodiscard]] int assign(Bytes bytes);
    void clear();

    bool empty() const { return size_ == 0; }
    std::size_t size() const { return size_; }
    MutableBytes bytes() const { return {data_, size_}; }

  private:
    std::uint8_t* data_ = nullptr;
    std::size_t size_ = 0;
};

// A record on the stack that must not stay there.
template <typename T>
struct Erased : T {
    Erased() : T{} {}
    ~Erased() { erase(static_cast<T*>(this), sizeof(T)); }
};
template <std::size_t kSize>
using Secret = Erased<std::array<std::uint8_t, kSize>>;

}  // namespace km
