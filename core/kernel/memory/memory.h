// Memory regions: whole pages taken from a named pool, and what an address stands for.
//
// RAM has equal virtual and physical addresses. Register ranges have addresses but no memory
// behind them: platform/hw/registers.h reads and writes them.
#pragma once

#include <cstdint>

#include "core/kernel/results.h"

inline constexpr int kKronMismatch = -2;  // mapped, but with other attributes or bounds
inline constexpr int kKronNotMapped = -3;
inline constexpr int kKronInUse = -3;

// "DEFAULT_PHYSPOOL", "STATIC_POOL", "FOTA_POOL", "VAULTCOM_POOL" or "HWIO_POOL".
using kron_mem_pool_t = struct kron_mem_pool*;
extern const kron_mem_pool_t DEFAULT_PHYSPOOL;
int kron_mem_pool_attach(const char* name, kron_mem_pool_t* pool);  // 0 or -4
std::uint32_t kron_mem_pool_free(kron_mem_pool_t pool);             // bytes

inline constexpr std::uint32_t kCacheDevice = 2;    // registers
inline constexpr std::uint32_t kCacheUncached = 8;  // shared with other processors
inline constexpr std::uint32_t kCacheNormal = 14;
inline constexpr std::uint32_t kPermitReadWrite = 6;
inline constexpr std::uint32_t kPermitAll = 7;

inline constexpr std::uint32_t kAnyAddress = 0xFFFFFFFF;

struct kron_mem_region_attr_t {
    std::uint32_t type;
    std::uint32_t mapping;
    std::uint32_t cache;
    std::uint32_t permissions;
    std::uint32_t physical;  // `kAnyAddress`: memory of the pool; else that range of addresses
    std::uint32_t virtual_address;
    std::uint32_t size;  // filled by `kron_mem_region_attr_get`, in whole pages
};
using kron_mem_region_t = struct kron_mem_region*;

int kron_mem_region_attr_init(kron_mem_region_attr_t* attr);
// Zeroed, contiguous pages.
int kron_mem_region_create(kron_mem_region_t* region, std::uint32_t size, kron_mem_pool_t pool,
                           const kron_mem_region_attr_t* attr);
int kron_mem_region_attr_get(kron_mem_region_t region, kron_mem_region_attr_t* attr);
int kron_mem_region_delete(kron_mem_region_t region);  // -3 while somebody has it mapped

// Maps a physical range for the kernel; both addresses must be equal.
int kron_mapping_create(std::uint32_t virtual_address, std::uint32_t physical, std::uint32_t size,
                        std::uint32_t cache, std::uint32_t permissions);
// The address of a range that is mapped with that attribute; all ones, and -2 or -3, without one.
int kron_mem_region_phys_to_virt(std::uint32_t* virtual_address, std::uint32_t physical,
                                 std::uint32_t size, std::uint32_t cache,
                                 std::uint32_t permissions);

std::uint32_t kron_lookup_physaddr(const void* address);  // 0 when nothing is mapped there

// Orders this processor's accesses before those of a device, and the other way round.
enum class CacheOperation : std::uint32_t { kClean = 0, kInvalidate = 1, kCleanInvalidate = 2 };
enum class Cache : std::uint32_t { kInstruction = 0, kData = 1 };
int kron_mem_cache_clean(const void* address, std::uint32_t size, CacheOperation operation,
                         Cache cache);
