/*
 * Sends well-formed, cut-off and empty pairs for one resource and checks the values kept and the
 * acknowledgements returned. The test advances the clock itself, since the numbers come back only
 * after the delay.
 */
#include "platform/hw/rpm.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/hw/clock.h"

namespace {

TEST(PowerManager, TakesWholePairsOnly) {
    const std::vector<std::uint8_t> pairs = {
        'b', 'w', 0,   0, 5, 0, 0, 0, 1,    2,    3, 4, 5, 0, 0, 0,  // 5 bytes, filled up
        'k', 'h', 'z', 0, 2, 0, 0, 0, 0x34, 0x12, 0, 0,
    };
    constexpr std::uint32_t kBandwidth = 'b' | 'w' << 8, kRate = 'k' | 'h' << 8 | 'z' << 16;
    hw::rpm_send({1, 0, 7, 8}, pairs);
    EXPECT_EQ(hw::rpm_value(0, 7, 8, kBandwidth), 0x0504030201u);
    EXPECT_EQ(hw::rpm_value(0, 7, 8, kRate), 0x1234u);

    // Cuts the 28 bytes at each length but 16, where the first pair ends. That one is valid and
    // would replace the map by one without kRate.
    for (std::size_t length = 1; length < pairs.size(); ++length) {
        if (length == 16) continue;  // a whole pair
        hw::rpm_send({2, 0, 7, 8}, {pairs.data(), length});
        EXPECT_EQ(hw::rpm_value(0, 7, 8, kRate), 0x1234u) << length;
    }
    // No time has been waited for yet, so all the numbers are still under way.
    EXPECT_EQ(hw::rpm_read_acknowledgement(), std::nullopt);
    hw::busy_wait(19'200);
    EXPECT_EQ(hw::rpm_read_acknowledgement(), 1u);
    EXPECT_EQ(hw::rpm_read_acknowledgement(), 2u);

    hw::rpm_send({3, 0, 7, 8}, {});
    EXPECT_EQ(hw::rpm_value(0, 7, 8, kRate), std::nullopt);
}

}  // namespace
