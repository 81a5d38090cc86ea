// A buffer between two tasks. Nothing interrupts one while it moves bytes.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

namespace ati {

class Ring {
  public:
    std::uint32_t held() const { return (write_ - read_) % kSize; }
    std::uint32_t room() const { return kSize - 1 - held(); }

    // As much as there is room for.
    std::uint32_t put(const void* data, std::uint32_t length) {
        length = std::min(length, room());
        const std::uint32_t first = std::min(length, kSize - write_);
        const auto* from = static_cast<const std::uint8_t*>(data);
        std::memcpy(&bytes_[write_], from, first);
        std::memcpy(&bytes_[0], from + first, length - first);
        write_ = (write_ + length) % kSize;
        return length;
    }
    std::uint32_t take(void* buffer, std::uint32_t length) {
        length = std::min(length, held());
        const std::uint32_t first = std::min(length, kSize - read_);
        auto* to = static_cast<std::uint8_t*>(buffer);
        std::memcpy(to, &bytes_[read_], first);
        std::memcpy(to + first, &bytes_[0], length - first);
        read_ = (read_ + length) % kSize;
        return length;
    }

  private:
    static constexpr std::uint32_t kSize = 4096;

    std::array<std::uint8_t, kSize> bytes_;
    std::uint32_t write_ = 0;
    std::uint32_t read_ = 0;
};

}  // namespace ati
