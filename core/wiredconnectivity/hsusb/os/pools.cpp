#include <algorithm>
#include <utility>

#include "core/kernel/memory/memory.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/memory.h"
#include "core/wiredconnectivity/hsusb/os/task.h"

namespace hsu {

dsm_pool_mgmt_type serial_pool;
dsm_pool_mgmt_type second_serial_pool;
dsm_pool_mgmt_type network_pool;

namespace {

enum Level : std::uint32_t { kFew = 14, kMany = 15 };
enum Edge : std::uint32_t { kFalling = 0, kRising = 1 };

constexpr std::uint32_t kLargestItem = 0xFFE0;

constexpr std::uint64_t area_size(std::uint64_t items, std::uint64_t item_size) {
    return items * (item_size + 68) + 31;
}

alignas(64) std::uint8_t serial_area[area_size(60, kSerialItemSize)];
alignas(64) std::uint8_t second_serial_area[area_size(8, kSerialItemSize)];

struct Entry {
    dsm_pool_mgmt_type* pool;
    std::uint32_t few, many;  // free items
    std::uint32_t registrations = 0;
    std::uint32_t few_events = 0;
    bool is_short = false;
};
Entry entries[] = {{&serial_pool, 30, 40}, {&second_serial_pool, 1, 3}, {&network_pool, 9, 13}};

std::array<void (*)(dsm_pool_mgmt_type* pool), 2> users;

Entry* entry_of(const dsm_pool_mgmt_type* pool) {
    Entry* entry = std::ranges::find(entries, pool, &Entry::pool);
    return entry != std::end(entries) ? entry : nullptr;
}

void tell_users(void* argument) {
    const auto& entry = *static_cast<Entry*>(argument);
    for (const auto callback : users) {
        if (callback != nullptr && !entry.is_short) callback(entry.pool);
    }
}

void on_few(dsm_pool_mgmt_type* pool, std::int8_t, std::uint32_t) {
    Entry& entry = *entry_of(pool);
    entry.is_short = true;
    ++entry.few_events;
}

void on_many(dsm_pool_mgmt_type* pool, std::int8_t, std::uint32_t) {
    Entry* entry = entry_of(pool);
    if (std::exchange(entry->is_short, false)) hsu_al_task_enqueue_cmd(tell_users, entry);
}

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
    // With fewer items it would be short for ever.
    if (dsm_init_pool(&network_pool, area, size, item_size, 0, 0) >=
        entry_of(&network_pool)->many) {
        return true;
    }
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

void register_pool(dsm_pool_mgmt_type* pool) {
    Entry* entry = entry_of(pool);
    if (entry == nullptr || entry->registrations++ != 0) return;
    entry->is_short = entry->few >= pool->free_count;
    dsm_reg_mem_event_level(pool, kFew, entry->few);
    dsm_reg_mem_event_cb(pool, kFew, kFalling, on_few);
    dsm_reg_mem_event_level(pool, kMany, entry->many);
    dsm_reg_mem_event_cb(pool, kMany, kRising, on_many);
}

void deregister_pool(dsm_pool_mgmt_type* pool) {
    Entry* entry = entry_of(pool);
    if (entry == nullptr) return;
    entry->few_events = 0;
    if (--entry->registrations != 0) return;
    dsm_reg_mem_event_cb(pool, kFew, kFalling, nullptr);
    dsm_reg_mem_event_cb(pool, kMany, kRising, nullptr);
    entry->is_short = false;
}

bool pool_is_short(const dsm_pool_mgmt_type* pool) {
    const Entry* entry = entry_of(pool);
    return entry != nullptr && entry->is_short;
}

void on_pool_refilled(PoolUser user, void (*callback)(dsm_pool_mgmt_type* pool)) {
    users[static_cast<std::size_t>(user)] = callback;
}

}  // namespace hsu
