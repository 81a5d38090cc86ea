#include "platform/modules/window.h"

#include <sys/mman.h>

#include <algorithm>
#include <memory>

#include "platform/hw/board.h"
#include "platform/hw/registers.h"
#include "platform/log/log.h"

namespace modules {
namespace {

// Below everything that the host, an emulator or a sanitiser puts into a 32-bit program.
constexpr std::uint32_t kFirst = 0x08000000;

std::array<std::unique_ptr<Window>, Window::kCount> windows;

int host_protection(Page kind) {
    switch (kind) {
        case Page::kNone:
            return PROT_NONE;
        case Page::kConstant:
            return PROT_READ;
        case Page::kCode:
            return PROT_READ | PROT_EXEC;
        default:
            return PROT_READ | PROT_WRITE;
    }
}

void* address(std::uint32_t value) { return reinterpret_cast<void*>(value); }

constexpr int kFresh = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

}  // namespace

Window* Window::take() {
    hw::read32(hw::kBootPage);  // it lies among the windows, and is claimed at its first use
    for (unsigned i = 0; i < kCount; ++i) {
        if (windows[i] != nullptr) continue;
        // The address is a wish: where something else lies there, the host gives another one.
        void* wanted = address(kFirst + i * kSize);
        void* memory = ::mmap(wanted, kSize, PROT_NONE, kFresh, -1, 0);
        if (memory == wanted) {
            windows[i] = std::make_unique<Window>();
            windows[i]->base_ = kFirst + i * kSize;
            return windows[i].get();
        }
        if (memory != MAP_FAILED) ::munmap(memory, kSize);
    }
    log_line("modules: no address range is free");
    return nullptr;
}

void Window::give() {
    ::munmap(address(base_), kSize);
    windows[(base_ - kFirst) / kSize].reset();
}

std::uint32_t Window::allocate(std::uint32_t size, Page kind) {
    if (size == 0 || size > kSize) return 0;
    const std::uint32_t count = (size + kPageSize - 1) / kPageSize;
    // The page before it is its guard, the one behind it that of the next area.
    const auto found =
        std::search_n(pages_.begin(), pages_.end(), static_cast<int>(count + 2), Page::kNone);
    if (found == pages_.end()) return 0;
    const std::uint32_t first = found - pages_.begin() + 1;
    const std::uint32_t start = base_ + first * kPageSize;
    lengths_[first] = static_cast<std::uint16_t>(count);
    protect(start, count * kPageSize, kind);
    return start;
}

bool Window::release(std::uint32_t start) {
    const std::uint32_t offset = start - base_;
    if (offset >= kSize || offset % kPageSize != 0) return false;
    std::uint16_t& length = lengths_[offset / kPageSize];
    if (length == 0) return false;
    // Mapped anew, so that the host takes the memory back and the next user finds zeros. It stays
    // accessible: firmware code that still has an address of it must not fail.
    ::mmap(address(start), length * kPageSize, PROT_READ | PROT_WRITE, kFresh | MAP_FIXED, -1, 0);
    std::fill_n(pages_.begin() + offset / kPageSize, length, Page::kNone);
    length = 0;
    return true;
}

void Window::release_all_but(std::uint32_t kept) {
    for (std::uint32_t i = 0; i < kPages; ++i) {
        const std::uint32_t start = base_ + i * kPageSize;
        if (start != kept) release(start);
    }
}

void Window::protect(std::uint32_t start, std::uint32_t size, Page kind) {
    ::mprotect(address(start), size, host_protection(kind));
    const std::uint32_t first = (start - base_) / kPageSize;
    std::fill_n(pages_.begin() + first, (size + kPageSize - 1) / kPageSize, kind);
}

std::uint32_t Window::free_bytes() const {
    return static_cast<std::uint32_t>(std::ranges::count(pages_, Page::kNone)) * kPageSize;
}

Window* window_at(std::uint32_t value) {
    const std::uint32_t index = (value - kFirst) / Window::kSize;
    return value >= kFirst && index < Window::kCount ? windows[index].get() : nullptr;
}

}  // namespace modules
