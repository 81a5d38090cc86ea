/*
 * Runs the watchdog's task under the test kernel and checks which behaviour is fatal. with_dog
 * brings up the interrupt controller, the client table and the task, then ends start-up unless the
 * case tests start-up itself. Cases that expect a fatal error or an exit run in a child process,
 * whose error output is matched against the reported parameters; in the others, surviving the
 * sleeps is part of the check.
 */
#include "core/debugtools/dog/dog.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "core/debugtools/dog_hw.h"
#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/testing.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"
#include "platform/testing/fatal.h"

using testing_kernel::sleep_ms;

namespace {

// The watchdog's task, and start-up over unless `starting`.
void with_dog(std::function<void()> body, bool starting = false) {
    testing_kernel::run([=] {
        // dog_task attaches to this driver for the bark interrupt and is fatal without it.
        ASSERT_EQ(testing_dal::start({{nullptr, &interrupt_controller_driver}}), 0);
        dog_init();
        testing_kernel::spawn("dog", 10, [] { dog_task(0); });
        if (!starting) rcevt_signal_by_name("initgroups");
        body();
    });
}

}  // namespace

TEST(Dog, KeepsTheHardwareQuiet) {
    with_dog([] {
        EXPECT_EQ(hw::read32(kDogBarkTime), 0x3000u);
        EXPECT_EQ(hw::read32(kDogBiteTime), 12'787u);
        sleep_ms(3'600'000);
    });
}

TEST(Dog, ReportPeriods) {
    with_dog([] {
        constexpr struct {
            // 1499 ms round to 1 s and give 1000 / 40 * 5 = 125; 1500 ms round to 2 s, which has a
            // fixed period.
            std::uint32_t timeout_ms, period;
        } kPeriods[] = {{1499, 125}, {1500, 485}, {2000, 485}, {60'000, 5045}, {30'000, 3750}};
        for (std::uint32_t key = 1; const auto& [timeout_ms, period] : kPeriods) {
            const std::uint32_t handle = dog_register(key++, timeout_ms);
            EXPECT_EQ(dog_report_get_period(handle), period);
            dog_deregister(handle);
        }
    });
}

TEST(Dog, ClientsThatReportLiveOnAndSilentOnesDoNot) {
    const auto silent_after = [](unsigned reports) {
        with_dog([=] {
            // Does not report, yet is not the one to fail: 100 reports at 485 ms and 2 s of
            // silence make 50.5 s, short of its 60.
            dog_register(7, 60'000);
            const std::uint32_t handle = dog_register(8, 2'000);
            for (unsigned i = 0; i < reports; ++i) {
                sleep_ms(dog_report_get_period(handle));
            }
            fprintf(stderr, "silent\n");
            sleep_ms(2'000);
            fprintf(stderr, "late\n");
        });
    };
    // The parameters are slot 1, key 8 and 2 seconds. With `late` printed first the pattern would
    // not match, so the error has to come within the 2 s.
    EXPECT_FATAL(silent_after(100), "silent\nfatal error: dog.cpp:[0-9]+: .*: 1 8 2, thread dog\n");
}

TEST(Dog, SupervisionCanBeSwitchedOff) {
    with_dog([] {
        dog_register(8, 2'000);
        dog_monitoring(1);
        sleep_ms(10'000);
    });
}

TEST(Dog, AKnownKeyKeepsItsHandleAndTheSixteenthIsFatal) {
    const auto fill = [](std::uint32_t clients) {
        with_dog([=] {
            std::uint32_t first = 0;
            for (std::uint32_t key = 1; key <= clients; ++key) {
                const std::uint32_t handle = dog_register(key, 60'000);
                if (key == 1) first = handle;
            }
            // The 5 ms do not replace the first time-out. With 16 clients this is not reached, as
            // the loop ends in the fatal error.
            EXPECT_EQ(dog_register(1, 5), first);
            dog_deregister(first);
            // The slot just freed is the first free one, so the same handle comes back under
            // another key.
            EXPECT_EQ(dog_register(99, 5), first);
            fprintf(stderr, "all\n");
            // Failed expectations in the child reach the parent through this exit code.
            _exit(testing::Test::HasFailure());
        });
    };
    EXPECT_EXIT(fill(15), testing::ExitedWithCode(0), "all");
    EXPECT_FATAL(fill(16), "fatal error: dog.cpp:[0-9]+: .*: 16 60000 0");
}

TEST(Dog, ABadHandleIsFatal) {
    EXPECT_FATAL(with_dog([] { dog_report(3); }), "fatal error: dog.cpp");
    // The first client has slot 0, so the changed handle means slot 15, the first past the table.
    EXPECT_FATAL(with_dog([] { dog_report(dog_register(1, 5000) ^ 0x0F); }),
                 "fatal error: dog.cpp");
}

TEST(Dog, AThreadThatStarvesItIsBarkedAt) {
    const auto starve = [] {
        with_dog(
            [] { testing_kernel::spawn("hog", 5, [] { hw::busy_wait(hw::kCountsPerSecond); }); });
    };
    // 19 is the bark interrupt: one second of busy waiting outlasts the bark time of 0x3000 /
    // 32,768 = 0.375 s.
    EXPECT_FATAL(starve(), "fatal error: dog.cpp:[0-9]+: .*: 19 0 0");
}

TEST(Dog, AStartOfFortySecondsIsFatal) {
    const auto start_for = [](std::uint32_t ms) {
        with_dog(
            [=] {
                sleep_ms(ms);
                rcevt_signal_by_name("initgroups");
                // Longer than the limit, to show that the guard is gone once start-up is over.
                sleep_ms(60'000);
                _exit(0);
            },
            true);
    };
    EXPECT_EXIT(start_for(39'900), testing::ExitedWithCode(0), "");
    EXPECT_FATAL(start_for(40'100), "fatal error: dog.cpp");
}

// A thread without kernel calls stands for a process that the host has stopped.
TEST(Dog, TimeThatTheHostTookIsNoPartOfTheStart) {
    const auto start = [] {
        // Runs in the child process of EXPECT_EXIT, so the clock mode and the limit do not reach
        // other cases.
        hw::clock_mode(hw::ClockMode::kHost);
        dog_debug.startup_limit_ms = 1000;
        with_dog(
            [] {
                std::this_thread::sleep_for(std::chrono::milliseconds(1100));
                // Gives the task a turn to judge the host's 1.1 s against the limit of 1 s before
                // start-up ends.
                sleep_ms(20);
                rcevt_signal_by_name("initgroups");
                _exit(0);
            },
            true);
    };
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

TEST(Dog, SleepsWithTheChip) {
    with_dog([] {
        dog_set_sleep_state(1);
        EXPECT_EQ(hw::read32(kDogEnable), 0u);
        sleep_ms(5'000);
        dog_set_sleep_state(0);
        EXPECT_EQ(hw::read32(kDogEnable), 1u);
        // Petting has to resume, or the restarted hardware would bark within these seconds.
        sleep_ms(5'000);
    });
}
