/*
 * Checks that an item keeps its address and size once made, and that impossible requests yield
 * null.
 */
#include "core/mproc/smem/smem.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "platform/hw/pages.h"

namespace {

TEST(SharedMemory, ItemsKeepTheirPlace) {
    testing_kernel::run([] {
        EXPECT_EQ(smem_get_addr(404, 100), nullptr);  // before the start-up row
        ASSERT_EQ(smem_init(), 0);
        auto* item = static_cast<std::uint8_t*>(smem_get_addr(404, 100));
        ASSERT_NE(item, nullptr);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(item) % 8, 0u);
        EXPECT_EQ(item[99], 0);
        EXPECT_GE(static_cast<std::uint8_t*>(smem_get_addr(7, 1)), item + 100);
        // Asking for less than the item's size finds it; asking for more fails.
        EXPECT_EQ(smem_get_addr(404, 50), item);
        EXPECT_EQ(smem_get_addr(404, 200), nullptr);
        EXPECT_EQ(smem_get_addr(512, 8), nullptr);
        EXPECT_EQ(smem_get_addr(8, hw::shared_memory().size()), nullptr);
        // A size this near 2^32 would wrap around if rounded up.
        EXPECT_EQ(smem_get_addr(9, 0xFFFFFFFF), nullptr);
        // The failed request above must not have used up the number.
        EXPECT_NE(smem_get_addr(8, 8), nullptr);
    });
}

}  // namespace
