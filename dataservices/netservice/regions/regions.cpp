#include "dataservices/netservice/regions/regions.h"

#include <cstring>

#include "core/kernel/dxi/block.h"
#include "core/kernel/dxi/ids.h"
#include "core/kernel/module/module.h"
#include "core/kernel/results.h"
#include "core/services/msg/msg.h"
#include "dataservices/netmgr/util/ds_dll.h"
#include "dataservices/netservice/port/port.h"

namespace {

constexpr int kMostRegions = 51;
constexpr int kMostOfAModule = 16;
constexpr int kAdded = -2;
constexpr int kBadType = -2;
constexpr int kNotFound = -2;
constexpr int kOutOfMemory = -3;

struct List {
    ds_dll_el* head;
    ds_dll_el* tail;
    int count;
};
List regions;  // under `kRegionLock`

long differs(const void* key, const void* data) {
    const auto& wanted = *static_cast<const net_shm_region*>(key);
    const auto& region = *static_cast<const net_shm_region*>(data);
    return region.handle != wanted.handle || region.type != (wanted.type & 0xFF) ||
           (wanted.module != net::kAnyModule && region.module != wanted.module);
}

long is_of_another(const void* module, const void* data) {
    return static_cast<const net_shm_region*>(data)->module !=
           *static_cast<const std::uint32_t*>(module);
}

int count_of(std::uint32_t module) {
    int count = 0;
    for (const ds_dll_el* node = regions.head; node != nullptr; node = node->next) {
        if (node != regions.head &&
            static_cast<const net_shm_region*>(node->data)->module == module)
            ++count;
    }
    return count;
}

bool remove(const void* key, ds_dll_predicate predicate) {
    ds_dll_el* node = ds_dll_delete(regions.head, &regions.tail, key, predicate);
    if (node == nullptr) return false;
    --regions.count;
    net_free(ds_dll_data(node));
    ds_dll_free(node);
    return true;
}

int net_utils_shm_add(List& list, net_shm_region* region) {
    if (list.head == nullptr) return net::kFailed;
    if (list.count >= kMostRegions) {
        MSG(kMsgError, "Trying to add more calbacks than the allowed maximum : %d in the list\n",
            list.count);
        return net::kFailed;
    }
    ds_dll_el* node = ds_dll_enq(list.head, nullptr, region);
    if (node == nullptr) return net::kFailed;
    list.tail = node;
    ++list.count;
    return kAdded;
}

void module_ended(std::uint32_t module) {
    const net::Locked lock(net::kRegionLock);
    while (remove(&module, is_of_another)) {
    }
}

void* pool_of(const net_shm_region& region) {  // null when its record names none
    const auto* record = static_cast<const net_region_record*>(region.record);
    void* pool = nullptr;
    if (record != nullptr) kron_copy_from_module(region.module, &pool, &record->pool, sizeof pool);
    return pool;
}

using namespace dxi::arguments;
constexpr dxi::Row kRows[] = {
    dxi::row<net_utils_add_shm_region>(kDxiAddRegion, value, value, opaque, value),
    dxi::row<net_utils_get_shm_region>(kDxiGetRegion, value, value, out),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

namespace net {

RegionResult region_allocate(const net_shm_region& region, std::uint32_t size, void** block,
                             const void* content) {
    *block = nullptr;
    const int result = kron_module_allocate(region.module, pool_of(region), size, block);
    if (result != kKronOk) return result == kKronNoMemory ? kRegionNoMemory : kRegionNoPool;
    if (content != nullptr) std::memcpy(*block, content, size);
    return kRegionOk;
}

void region_release(const net_shm_region& region, void* block) {
    if (block != nullptr) kron_module_release(region.module, block);
}

bool region_is_free(const net_shm_region& region) {
    return modules::is_byte_pool_free(region.module, dxi::to_word(pool_of(region)));
}

}  // namespace net

int net_utils_add_shm_region(std::uint32_t handle, std::uint32_t type, void* record,
                             std::uint32_t size) {
    if (type > net::kLastRegionType) return kBadType;
    if (record != nullptr && !dxi_module_may_write(record, sizeof(net_region_record))) {
        return net::kFailed;
    }
    auto* region = static_cast<net_shm_region*>(net_calloc(sizeof(net_shm_region)));
    if (region == nullptr) return kOutOfMemory;
    *region = {handle, record, type, size, dxi_calling_module()};

    const net::Locked lock(net::kRegionLock);
    remove(region, differs);
    const bool has_room = region->module == 0 || count_of(region->module) < kMostOfAModule;
    if (has_room && net_utils_shm_add(regions, region) == kAdded) return net::kOk;
    net_free(region);
    return net::kFailed;
}

int net_utils_get_shm_region(std::uint32_t handle, std::uint32_t type, void** record) {
    const auto region = net_utils_find_shm_region(handle, type, dxi_calling_module());
    if (!region || region->record == nullptr || record == nullptr) return net::kFailed;
    *record = region->record;
    return net::kOk;
}

std::optional<net_shm_region> net_utils_find_shm_region(std::uint32_t handle, std::uint32_t type,
                                                        std::uint32_t module) {
    const net::Locked lock(net::kRegionLock);
    if (regions.head == nullptr) {
        MSG(kMsgError, "List is Null : Cannot find the shm address\n");
        return {};
    }
    const net_shm_region key{handle, nullptr, type, 0, module};
    if (ds_dll_el* node = ds_dll_search(regions.head, &key, differs)) {
        return *static_cast<const net_shm_region*>(ds_dll_data(node));
    }
    MSG(kMsgLow, "Cannot find shared memory region for %d handle and %d apptype \n",
        static_cast<int>(handle), static_cast<int>(type));
    return {};
}

int net_utils_del_shm_region(std::uint32_t handle, std::uint32_t type, std::uint32_t module) {
    const net::Locked lock(net::kRegionLock);
    if (regions.head == nullptr || type > net::kLastRegionType) return net::kFailed;
    const net_shm_region key{handle, nullptr, type, 0, module};
    return remove(&key, differs) ? net::kOk : kNotFound;
}

int net_utils_shm_init() {
    if (regions.head != nullptr) return net::kOk;
    regions.head = regions.tail = ds_dll_init(nullptr);
    if (regions.head == nullptr) return net::kFailed;
    kron_module_on_end(module_ended);
    return net::kOk;
}

const kron_dxi_handler net_utils_dxi_handler = dxi::handler<kBlock>;
