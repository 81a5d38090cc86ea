/*
 * Runs the time client against a scripted modem and checks that the offsets on both sides end up
 * equal. start() builds the client's side, with a task that serves its signals; set_ahead()
 * changes the time here, and modem::set_module_time() changes it there. The scripts delay, fail or
 * interrupt the service in between. Each sleep gives the task time to exchange messages before the
 * next check, and the tolerances allow for clocks that are read one after the other.
 */
#include "core/services/time/ipc/ipc.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/mproc/pcx/testing.h"
#include "core/services/time/ipc/client.h"
#include "core/services/time/time.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/state.h"

namespace {

using namespace std::chrono_literals;
using testing_kernel::sleep_ms;
using testing_pcx::script;

int files_written;

// time_client::start() comes before pcx_time_client_init(), whose callback sets the signal that
// the former initialises.
void start() {
    testing_timer::start();
    pm_init();
    time_init();
    time_outlet.put_file = [](const char*, const void*, std::uint32_t) {
        ++files_written;
        return 0;
    };
    // A pointer, because the lambda captures by copy and would otherwise wait on a signal of its
    // own.
    kron_signal_t* signal = &time_client::start();
    testing_kernel::spawn("time_ipc", 140, [=] {
        for (;;) time_client::serve(kron_signal_wait(signal, ~0u, kSignalClear));
    });
    EXPECT_EQ(pcx_time_client_init(), 0);
    // Gives the modem's offsets time to arrive first. Those for a base that is not initialised yet
    // are held by the client until the bases are ready.
    sleep_ms(50);
    time_init_conf();
}

auto modem_ahead() { return modem::module_time() - modem::network_time(); }

// Relative to the present time, so calls add up. A negative step wraps in the unsigned argument
// and wraps back in the sum: -7 on 1000 gives 993.
void set_ahead(std::uint64_t ms) {
    ms += time_get_ms_u64();
    time_genoff_args args{};
    args.base_id = kTimeBaseTod;
    args.value = &ms;
    args.unit = kTimeUnitMs;
    args.operation = kTimeSet;
    time_genoff_opr(&args);
    sleep_ms(50);
}

TEST(TimeIpc, TheModemsChangeIsAppliedAndNotSentBack) {
    testing_pcx::run([] {
        start();
        script("fail time 0x20 1");  // stays until such a request comes
        ASSERT_TRUE(modem::set_module_time(modem::module_time() + 1h));
        sleep_ms(50);
        // The client asks for leap seconds after a change of the time of day from the modem, so a
        // value here shows that the change came through.
        EXPECT_EQ(time_client::leap_seconds(), 18);
        EXPECT_EQ(time_genoff_get_offset(kTimeBaseTod), 3'600'000);
        EXPECT_EQ(files_written, 0);
        set_ahead(60'000);
        EXPECT_EQ(modem_ahead(), 1h) << "this was the first request";
        set_ahead(60'000);
        // A set carries the whole offset, not the step, so the second request also makes up for
        // the failed one: 60 + 1 + 1 minutes.
        EXPECT_LT(abs(modem_ahead() - 62min), 10ms);
        EXPECT_EQ(files_written, 2);
    });
}

TEST(TimeIpc, SmallCorrectionsAddUpForTheModemAndTheFile) {
    testing_pcx::run([] {
        start();
        for (int i = 0; i < 100; ++i) set_ahead(7);
        // 100 steps of 7 make 700. The clock is read in whole milliseconds, so each step may lose
        // a fraction of one.
        EXPECT_NEAR(time_genoff_get_offset(kTimeBaseTod), 700, 100);
        EXPECT_LT(
            abs(modem_ahead() - std::chrono::milliseconds(time_genoff_get_offset(kTimeBaseTod))),
            11ms);
        EXPECT_GT(files_written, 40);
        files_written = 0;
        // The steps cancel in pairs, so the offset does not move away as it did in the first half.
        for (int i = 0; i < 100; ++i) set_ahead(i % 2 == 0 ? 7 : -7);
        EXPECT_EQ(files_written, 0) << "what comes and goes is not worth it";
    });
}

TEST(TimeIpc, SmallCorrectionsOutliveTheModemsRestart) {
    testing_pcx::run([] {
        start();
        set_ahead(60'000);
        set_ahead(7);
        script("down time\nat 1 up time");
        sleep_ms(2000);
        // After the restart the modem tells an offset about 7 ms from the one here. A difference
        // that small is not applied, so the correction stays.
        EXPECT_NEAR(time_genoff_get_offset(kTimeBaseTod), 60'007, 2);
        // Counted from the network time, so the hour replaces the minute and is not added to it.
        ASSERT_TRUE(modem::set_module_time(modem::network_time() + 1h));
        sleep_ms(50);
        EXPECT_EQ(time_genoff_get_offset(kTimeBaseTod), 3'600'000);
    });
}

// What the item file has, and what comes of it beside a modem that is an hour ahead.
class ItemFile : public testing::TestWithParam<std::pair<std::int64_t, std::int64_t>> {};

TEST_P(ItemFile, HoldsOnlyWhereItIsNearTheModemsOffset) {
    testing_pcx::run([] {
        // Set before start(), which replaces put_file but leaves this one alone.
        time_outlet.get_file = [](const char*, void* data, std::uint32_t size) {
            std::memcpy(data, &GetParam().first, size);
            return 0;
        };
        ASSERT_TRUE(modem::set_module_time(modem::module_time() + 1h));
        start();
        EXPECT_EQ(time_genoff_get_offset(kTimeBaseTod), GetParam().second);
    });
}
// A file 7 ms from the modem's hour is kept; one with 5 ms is nearly an hour off and gives way.
INSTANTIATE_TEST_SUITE_P(TimeIpc, ItemFile,
                         testing::Values(std::pair(5, 3'600'000), std::pair(3'600'007, 3'600'007)));

TEST(TimeIpc, ALateServiceGetsWhatWasSetMeanwhile) {
    testing_pcx::run([] {
        ASSERT_TRUE(modem::set_module_time(modem::module_time() + 1h));
        script("down time");
        sleep_ms(50);
        start();
        set_ahead(60'000);
        script("up time");
        sleep_ms(50);
        // The modem's hour loses: while a set waits to be taken, what the modem tells for that
        // base is ignored.
        EXPECT_LT(abs(modem_ahead() - 1min), 10ms);
        script("send time 0x27 0104000d0000000208000100000000000000");  // base 13
        sleep_ms(50);
        EXPECT_NEAR(time_genoff_get_offset(kTimeBaseTod), 60'000, 10);
    });
}

TEST(TimeIpc, AChangeIsTakenThatMeetsALateAnswer) {
    testing_pcx::run([] {
        start();
        script("late time 0x20 1500");
        set_ahead(60'000);
        ASSERT_TRUE(modem::set_module_time(modem::module_time() + 1h));
        sleep_ms(2000);
        // The modem's hour arrives while the set is unanswered and is ignored. The late answer
        // makes the client register again, and the modem then tells 61 minutes, or 3'660'000 ms.
        EXPECT_LT(abs(modem_ahead() - 61min), 10ms);
        EXPECT_NEAR(time_genoff_get_offset(kTimeBaseTod), 3'660'000, 10);
    });
}

TEST(TimeIpc, WhatWasSetLastHoldsOverLateAnswers) {
    testing_pcx::run([] {
        start();
        script("down time");
        set_ahead(60'000);
        script("late time 0x20 1500\nlate time 0x21 1500\nup time");
        sleep_ms(500);
        // Falls between the first request and its late answer. The older minute must not come back
        // from either answer: 60'000 + 60'000 gives two minutes.
        set_ahead(60'000);
        sleep_ms(2000);
        EXPECT_LT(abs(modem_ahead() - 2min), 10ms);
        EXPECT_NEAR(time_genoff_get_offset(kTimeBaseTod), 120'000, 10);
    });
}

TEST(TimeIpc, BothKeepOneClockWhateverTheServiceDoes) {
    testing_pcx::run([] {
        start();
        // The rounds share one run and their offsets pile up, so the two sides are compared with
        // each other and not with fixed numbers.
        for (const char* steps : {"down time\nat 1 up time", "fail time 0x20 3\ndown time\nup time",
                                  "fail time 0x21 93\ndown time\nup time"}) {
            script(steps);
            set_ahead(60'000);
            sleep_ms(5000);
            EXPECT_LT(abs(modem_ahead() -
                          std::chrono::milliseconds(time_genoff_get_offset(kTimeBaseTod))),
                      10ms)
                << steps;
            // Then a change from the other side, to show that the client still listens after the
            // disturbance.
            ASSERT_TRUE(modem::set_module_time(modem::module_time() + 1h));
            sleep_ms(50);
            EXPECT_LT(abs(modem_ahead() -
                          std::chrono::milliseconds(time_genoff_get_offset(kTimeBaseTod))),
                      10ms)
                << steps;
        }
    });
}

}  // namespace
