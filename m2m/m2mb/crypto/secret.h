// Room for keys and plain text. It comes from the firmware's heap, since customer modules may read
// the module layer's, and is cleared before it goes back.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

#include "core/memory/heap.h"

namespace crypto {

class Secret {
  public:
    Secret() = default;
    // Of zeros. False and empty when there is no room.
    explicit Secret(std::uint32_t size)
        : data_(static_cast<std::uint8_t*>(heap::calloc(1, size))),
          size_(data_ != nullptr ? size : 0) {}
    Secret(Secret&& other) noexcept { swap(other); }
    Secret& operator=(Secret other) noexcept {
        swap(other);
        return *this;
    }
    ~Secret() {
        if (data_ != nullptr) explicit_bzero(data_, size_);
        heap::free(data_);
    }

    explicit operator bool() const { return data_ != nullptr; }
    std::uint8_t* data() const { return data_; }
    std::uint32_t size() const { return size_; }
    std::span<std::uint8_t> bytes() const { return {data_, size_}; }

  private:
    void swap(Secret& other) {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
    }

    std::uint8_t* data_ = nullptr;
    std::uint32_t size_ = 0;
};

}  // namespace crypto
