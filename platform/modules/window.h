// The address range of one module: image and data, what it takes for itself, and the stacks of its
// threads. An unused page lies before each area, so that running off one is noticed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace modules {

enum class Page : std::uint8_t { kNone, kConstant, kCode, kData };

class Window {
  public:
    static constexpr std::uint32_t kSize = 16 << 20;
    static constexpr std::uint32_t kPageSize = 4096;
    static constexpr std::uint32_t kPages = kSize / kPageSize;
    static constexpr unsigned kCount = 23;

    static Window* take();  // null when none is free
    void give();

    std::uint32_t base() const { return base_; }

    // An area of zeroed pages, and its address; 0 when there is no room.
    std::uint32_t allocate(std::uint32_t size, Page kind);
    bool release(std::uint32_t address);  // where an area starts, else false
    void release_all_but(std::uint32_t address);
    void protect(std::uint32_t address, std::uint32_t size, Page kind);  // whole pages

    std::uint32_t free_bytes() const;

    Page page(std::uint32_t address) const {
        const std::uint32_t offset = address - base_;
        return offset < kSize ? pages_[offset / kPageSize] : Page::kNone;
    }
    // Whether `fits` holds for each page of the range.
    template <typename Fits>
    bool all(std::uint32_t address, std::uint32_t size, Fits fits) const {
        const std::uint32_t offset = address - base_;
        if (offset >= kSize || size > kSize - offset) return false;
        const std::uint32_t last = size == 0 ? offset : offset + size - 1;
        for (std::uint32_t i = offset / kPageSize; i <= last / kPageSize; ++i) {
            if (!fits(pages_[i])) return false;
        }
        return true;
    }

  private:
    std::uint32_t base_ = 0;
    std::array<Page, kPages> pages_{};
    std::array<std::uint16_t, kPages> lengths_{};  // of the area that starts there, in pages
};

Window* window_at(std::uint32_t address);  // null: the address is no module's

}  // namespace modules
