#include "core/kernel/memory/memory.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/memory.h"

namespace hsu {

dsm_pool_mgmt_type serial_pool;
dsm_pool_mgmt_type second_serial_pool;
dsm_pool_mgmt_type network_pool;

namespace {

constexpr std::uint32_t kLargestItem = 0xFFE0;
constexpr std::uint32_t kFewestNetworkItems = 13;

constexpr std::uint64_t area_size(std::uint64_t items, std::uint64_t item_size) {
    return items * (item_size + 68) + 31;
}

alignas(64) std::uint8_t serial_area[area_size(60, kSerialItemSize)];
alignas(64) std::uint8_t second_serial_area[area_size(8, kSerialItemSize)];

// Half of the free memory is left to the rest of the system.
bool make_network_pool() {
    const std::uint32_t item_size = nv(Nv::kEcmRxItemSize);
    if (item_size == 0 || item_size > kLargestItem) return false;
    const std::uint64_t size = area_size(nv(Nv::kEcmRxItemCount), item_size);
    void* area;
    std::uint32_t physical;
    if (size > kron_mem_pool_free(DEFAULT_PHYSPOOL) / 2 ||
        usb_alloc_memory(size, &area, &physical) == 0) {
        return false;
    }
    if (dsm_init_pool(&network_pool, area, size, item_size, 0, 0) >= kFewestNetworkItems)
        return true;
    dsm_remove_pool(&network_pool);
    usb_free_memory(area);
    return false;
}

}  // namespace

void init_pools() {
    dsm_init_pool(&serial_pool, serial_area, sizeof serial_area, kSerialItemSize, 0, 0);
    dsm_init_pool(&second_serial_pool, second_serial_area, sizeof second_serial_area,
                  kSerialItemSize, 0, 0);
    if (make_network_pool()) return;
    use_nv_default(Nv::kEcmRxItemSize);
    use_nv_default(Nv::kEcmRxItemCount);
    HSU_ASSERT(make_network_pool());
}

}  // namespace hsu
