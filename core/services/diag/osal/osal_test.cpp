#include "core/services/diag/osal/osal.h"

#include <gtest/gtest.h>

#include "core/services/timer/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"

namespace {

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        body();
    });
}

std::uint64_t now_ms() { return hw::clock_now() / (hw::kCountsPerSecond / 1000); }

osal_thread* seen;
osal_thread self;

int create(osal_thread& thread, std::uint32_t priority, void (*entry)(void*)) {
    const osal_thread_params params{.stack_size = 1024,
                                    .entry = entry,
                                    .argument = &thread,
                                    .name = "made",
                                    .priority = priority,
                                    .task_name = "MADE",
                                    .reserved = {}};
    return osal_create_thread(&thread, &params);
}

// A more urgent thread runs before its creator has entered it in the table.
TEST(Osal, AThreadKnowsItselfFromItsFirstLineOn) {
    run([] {
        static osal_thread thread;
        EXPECT_EQ(create(thread, 20,
                         [](void* argument) {
                             seen = osal_thread_self();
                             osal_wait_start_sig(static_cast<osal_thread*>(argument));
                             osal_thread_exit();
                         }),
                  0);
        EXPECT_EQ(seen, &thread);
        EXPECT_EQ(osal_thread_self(), nullptr);
        EXPECT_EQ(osal_delete_thread(&thread), 0);
        EXPECT_EQ(osal_delete_thread(&thread), 1);
    });
}

TEST(Osal, TakesThirtyThreads) {
    run([] {
        static osal_thread threads[31];
        for (int i = 0; i < 30; ++i) {
            ASSERT_EQ(create(threads[i], 200, [](void*) { osal_thread_exit(); }), 0);
        }
        EXPECT_EQ(create(threads[30], 200, [](void*) { osal_thread_exit(); }), 1);
        EXPECT_EQ(osal_register_thread(kron_thread_get_id(), &self), 1);
        EXPECT_EQ(osal_delete_thread(&threads[7]), 0);
        EXPECT_EQ(osal_register_thread(kron_thread_get_id(), &self), 0);
        EXPECT_EQ(osal_thread_self(), &self);
    });
}

TEST(Osal, TimersSetSignalsOnce) {
    run([] {
        ASSERT_EQ(osal_register_thread(kron_thread_get_id(), &self), 0);
        timer_type timer;
        ASSERT_EQ(osal_def_timer(&timer, &self, 4), 0);
        EXPECT_EQ(osal_reset_timer(&timer), 0);  // it does not run
        const std::uint64_t start = now_ms();
        EXPECT_EQ(osal_timed_wait(&self, 6, &timer, 100), 4u);
        EXPECT_EQ(now_ms() - start, 100u);

        osal_reset_sigs(&self, 4);
        osal_sleep_ms(0);
        EXPECT_EQ(now_ms() - start, 100u);
        osal_sleep_ms(200);
        EXPECT_EQ(now_ms() - start, 300u);
        std::uint32_t signals = 99;
        EXPECT_EQ(osal_get_sigs(&self, &signals), 0);
        EXPECT_EQ(signals, 0u);
        EXPECT_EQ(osal_delete_timer(&timer), 0);
    });
}

TEST(Osal, RefusesNull) {
    EXPECT_EQ(osal_enter_crit_sect(nullptr), 2);
    EXPECT_EQ(osal_set_sigs(nullptr, 1), 2);
    EXPECT_EQ(osal_thread_wait(nullptr, 1), 0u);
    EXPECT_EQ(osal_create_thread(&self, nullptr), 2);
    EXPECT_EQ(osal_set_timer(nullptr, 1), 2);
}

}  // namespace
