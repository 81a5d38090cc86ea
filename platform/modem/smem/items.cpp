#include "platform/modem/smem/items.h"

#include <array>

#include "platform/hw/pages.h"

namespace smem {
namespace {

// Stands at the start of the area, where every processor reads it.
struct Contents {
    std::uint32_t first_free;
    struct Item {
        std::uint32_t offset;  // 0: not made yet
        std::uint32_t size;
    };
    std::array<Item, kItems> items;
};

Contents& contents() { return *reinterpret_cast<Contents*>(hw::shared_memory().data()); }

// Every processor writes the table, so nothing in it is taken for granted.
bool is_inside(std::uint32_t offset, std::uint32_t size) {
    const std::uint32_t area = hw::shared_memory().size();
    return offset >= sizeof(Contents) && offset <= area && size <= area - offset;
}

}  // namespace

void start() {
    if (contents().first_free == 0) contents().first_free = (sizeof(Contents) + 7) & ~7u;
}

void* item(std::uint32_t number, std::uint32_t size) {
    if (number >= kItems || size == 0 || size > hw::shared_memory().size()) return nullptr;

    Contents::Item& entry = contents().items[number];
    if (entry.offset == 0) {
        const std::uint32_t rounded = (size + 7) & ~7u;
        if (!is_inside(contents().first_free, rounded)) return nullptr;
        entry = {contents().first_free, rounded};
        contents().first_free += rounded;
    }
    if (size > entry.size || !is_inside(entry.offset, entry.size)) return nullptr;
    return &hw::shared_memory()[entry.offset];
}

}  // namespace smem
