/*
 * Runs the random draws on a test kernel and watches what they ask of the monitor. A script sees
 * the calls; returning nullopt lets a call go on to its normal answer, while a returned status
 * replaces that answer. Counting calls shows which draws reach the secure world and which are
 * served by the firmware's own generator.
 */
#include "core/securemsm/random/random.h"

#include <gtest/gtest.h>

#include <set>

#include "core/kernel/testing.h"
#include "core/securemsm/scm/scm.h"
#include "platform/secure/monitor/testing.h"

namespace {

TEST(Random, DrawsUpTo512BytesAndLeavesNoneBehind) {
    testing_kernel::run([] {
        const std::uint8_t* shared = nullptr;
        secure::script_monitor([&](const secure::Call& call) {
            shared = reinterpret_cast<std::uint8_t*>(call.args[0]);
            return std::nullopt;
        });
        std::vector<std::uint8_t> bytes(513);
        EXPECT_EQ(ssl_tz_prng_get(513, bytes.data()), -1);
        EXPECT_EQ(ssl_tz_prng_get(4, nullptr), -1);
        ASSERT_EQ(ssl_tz_prng_get(512, bytes.data()), 0);
        // Looks at the last 64 bytes, 448 to 511, so a draw that fills just the front is noticed.
        // 64 random bytes have about 57 different values, well above 32.
        EXPECT_GT(std::set(bytes.begin() + 448, bytes.end()).size(), 32u);
        // Byte 512, the one after the draw, must stay untouched.
        EXPECT_EQ(bytes.back(), 0);
        EXPECT_EQ(std::count(shared, shared + 512, 0), 512);
    });
}

TEST(Random, ARangeIncludesBothEnds) {
    testing_kernel::run([] {
        EXPECT_EQ(secure_random_range(5, 5), 5u);
        std::set<std::uint32_t> seen;
        for (int i = 0; i < 100; ++i) seen.insert(secure_random_range(7, 9));
        EXPECT_EQ(seen, (std::set{7u, 8u, 9u}));
        // The full range has 2^32 values, a count that wraps to 0 in 32 bits.
        EXPECT_NE(secure_random_range(0, ~0u), secure_random_range(0, ~0u));
    });
}

TEST(Random, OnlyTheFirstDrawWaitsForTheSecureWorld) {
    testing_kernel::run([] {
        int calls = 0;
        secure::script_monitor([&](const secure::Call&) {
            ++calls;
            return std::nullopt;
        });
        std::set<std::uint32_t> seen{secure_random_u32()};
        const int for_seed = calls;
        EXPECT_GT(for_seed, 0);
        for (int i = 1; i < 2000; ++i) seen.insert(secure_random_u32());
        EXPECT_EQ(calls, for_seed);
        EXPECT_GT(seen.size(), 1990u);

        std::uint8_t nonce[12];
        EXPECT_EQ(ssl_tz_prng_get(sizeof nonce, nonce), 0);
        EXPECT_EQ(calls, for_seed + 2);  // with a new seed
        EXPECT_EQ(ssl_tz_prng_get(sizeof nonce, nonce), 0);
        EXPECT_EQ(calls, for_seed + 3);
    });
}

TEST(Random, AFailedCallGivesZero) {
    testing_kernel::run([] {
        // Settles the convention first: a scripted -1 would otherwise answer the query and select
        // the legacy one.
        scm_armv8_check();
        secure::script_monitor([](const secure::Call&) { return secure::Scripted{-1}; });
        EXPECT_EQ(secure_random_u32(), 0u);
    });
}

TEST(Random, ALegacyMonitorIsAskedByACommand) {
    testing_kernel::run([] {
        testing_monitor::Command seen{};
        testing_monitor::be_legacy([&](const auto& command) { seen = command; });
        // Comes after the switch to legacy, since with ARMv8 it makes no command buffer.
        scm_init();
        char bytes[20];
        EXPECT_EQ(ssl_tz_prng_get(sizeof bytes, bytes), 0);
        // Service 10, command 1: 10 << 10 is 0x2800.
        EXPECT_EQ(seen.service << 10 | seen.command, 0x2801u);
        ASSERT_EQ(seen.request.size(), 16u);
        EXPECT_EQ(seen.request[8], 20);
    });
}

}  // namespace
