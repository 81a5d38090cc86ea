#include "core/services/diag/diagcomm/pools.h"

#include <array>

#include "core/debugtools/err.h"

namespace {

constexpr std::uint32_t kPoolId = 0x44494147;

struct Size {
    std::uint32_t item_bytes;
    std::uint32_t items;

    // What `dsm_init_pool` needs for them on a 64-byte boundary.
    constexpr std::uint32_t area() const {
        const std::uint32_t bytes = 12 + items * (item_bytes + 68);
        return (bytes + 63) / 64 * 64;
    }
};

// In the order of `diagdsm_pool`. Without data of their own: duplicates.
constexpr Size kSizes[kDiagdsmPools] = {
    {2048, 13}, {8192, 13}, {8192, 13}, {0, 30}, {2048, 5},
    {2048, 5},  {2048, 13}, {2048, 13}, {0, 15}, {0, 30},
};

constexpr std::uint32_t kAreas = [] {
    std::uint32_t sum = 0;
    for (const Size& size : kSizes) sum += size.area();
    return sum;
}();

alignas(64) std::array<std::uint8_t, kAreas> areas;
std::array<dsm_pool_mgmt_type, kDiagdsmPools> pools;

}  // namespace

void diagdsm_init() {
    std::uint8_t* area = areas.data();
    for (std::size_t i = 0; i < pools.size(); ++i) {
        const Size& size = kSizes[i];
        const std::uint16_t items =
            dsm_init_pool(&pools[i], area, 12 + size.items * (size.item_bytes + 68),
                          size.item_bytes, 0, kPoolId + i);
        if (items != size.items) ERR_FATAL("diagdsm", __LINE__, i, items, size.items);
        area += size.area();
    }
}

dsm_pool_mgmt_type& diagdsm_get(diagdsm_pool pool) { return pools[pool]; }

std::uint32_t diagdsm_bytes(diagdsm_pool pool) {
    return std::uint32_t{pools[pool].item_count} * pools[pool].item_size;
}
