#include "core/kernel/memory/ranges.h"

#include <algorithm>

#include "platform/hw/pages.h"
#include "platform/kernel/kernel.h"

namespace {

MappedRange* ranges;

bool holds(const MappedRange& range, const MappedRange& wanted) {
    const std::uint32_t offset = wanted.start - range.start;
    return offset < range.size && wanted.size <= range.size - offset;
}

}  // namespace

MappedRange pages_around(std::uint32_t address, std::uint32_t size, std::uint32_t cache,
                         std::uint32_t permissions) {
    constexpr std::uint64_t kMask = hw::kPageSize - 1;
    constexpr std::uint64_t kWhole = 0x1'0000'0000 - hw::kPageSize;
    const std::uint64_t start = address & ~kMask;
    const std::uint64_t end = (std::uint64_t{address} + size + kMask) & ~kMask;
    return {static_cast<std::uint32_t>(start),
            static_cast<std::uint32_t>(std::min(end - start, kWhole)),
            cache,
            permissions,
            0,
            nullptr};
}

void range_add(MappedRange& range) {
    kernel::InterruptLock lock;
    range.next = ranges;
    ranges = &range;
}

void range_remove(MappedRange& range) {
    kernel::InterruptLock lock;
    for (MappedRange** link = &ranges; *link != nullptr; link = &(*link)->next) {
        if (*link == &range) {
            *link = range.next;
            return;
        }
    }
}

RangeMatch range_find(const MappedRange& wanted, MappedRange** found) {
    kernel::InterruptLock lock;
    RangeMatch match = RangeMatch::kNone;
    for (MappedRange* range = ranges; range != nullptr; range = range->next) {
        if (wanted.start - range->start >= range->size) continue;
        *found = range;
        if (holds(*range, wanted) && range->cache == wanted.cache &&
            range->permissions == wanted.permissions) {
            return RangeMatch::kFits;
        }
        match = RangeMatch::kOther;
    }
    return match;
}
