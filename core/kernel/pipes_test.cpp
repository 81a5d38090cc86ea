#include "core/kernel/pipes.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "core/kernel/results.h"
#include "core/kernel/testing.h"
#include "platform/kernel/kernel.h"

namespace {

using testing_kernel::run;
using testing_kernel::spawn;

constexpr std::uint64_t kTick = kernel::kCountsPerTick;

kron_pipe_t make(std::uint32_t elements, std::uint32_t size, int expected = 0) {
    kron_pipe_attr_t attr;
    kron_pipe_attr_init(&attr);
    kron_pipe_attr_set_elements(&attr, elements);
    kron_pipe_attr_set_element_size(&attr, size);
    kron_pipe_t pipe = nullptr;
    EXPECT_EQ(kron_pipe_create(&pipe, &attr), expected) << size;
    return pipe;
}

TEST(Pipes, ElementSizes) {
    run([] {
        make(2, 3, kKronBadArgument);
        make(2, 260, kKronBadArgument);
        make(0x40000000, 16, kKronNoMemory);  // the product passes 32 bits
        EXPECT_EQ(kron_pipe_delete(make(2, 4)), 0);

        // Of 259 bytes the 64 whole words are moved.
        const kron_pipe_t pipe = make(2, 259);
        std::array<std::uint8_t, 260> sent, got{};
        std::iota(sent.begin(), sent.end(), 0);
        EXPECT_EQ(kron_pipe_try_send(pipe, sent.data()), 0);
        EXPECT_EQ(kron_pipe_try_receive(pipe, got.data()), 0);
        EXPECT_TRUE(std::equal(sent.begin(), sent.begin() + 256, got.begin()));
        EXPECT_EQ(got[256], 0);
        EXPECT_EQ(kron_pipe_delete(pipe), 0);
        EXPECT_EQ(kron_pipe_delete(nullptr), 0);
    });
}

TEST(Pipes, FullAndEmpty) {
    run([] {
        const kron_pipe_t pipe = make(3, 7);  // one word each, and still three elements
        std::uint32_t element = 0;
        EXPECT_EQ(kron_pipe_try_receive(pipe, &element), kKronTimeout);
        EXPECT_EQ(kron_pipe_receive_timed(pipe, &element, 2 * kTick), kKronTimeout);
        EXPECT_EQ(kernel::tick_get(), 2u);
        for (element = 1; element <= 3; ++element) EXPECT_EQ(kron_pipe_send(pipe, &element), 0);
        EXPECT_EQ(kron_pipe_try_send(pipe, &element), kKronKernelFailure);
        EXPECT_EQ(kron_pipe_send_timed_exact(pipe, &element, 3 * kTick), kKronTimeout);
        EXPECT_EQ(kernel::tick_get(), 5u);

        // A blocked sender goes on as soon as there is room.
        spawn("sender", 50, [&] {
            const std::uint32_t fourth = 4;
            EXPECT_EQ(kron_pipe_send(pipe, &fourth), 0);
        });
        for (std::uint32_t expected = 1; expected <= 4; ++expected) {
            EXPECT_EQ(kron_pipe_receive(pipe, &element), 0);
            EXPECT_EQ(element, expected);
        }
        EXPECT_EQ(kron_pipe_send(pipe, &element), 0);
        EXPECT_EQ(kron_pipe_flush(pipe), 0);
        EXPECT_EQ(kron_pipe_try_receive(pipe, &element), kKronTimeout);
        EXPECT_EQ(kron_pipe_flush(nullptr), kKronBadArgument);
    });
}

}  // namespace
