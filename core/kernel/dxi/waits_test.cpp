#include "core/kernel/dxi/waits.h"

#include <gtest/gtest.h>

#include "core/kernel/dxi/testing.h"
#include "core/kernel/testing.h"
#include "platform/hw/clock.h"

namespace {

TEST(Waits, EndWithTheirCaller) {
    testing_kernel::run([] {
        testing_dxi::pretend_module();
        const auto now_ms = [] { return hw::clock_now() / kKronCountsPerMs; };
        kron_signal_t signal{};
        kron_signal_init(&signal);

        kron_signal_set(&signal, 4);
        EXPECT_EQ(4u, dxi::wait(&signal, 6));
        EXPECT_EQ(0u, dxi::wait(&signal, 2, 50 * kKronCountsPerMs));
        EXPECT_TRUE(dxi::pause_ms(50));
        EXPECT_EQ(100u, now_ms());

        testing_kernel::spawn("another that waits", 99, [&] {
            testing_kernel::sleep_ms(50);
            kron_signal_set(&signal, dxi::kCallerEnds);
        });
        EXPECT_EQ(0u, dxi::wait(&signal, 2, 100 * kKronCountsPerMs));
        EXPECT_EQ(200u, now_ms()) << "only another caller has ended";

        testing_kernel::spawn("ends it", 99, [] {
            testing_kernel::sleep_ms(100);
            testing_dxi::end_callers();
        });
        EXPECT_EQ(0u, dxi::wait(&signal, 2));
        EXPECT_EQ(300u, now_ms());
        EXPECT_EQ(4u, kron_signal_get(&signal));
        EXPECT_EQ(0u, dxi::wait(&signal, 2)) << "an ending caller does not wait";
        EXPECT_EQ(4u, dxi::wait(&signal, 6)) << "but sees what has come";
        EXPECT_FALSE(dxi::pause_ms(1000));
        EXPECT_EQ(300u, now_ms());
    });
}

}  // namespace
