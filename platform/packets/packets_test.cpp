/*
 * Checks which buffers an allocation picks, that a refused chain gives its pieces back, and that a
 * shared buffer waits for its last owner. The pools are global and pk_init refuses a size it
 * already has, so each test needs a process of its own.
 */
#include "platform/packets/packets.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

// Added out of order on purpose of the lookup by index, which expects rising sizes.
void make_pools() {
    ASSERT_EQ(pk_init(2020, 2), 0);
    ASSERT_EQ(pk_init(128, 1), 0);
    ASSERT_EQ(pk_init(512, 1), 0);
}

std::vector<std::uint32_t> sizes_of(const net_pkt* packet) {
    std::vector<std::uint32_t> sizes;
    for (; packet != nullptr; packet = packet->next_segment) sizes.push_back(packet->buffer_size);
    return sizes;
}

TEST(Packets, TheSmallestFreeBufferIsTaken) {
    make_pools();
    // A fourth pool is refused.
    EXPECT_EQ(pk_init(64, 1), -1);
    EXPECT_STREQ(pk_pool(0).name, "Q0128");
    std::vector<net_pkt*> taken;
    for (const std::uint32_t size : {128, 512, 2020, 2020}) {
        EXPECT_EQ(sizes_of(taken.emplace_back(pk_alloc(128))), std::vector{size});
    }
    EXPECT_EQ(pk_alloc(1), nullptr);
    EXPECT_EQ(pk_failures(), 1u);
    for (net_pkt* packet : taken) pk_free(packet);
}

TEST(Packets, AChainIsWholeOrTakesNothing) {
    make_pools();
    // After two buffers of 2020 the remaining 513 bytes fit neither 512 nor 128, so the request
    // fails and both go back.
    EXPECT_EQ(pk_alloc(2 * 2020 + 513), nullptr);
    EXPECT_EQ(pk_free_count(), 2u);
    net_pkt* chain = pk_alloc(2 * 2020 + 129);
    EXPECT_EQ(sizes_of(chain), (std::vector<std::uint32_t>{2020, 2020, 512}));
    pk_free(chain);
    EXPECT_EQ(pk_free_count(), 2u);
    EXPECT_EQ(pk_pool(1).free, 1u);
}

TEST(Packets, ASharedBufferReturnsWithItsLastOwner) {
    make_pools();
    net_pkt* packet = pk_alloc(2000);
    ++packet->in_use;
    pk_free(packet);
    EXPECT_EQ(pk_free_count(), 1u);
    pk_free(packet);
    EXPECT_EQ(pk_free_count(), 2u);
}

}  // namespace
