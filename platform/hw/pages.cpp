/*
 * Gets whole pages from the host and records each allocation by its start, with its size and a
 * number of its own, so that an address range can be traced to its owner. Single pages go through
 * a small stock of spares, larger sizes straight to the host.
 */
#include "platform/hw/pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <map>

namespace hw {
namespace {

alignas(kPageSize) std::uint8_t shared[1 << 20];

struct Allocation {
    std::size_t size;
    std::uint32_t identity;
};

// Never destroyed, so pages can still be released while the process ends.
std::map<std::uintptr_t, Allocation>& allocations() {
    static auto& all = *new std::map<std::uintptr_t, Allocation>;
    return all;
}

// The host takes long to map a page, and each call of the secure world needs one or two. So a few
// released ones are kept, zeroed; for everybody else they are not mapped.
void* spare[4];
std::size_t spares;

// Zeroed either way: the host clears new mappings, and `give_back` clears spares.
void* take(std::size_t size) {
    if (size == kPageSize && spares != 0) return spare[--spares];
    void* pages = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return pages != MAP_FAILED ? pages : nullptr;
}

void give_back(void* pages, std::size_t size) {
    if (size != kPageSize || spares == std::size(spare)) {
        ::munmap(pages, size);
        return;
    }
    std::memset(pages, 0, size);
    spare[spares++] = pages;
}

}  // namespace

void* pages_allocate(std::size_t size) {
    void* pages = take(size);
    if (pages == nullptr) return nullptr;
    static std::uint32_t last_identity;
    // 0 means no allocation, so the count skips it when it wraps.
    if (++last_identity == 0) ++last_identity;
    allocations()[reinterpret_cast<std::uintptr_t>(pages)] = {size, last_identity};
    return pages;
}

void pages_release(void* pages, std::size_t size) {
    allocations().erase(reinterpret_cast<std::uintptr_t>(pages));
    give_back(pages, size);
}

std::uint32_t pages_identity(std::uint32_t address, std::uint32_t size) {
    // The candidate is the last allocation that starts at or before the address, one before the
    // upper bound.
    auto found = allocations().upper_bound(address);
    if (found == allocations().begin()) return 0;
    const auto& [start, allocation] = *--found;
    const std::uint32_t offset = address - start;
    // Compared by what is left, so no sum can overflow: 4096 bytes into an allocation of 8192, up
    // to 4096 fit.
    return offset < allocation.size && size <= allocation.size - offset ? allocation.identity : 0;
}

std::span<std::uint8_t> shared_memory() { return shared; }

bool is_mapped(std::uint32_t address) {
    void* page = reinterpret_cast<void*>(address & ~(kPageSize - 1));
    // The host still maps the spares, so they are ruled out first.
    if (std::find(spare, spare + spares, page) != spare + spares) return false;
    unsigned char resident;
    // The call fails for a page that is not mapped; whether it is resident does not matter.
    return ::mincore(page, kPageSize, &resident) == 0;
}

}  // namespace hw
