#include "core/kernel/memory/memory.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/kernel/testing.h"

namespace {

kron_mem_region_t region_of(const char* pool_name, std::uint32_t size, int expected = kKronOk) {
    kron_mem_pool_t pool;
    EXPECT_EQ(kron_mem_pool_attach(pool_name, &pool), 0);
    kron_mem_region_attr_t attr;
    EXPECT_EQ(kron_mem_region_attr_init(&attr), 0);
    attr.cache = kCacheUncached;
    attr.permissions = kPermitAll;
    kron_mem_region_t region = nullptr;
    EXPECT_EQ(kron_mem_region_create(&region, size, pool, &attr), expected);
    return region;
}

TEST(MemoryRegions, AreWholeZeroedPages) {
    testing_kernel::run([] {
        kron_mem_region_t region = region_of("DEFAULT_PHYSPOOL", 5000);
        kron_mem_region_attr_t attr;
        ASSERT_EQ(kron_mem_region_attr_get(region, &attr), 0);
        EXPECT_EQ(attr.virtual_address, attr.physical);
        EXPECT_EQ(attr.virtual_address % 4096, 0u);
        EXPECT_EQ(attr.size, 8192u);
        auto* bytes = reinterpret_cast<std::uint8_t*>(attr.virtual_address);
        EXPECT_EQ(bytes[8191], 0);
        bytes[8191] = 1;
        EXPECT_EQ(kron_lookup_physaddr(bytes + 8191), attr.physical + 8191);
        EXPECT_EQ(kron_mem_cache_clean(bytes, 8192, CacheOperation::kClean, Cache::kData), 0);

        ASSERT_EQ(kron_mem_region_delete(region), 0);
        EXPECT_EQ(kron_lookup_physaddr(bytes), 0u);
        EXPECT_EQ(kron_lookup_physaddr(nullptr), 0u);
    });
}

TEST(MemoryRegions, APageThatIsUsedAgainShowsNothingOfItsLastUse) {
    testing_kernel::run([] {
        for (int turn = 0; turn < 3; ++turn) {
            kron_mem_region_t region = region_of("DEFAULT_PHYSPOOL", 4096);
            kron_mem_region_attr_t attr;
            ASSERT_EQ(kron_mem_region_attr_get(region, &attr), 0);
            auto* bytes = reinterpret_cast<std::uint8_t*>(attr.virtual_address);
            EXPECT_EQ(std::count(bytes, bytes + 4096, 0), 4096);
            std::fill_n(bytes, 4096, 0xEE);
            ASSERT_EQ(kron_mem_region_delete(region), 0);
            EXPECT_EQ(kron_lookup_physaddr(bytes), 0u);
        }
    });
}

TEST(MemoryRegions, PoolsAreNamedAndEnd) {
    testing_kernel::run([] {
        kron_mem_pool_t pool;
        EXPECT_EQ(kron_mem_pool_attach("NO_POOL", &pool), -4);
        ASSERT_EQ(kron_mem_pool_attach("DEFAULT_PHYSPOOL", &pool), 0);
        EXPECT_EQ(pool, DEFAULT_PHYSPOOL);

        kron_mem_region_t first = region_of("FOTA_POOL", 12 << 20);
        region_of("FOTA_POOL", 12 << 20, kKronNoMemory);
        region_of("FOTA_POOL", 0xFFFFFFFF, kKronNoMemory);
        region_of("HWIO_POOL", 4096, kKronNoMemory);
        EXPECT_EQ(kron_mem_region_delete(first), 0);
        region_of("FOTA_POOL", 12 << 20);
    });
}

TEST(MemoryRegions, MappedOnesStay) {
    testing_kernel::run([] {
        kron_mem_region_t region = region_of("STATIC_POOL", 4096);
        kron_mem_region_attr_t attr;
        kron_mem_region_attr_get(region, &attr);
        const std::uint32_t start = attr.physical;

        std::uint32_t address;
        EXPECT_EQ(kron_mem_region_phys_to_virt(&address, start + 8, 4, kCacheUncached, 7), 0);
        EXPECT_EQ(address, start + 8);
        EXPECT_EQ(kron_mem_region_phys_to_virt(&address, start, 4, kCacheDevice, 7), -2);
        EXPECT_EQ(address, 0xFFFFFFFF);
        EXPECT_EQ(kron_mem_region_phys_to_virt(&address, start, 4097, kCacheUncached, 7), -2);
        EXPECT_EQ(kron_mem_region_phys_to_virt(&address, start, 0xFFFFFFFF, kCacheUncached, 7), -2);
        EXPECT_EQ(kron_mem_region_phys_to_virt(&address, 0x0B000000, 4, kCacheUncached, 7), -3);

        EXPECT_EQ(kron_mapping_create(start, start, 4096, kCacheUncached, 7), 0);
        EXPECT_EQ(kron_mem_region_delete(region), -3);
        EXPECT_EQ(kron_mapping_create(start, start + 4096, 4096, kCacheUncached, 7), -4);
    });
}

}  // namespace
