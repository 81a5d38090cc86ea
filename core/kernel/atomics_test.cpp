#include "core/kernel/atomics.h"

#include <gtest/gtest.h>

namespace {

TEST(Atomics, ResultsOfEachOperation) {
    kron_atomic_t words[3] = {5, 0, 0};
    EXPECT_EQ(kron_atomic_exchange(words, 7), 7u);  // the new value, unlike the usual exchange
    EXPECT_EQ(kron_atomic_add_return(words, 3), 10u);
    EXPECT_EQ(kron_atomic_dec_return(words), 9u);
    EXPECT_EQ(kron_atomic_dec(words), words);
    EXPECT_EQ(kron_atomic_load(words), 8u);
    EXPECT_EQ(kron_atomic_set_bit(words, 69), words + 2);
    EXPECT_EQ(words[2], 32u);
    EXPECT_EQ(kron_atomic_clear_bit(words, 69), words + 2);
    EXPECT_EQ(words[2], 0u);
    EXPECT_EQ(kron_atomic_compare_and_set(words, 8, 1), 1);
    EXPECT_EQ(kron_atomic_compare_and_set_2(words, 8, 2), 0);
    EXPECT_EQ(words[0], 1u);
}

}  // namespace
