#include "core/mproc/smem/smem.h"

#include <array>

#include "core/kernel/memory/memory.h"
#include "platform/hw/pages.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint32_t kItems = 512;

// Stands at the start of the area, where the other processors read it.
struct Contents {
    std::uint32_t first_free;
    struct Item {
        std::uint32_t offset;  // 0: not made yet
        std::uint32_t size;
    };
    std::array<Item, kItems> items;
};

Contents& contents() { return *reinterpret_cast<Contents*>(hw::shared_memory().data()); }

// Other processors write the table too, so nothing in it is taken for granted.
bool is_inside(std::uint32_t offset, std::uint32_t size) {
    const std::uint32_t area = hw::shared_memory().size();
    return offset >= sizeof(Contents) && offset <= area && size <= area - offset;
}

}  // namespace

int smem_init() {
    if (contents().first_free == 0) contents().first_free = (sizeof(Contents) + 7) & ~7u;
    const auto area = reinterpret_cast<std::uintptr_t>(hw::shared_memory().data());
    return kron_mapping_create(area, area, hw::shared_memory().size(), kCacheUncached,
                               kPermitReadWrite);
}

void* smem_get_addr(std::uint32_t item, std::uint32_t size) {
    if (item >= kItems || size == 0 || size > hw::shared_memory().size()) return nullptr;

    kernel::InterruptLock lock;
    Contents::Item& entry = contents().items[item];
    if (entry.offset == 0) {
        const std::uint32_t rounded = (size + 7) & ~7u;
        if (!is_inside(contents().first_free, rounded)) return nullptr;
        entry = {contents().first_free, rounded};
        contents().first_free += rounded;
    }
    if (size > entry.size || !is_inside(entry.offset, entry.size)) return nullptr;
    return &hw::shared_memory()[entry.offset];
}
