#include "dataservices/netmgr/calls/bearers.h"

#include <gtest/gtest.h>

namespace {

using netmgr::bearer_number;

TEST(Bearers, TheBestServiceOptionDecides) {
    const std::pair<wds_extended_bearer, std::uint32_t> extended[] = {
        {{0, 1, 0x18}, 15}, {{0, 1, 0x26}, 18},  {{0, 1, 0x6}, 17}, {{0, 1, 0x4}, 12},
        {{0, 1, 0x1}, 9},   {{0, 2, 0x180}, 13}, {{0, 2, 0}, 0},    {{0, 3, 0x2000}, 14},
        {{0, 101, 0}, 0},   {{1, 103, 0}, 5},    {{1, 3, 0}, 0},
    };
    for (const auto& [bearer, number] : extended) EXPECT_EQ(bearer_number(bearer), number);

    const std::pair<wds_current_bearer, std::uint32_t> plain[] = {
        {{1, 4, 8}, 5}, {{1, 4, 9}, 3}, {{1, 8, 32}, 5},
        {{1, 8, 0}, 4}, {{1, 3, 0}, 0}, {{0, 4, 0}, 0},
    };
    for (const auto& [bearer, number] : plain) EXPECT_EQ(bearer_number(bearer), number);
}

}  // namespace
