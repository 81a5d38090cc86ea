/*
 * Checks that random bytes arrive, in every stretch of a long request, while the process may open
 * no file.
 */
#include "platform/hw/entropy.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <set>

namespace {

TEST(Entropy, FillsEachByteAlsoWhenNoFileIsLeft) {
    rlimit usual;
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{0, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    const std::string bytes = hw::random_bytes(1000);
    ::setrlimit(RLIMIT_NOFILE, &usual);  // the sanitisers need some
    for (std::size_t at = 0; at < bytes.size(); at += 100) {
        const std::string piece = bytes.substr(at, 100);
        // A hundred random bytes have about 83 different values; a stretch left at zero has one.
        EXPECT_GT(std::set(piece.begin(), piece.end()).size(), 40u) << at;
    }
}

}  // namespace
