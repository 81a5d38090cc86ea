// A queue of bytes between one writer and one reader, each in a task or an interrupt of its own.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <span>

template <std::uint32_t kSize>
class ByteRing {
    static_assert((kSize & (kSize - 1)) == 0, "positions wrap around at a power of two");

  public:
    std::uint32_t used() const { return written_ - read_; }
    std::uint32_t room() const { return kSize - used(); }

    // Takes what fits and returns how much that was.
    std::uint32_t write(std::span<const std::uint8_t> data) {
        const std::uint32_t at = written_;
        const auto count = static_cast<std::uint32_t>(std::min<std::size_t>(data.size(), room()));
        const std::uint32_t first = std::min(count, kSize - at % kSize);
        if (first != 0) std::memcpy(&bytes_[at % kSize], data.data(), first);
        if (count != first) std::memcpy(&bytes_[0], data.data() + first, count - first);
        written_ = at + count;
        return count;
    }

    // Copies the next bytes, from `skip` on, and leaves them here until `drop`.
    std::uint32_t peek(std::span<std::uint8_t> to, std::uint32_t skip = 0) const {
        const std::uint32_t waiting = used();
        if (skip >= waiting) return 0;
        const std::uint32_t at = read_ + skip;
        const auto count =
            static_cast<std::uint32_t>(std::min<std::size_t>(to.size(), waiting - skip));
        const std::uint32_t first = std::min(count, kSize - at % kSize);
        if (first != 0) std::memcpy(to.data(), &bytes_[at % kSize], first);
        if (count != first) std::memcpy(to.data() + first, &bytes_[0], count - first);
        return count;
    }
    void drop(std::uint32_t count) { read_ += std::min(count, used()); }

  private:
    std::array<std::uint8_t, kSize> bytes_;
    std::atomic<std::uint32_t> written_ = 0;  // bytes since the start, as the next
    std::atomic<std::uint32_t> read_ = 0;
};
