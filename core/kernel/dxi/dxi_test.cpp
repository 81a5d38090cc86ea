#include "core/kernel/dxi/dxi.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"

namespace {

std::int32_t sum(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t w0,
                 std::uint32_t w1, std::uint32_t w2, std::uint32_t w3, std::uint32_t w4,
                 std::uint32_t w5, std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                 std::uint32_t w9) {
    return id + p0 + p1 + w0 + w1 + w2 + w3 + w4 + w5 + w6 + w7 + w8 + w9;
}

constexpr kron_dxi_block kBlocks[] = {
    {65686, 100, nullptr}, {66436, 8, sum}, {66536, 25, kron_dxi_unsupported}, {0, 0, nullptr}};

TEST(Dxi, DispatchesToTheOwnerOfTheBlock) {
    testing_kernel::run([] {
        kron_dxi_init(kBlocks);
        EXPECT_EQ(kron_dxi_failures(), 1u);

        const std::uint32_t words[10] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
        const auto address = reinterpret_cast<std::uint32_t>(words);
        const struct {
            std::uint32_t id, p2;
            std::int32_t result;
        } cases[] = {
            {66436, address, 66436 + 30 + 55},
            {66443, kDxiNoWords, 66443 + 30},
            {66443, 0, -1},  // no words and no mark
            {66444, address, 29},
            {65686, kDxiNoWords, 29},  // its handler was refused
            {66560, kDxiNoWords, -8},
            {65536 + 1254, kDxiNoWords, -1},  // the kernel's own
            {66780, kDxiNoWords, 29},
            {65536 + 1255, kDxiNoWords, -1},
            {0x50001, kDxiNoWords, -1},
        };
        for (const auto& c : cases) {
            EXPECT_EQ(kron_dxi_dispatch(c.id - 0x10000, 10, 20, c.p2), c.result) << c.id;
        }
    });
}

TEST(Dxi, Registrations) {
    testing_kernel::run([] {
        kron_dxi_init(kBlocks);
        const struct {
            std::uint32_t first, count;
            int result;
        } cases[] = {{0xFFFF, 1, -1},  {0xFFFFFFFF, 2, -1}, {66790, 2, -1}, {65536, 1256, -1},
                     {66771, 10, 0},   {66430, 8, -1},      {66430, 1, -1},  // written before
                     {65536, 1255, -1}};
        for (const auto& c : cases) {
            EXPECT_EQ(kron_dxi_register(c.first, c.count, sum), c.result) << c.first;
        }
        EXPECT_EQ(kron_dxi_register(65536, 1, nullptr), -1);
    });
}

}  // namespace
