// Memory of the module in which the platform's services put what they hand to its callbacks: the
// payload of a data call's event, a record of device information, a message of LwM2M or CoAP.
//
//     module::Region<4096> region;  // static: it is used until the module ends
//     region.offer(handle, net::kRegionDataCall);
#pragma once

#include <cstdint>

#include "dataservices/netservice/regions/regions.h"
#include "platform/kernel/kernel.h"

namespace module {

struct RegionPool {
    net_region_record record;
    kernel::BytePool pool;
};

// Makes the pool over `area` at the first call, and registers it for a service's handle and an
// application type. One pool may serve many. 0, or as `net_utils_add_shm_region`.
int offer_region(RegionPool& region, void* area, std::uint32_t size, std::uint32_t handle,
                 std::uint32_t type);

template <std::uint32_t Bytes>
class Region {
  public:
    int offer(std::uint32_t handle, std::uint32_t type) {
        return offer_region(pool_, area_, Bytes, handle, type);
    }
    std::uint32_t free_bytes() const {
        kernel::ObjectInfo info{};
        kernel::byte_pool_info(&pool_.pool, &info);
        return info.value;
    }

  private:
    RegionPool pool_{};
    alignas(8) std::uint8_t area_[Bytes]{};
};

}  // namespace module
