#include "platform/hw/pages.h"

#include <sys/mman.h>

namespace hw {
namespace {

alignas(kPageSize) std::uint8_t shared[1 << 20];

}  // namespace

void* pages_allocate(std::size_t size) {
    void* pages = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return pages == MAP_FAILED ? nullptr : pages;
}

void pages_release(void* pages, std::size_t size) { ::munmap(pages, size); }

std::span<std::uint8_t> shared_memory() { return shared; }

bool is_mapped(std::uint32_t address) {
    unsigned char resident;
    return ::mincore(reinterpret_cast<void*>(address & ~(kPageSize - 1)), kPageSize, &resident) ==
           0;
}

}  // namespace hw
