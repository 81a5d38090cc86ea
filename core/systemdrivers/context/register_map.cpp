#include "core/kernel/memory/memory.h"
#include "core/systemdrivers/context/context.h"

int DalSys_MemRegionMap(std::uint32_t physical, std::uint32_t size, bool is_static, std::uint32_t,
                        std::uint32_t* address) {
    if (kron_mem_region_phys_to_virt(address, physical, size, kCacheDevice, kPermitReadWrite) ==
        kKronOk) {
        return kKronOk;
    }

    kron_mem_pool_t pool;
    int result = kron_mem_pool_attach(is_static ? "STATIC_POOL" : "HWIO_POOL", &pool);
    if (result != kKronOk) return result;

    kron_mem_region_attr_t attr;
    kron_mem_region_attr_init(&attr);
    attr.cache = kCacheDevice;
    attr.permissions = kPermitReadWrite;
    attr.physical = physical;
    kron_mem_region_t region;
    result = kron_mem_region_create(&region, size, pool, &attr);
    if (result != kKronOk) return result;

    kron_mem_region_attr_get(region, &attr);
    result =
        kron_mapping_create(attr.virtual_address, physical, size, kCacheDevice, kPermitReadWrite);
    if (result != kKronOk) {
        kron_mem_region_delete(region);
        return result;
    }
    *address = attr.virtual_address;
    return kKronOk;
}
