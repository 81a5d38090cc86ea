/*
 * Checks that a run reports the input on which a parser dies, and that the seed alone decides the
 * damaged inputs.
 */
#include "platform/testing/mutate/mutate.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

// Believes the length in its first byte.
unsigned careless_sum(std::string_view input) {
    unsigned sum = 0;
    for (unsigned i = 0; !input.empty() && i < static_cast<unsigned char>(input[0]); ++i) {
        sum += input.data()[1 + i];
    }
    return sum;
}

TEST(Mutator, FindsAReadBeyondTheInputAndSaysForWhich) {
    const auto parse = [](std::string_view input) {
        [[maybe_unused]] volatile auto sum = careless_sum(input);
    };
    // The sample's own length byte fits its three letters, so only a damaged copy can make the
    // parser read too far.
    EXPECT_DEATH(testing_mutate::run({"\3abc"}, parse), "the mutated input was: [0-9a-f]+");
}

TEST(Mutator, RepeatsItselfForASeed) {
    const auto inputs = [](const char* seed) {
        ::setenv("MUTATE_SEED", seed, 1);
        ::setenv("MUTATE_COUNT", "50", 1);
        std::vector<std::string> all;
        testing_mutate::run({"sample"}, [&](std::string_view input) { all.emplace_back(input); });
        return all;
    };
    // The sample itself and the 50 damaged copies.
    EXPECT_EQ(inputs("1").size(), 51u);
    EXPECT_EQ(inputs("1"), inputs("1"));
    EXPECT_NE(inputs("1"), inputs("2"));
}

}  // namespace
