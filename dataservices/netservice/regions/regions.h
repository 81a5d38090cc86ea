// Regions: a module names, for a handle of some service, the byte pool in which that service puts
// what it hands to the module's callback.
//
//     if (const auto region = net_utils_find_shm_region(handle, net::kRegionDataCall)) {
//         void* copy;
//         if (net::region_allocate(*region, size, &copy, data) != net::kRegionOk) ...
//     }
//
// A module's regions go when it ends. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/ids.h"

enum : std::uint32_t { kDxiAddRegion = dxi::kNetworkUtilityIds.first, kDxiGetRegion };

// What a module registers. It lies in the module's memory for as long as the region is there.
struct net_region_record {
    std::uint32_t reserved[9];
    void* pool;  // one of the module's byte pools
};
static_assert(sizeof(net_region_record) == 40);

struct net_shm_region {
    std::uint32_t handle;
    void* record;  // a `net_region_record` of the module's: never follow it unchecked
    std::uint32_t type;
    std::uint32_t size;
    std::uint32_t module;  // who registered it
};

namespace net {

// Application types.
inline constexpr std::uint32_t kRegionDataCall = 0;
inline constexpr std::uint32_t kRegionMqtt = 1;  // its record is a `mqtt_buffers`
inline constexpr std::uint32_t kRegionLwm2m = 2;
inline constexpr std::uint32_t kRegionHttp = 3;
inline constexpr std::uint32_t kRegionAtForwarding = 7;
inline constexpr std::uint32_t kRegionDeviceInfo = 8;
inline constexpr std::uint32_t kRegionCoap = 10;
inline constexpr std::uint32_t kLastRegionType = 10;

inline constexpr std::uint32_t kAnyModule = 0xFFFFFFFF;

enum RegionResult : int {
    kRegionOk = 0,
    kRegionNoMemory = -5,
    kRegionNoPool = -6,  // the record names none of the module's, or the module has ended
};

// Allocates without waiting, and fills the block from `content` when that is given. The block is
// the module's to release. Write it before the next wait: the module may end there.
[[nodiscard]] RegionResult region_allocate(const net_shm_region& region, std::uint32_t size,
                                           void** block, const void* content = nullptr);
// For a block that never reached the module. Null is ignored.
void region_release(const net_shm_region& region, void* block);
bool region_is_free(const net_shm_region& region);  // all of its pool

}  // namespace net

// For the calling module; a second one for its handle and type replaces the first. 0; -1 when the
// record is not the caller's, the list is full or it has 16; -2 for a type above 10; -3 without
// memory. The size is that of the pool's area, or of an MQTT buffer.
int net_utils_add_shm_region(std::uint32_t handle, std::uint32_t type, void* record,
                             std::uint32_t size);
// The calling module's own record: 0, or -1 when there is none.
int net_utils_get_shm_region(std::uint32_t handle, std::uint32_t type, void** record);

// Any module can register any number as a handle. A service that knows whose handle it is names
// that module, so that no other gets its events.
std::optional<net_shm_region> net_utils_find_shm_region(std::uint32_t handle, std::uint32_t type,
                                                        std::uint32_t module = net::kAnyModule);
// 0; -1 for a type above 10 or before the start; -2 when there is none.
int net_utils_del_shm_region(std::uint32_t handle, std::uint32_t type,
                             std::uint32_t module = net::kAnyModule);

int net_utils_shm_init();  // 0 or -1; a step of the stack's start-up

extern const kron_dxi_handler net_utils_dxi_handler;  // requests 66332 and 66333
