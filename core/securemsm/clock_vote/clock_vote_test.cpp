#include "core/securemsm/clock_vote/clock_vote.h"

#include <gtest/gtest.h>

#include "core/power/npa/query.h"
#include "core/securemsm/clock_vote/testing.h"
#include "platform/hw/clock.h"

namespace {

using testing_clock_vote::clocks_enabled;

std::uint32_t memory_bus_khz() {
    npa_query_result result{};
    EXPECT_EQ(npa_query_by_name("/clk/bimc", kNpaActiveState, &result), kNpaQueryOk);
    return result.value;
}

TEST(ClockVote, TheFirstVoteAndTheLastDropDoTheWork) {
    testing_clock_vote::run([] {
        const std::uint32_t idle = memory_bus_khz();
        EXPECT_EQ(crypto_clk_enable(3, true), -1);
        EXPECT_EQ(crypto_clk_enable(0, false), 0);
        EXPECT_EQ(clocks_enabled(), 0);

        EXPECT_EQ(crypto_clk_enable(1, true), 0);
        const std::uint32_t voted = memory_bus_khz();
        EXPECT_GT(voted, idle);
        EXPECT_EQ(crypto_clk_enable(0, true), 0);
        EXPECT_EQ(crypto_clk_enable(0, false), 0);
        EXPECT_EQ(memory_bus_khz(), voted);
        EXPECT_EQ(clocks_enabled(), 3);

        EXPECT_EQ(crypto_clk_enable(0, false), 0);
        EXPECT_EQ(memory_bus_khz(), idle);
        EXPECT_EQ(clocks_enabled(), 0);
    });
}

// Each call of the secure world has a vote, and a wait of the host costs more than the call.
TEST(ClockVote, TheHostDoesNotWaitForThePowerManager) {
    hw::clock_mode(hw::ClockMode::kHost);
    testing_clock_vote::run([] {
        const std::uint32_t before = hw::clock_waits();
        EXPECT_EQ(crypto_clk_enable(0, true), 0);
        EXPECT_EQ(crypto_clk_enable(0, false), 0);
        EXPECT_EQ(hw::clock_waits(), before);
    });
}

TEST(ClockVote, WithoutTheClockDriverNothingIsCounted) {
    testing_rpm::run(
        [] {
            EXPECT_EQ(crypto_clk_vote(0), -1);
            EXPECT_EQ(crypto_clk_vote(0), -1);
        },
        {});
}

}  // namespace
