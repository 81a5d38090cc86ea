/*
 * Checks the sleep code as a whole, with a stand-alone power manager and timer service that the
 * testing helpers start. Most checks let the test thread sleep and then read what was appended to
 * the sleep log, because the mode chosen shows there; others query the resources or compare clock
 * readings. `run` does the start-up that a test needs before its body, and `vote` places the
 * requests that limit the sleep. Misuse is checked by expecting a fatal error.
 */
#include "core/power/sleep/sleep.h"

#include <gtest/gtest.h>

#include "core/debugtools/dog/dog.h"
#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/timers.h"
#include "core/power/npa/query.h"
#include "core/power/rpm/testing.h"
#include "core/power/sleep/solver.h"
#include "core/services/timer/testing.h"
#include "platform/hw/clock.h"
#include "platform/hw/rpm.h"
#include "platform/log/log.h"
#include "platform/testing/fatal.h"

namespace {

using testing_kernel::sleep_ms;

// Clock counts in a millisecond, so 50 ms are 960,000 counts.
constexpr std::uint32_t kMs = 19'200;

// Starts the timer service before `sleep_init`. Without the "initgroups" callbacks no mode would
// be entered, as `StartUpHoldsItOff` shows.
void run(std::function<void()> body) {
    testing_rpm::run(
        [body = std::move(body)] {
            testing_timer::start_service();
            sleep_init();
            rcecb_run("initgroups");
            body();
        },
        {{nullptr, &register_mapping_driver}});
}

// What the log says of a sleep from here on.
std::string told_by(const std::function<void()>& sleep, const char* log = "Sleep Info") {
    // Remembers the length of the log so that only text appended during `sleep` is returned;
    // entries of earlier sleeps cannot satisfy a check.
    const std::size_t before = testing_npa::log_text(log).size();
    sleep();
    return testing_npa::log_text(log).substr(before);
}

// The request stays in force after the return. A test that wants to lift it keeps the client and
// completes the request.
npa_client* vote(const char* resource, std::uint32_t value) {
    npa_client* client = npa_create_sync_client(resource, "test", NPA_CLIENT_REQUIRED, 0, nullptr);
    npa_issue_scalar_request(client, value);
    return client;
}

std::uint32_t query(const char* resource, std::uint32_t id) {
    npa_query_result result{};
    EXPECT_EQ(npa_query_by_name(resource, id, &result), kNpaQueryOk);
    return result.value;
}

// Other text may stand between the lines. Each search resumes where the last match began, so
// neighbouring lines must differ to prove an order. A failed assertion leaves this helper, not the
// test that called it.
void expect_in_order(const std::string& text, std::initializer_list<const char*> lines) {
    std::size_t at = 0;
    for (const char* line : lines) {
        at = text.find(line, at);
        ASSERT_NE(at, std::string::npos) << line << "\nis missing in\n" << text;
    }
}

TEST(Sleep, EntersTheDeepestModeThatPays) {
    run([] {
        // The parts are left in the reverse of the order in which they were entered.
        const std::string told = told_by([] { sleep_ms(500); });
        expect_in_order(told, {"Sleep entry", "Solver entry", "Mode chosen: (\"vdd_dig.min + ",
                               "Mode entering (lpr: vdd_dig)", "Mode entering (lpr: rpm)",
                               "Mode entering (lpr: cpu_vdd)", "Mode exiting (lpr: cpu_vdd)",
                               "Mode exiting (lpr: rpm)", "Mode exiting (lpr: vdd_dig)"});

        // Not made by `vote`, because the registration has to come between creating the client and
        // its first request. The crystal's mode then appears with mask 1 and is gone once the
        // request is completed.
        npa_client* crystal =
            npa_create_sync_client("/sleep/lpr", "/clock", NPA_CLIENT_REQUIRED, 0, nullptr);
        sleep_register_lpr(crystal, "cxo");
        npa_issue_scalar_request(crystal, 1);
        EXPECT_NE(told_by([] { sleep_ms(500); }).find("Mode entering (lpr: cxo)"),
                  std::string::npos);
        npa_complete_request(crystal);
        EXPECT_EQ(told_by([] { sleep_ms(500); }).find("cxo"), std::string::npos);
    });
}

TEST(Sleep, OnlyWaitsShortlyWhenSomebodyMustBeServedAtOnce) {
    run([] {
        // One tick is about 30.5 microseconds, too little for any mode, so only the short wait
        // remains.
        npa_client* quick = vote("/core/cpu/latency", 1);
        const std::string told = told_by([] { sleep_ms(500); });
        expect_in_order(told, {"Sleep entry", "Short SWFI"});
        EXPECT_EQ(told.find("Mode"), std::string::npos);
        EXPECT_EQ(query("/core/cpu/latency", kSleepLatency), 1u);
        npa_complete_request(quick);
        EXPECT_NE(told_by([] { sleep_ms(500); }).find("Mode entering"), std::string::npos);

        // Enough for the processor's own mode, not for the others.
        vote("/core/cpu/latency/usec", 1100);
        // 1100 / 31 is 35.48, and the ticks are rounded up.
        EXPECT_EQ(query("/core/cpu/latency", kNpaActiveState), 36u);  // 1130 / 31
        expect_in_order(told_by([] { sleep_ms(30); }),
                        {"Mode skipped (name: \"vdd_dig.min", "Mode chosen: (\"cpu_vdd.pc\")"});
    });
}

TEST(Sleep, TheProcessorKeepsItsSupplyWhenAsked) {
    run([] {
        npa_client* keep = vote("/core/cpu/vdd", 1);
        // The request rules out all modes, not just the one of "cpu_vdd".
        EXPECT_EQ(told_by([] { sleep_ms(500); }).find("Mode entering"), std::string::npos);
        npa_complete_request(keep);
        EXPECT_NE(told_by([] { sleep_ms(500); }).find("lpr: cpu_vdd"), std::string::npos);
    });
}

// Two supervised tasks, whose reports wake nobody. One of them hangs, if at all, after an hour.
TEST(Sleep, ATaskThatHangsOnAnIdleModuleIsFoundWithinTwoMinutes) {
    // Ends its process in both cases, so it can only be called inside a death test.
    const auto idle = [](bool hangs) {
        run([=] {
            dog_init();
            testing_kernel::spawn("dog", 10, [] { dog_task(0); });
            rcevt_signal_by_name("initgroups");
            // Static, so the tasks see the change made below without capturing it.
            static bool hung;
            for (const std::uint32_t timeout_ms : {2'000, 60'000}) {
                testing_kernel::spawn("client", 100, [=] {
                    const std::uint32_t handle = dog_register(timeout_ms, timeout_ms);
                    // The task with 2,000 ms reports for ever. The one with 60,000 ms leaves the
                    // loop once `hung` is set and reports no more.
                    while (!hung || timeout_ms == 2'000) {
                        timer_sleep(dog_report_get_period(handle), units::kMilliseconds, false);
                    }
                });
            }
            sleep_ms(3'600'000);
            hung = hangs;
            fprintf(stderr, "an hour\n");
            sleep_ms(120'000);
            fprintf(stderr, "two minutes\n");
            // Ends the process at once with the code that the healthy case expects.
            _exit(0);
        });
    };
    EXPECT_EXIT(idle(false), testing::ExitedWithCode(0), "two minutes");
    // The fatal error must directly follow "an hour": this proves that the first hour raised no
    // alarm and that the hang was found before "two minutes" could be printed.
    EXPECT_FATAL(idle(true), "an hour\nfatal error: dog.cpp:[0-9]+: .*: 1 60000 60, thread dog\n");
}

// Written by the timer callback `ring`, read by the tests after their sleep.
std::uint64_t rang;

void ring(std::uint32_t) { rang = hw::clock_now(); }

TEST(Sleep, TimersAndExactWaitsEndOnTime) {
    run([] {
        static timer_type timer;
        timer_def_osal(&timer, &timer_non_deferrable_group, kTimerNotifyFunc1, ring, 0);
        const std::uint64_t start = hw::clock_now();
        timer_set(&timer, 123, 0, 2);
        kron_thread_sleep_ticks_exact(std::uint64_t{200} * kMs);
        // 123 ms are 2,361,600 counts; the timer must ring on that very count although the
        // processor sleeps meanwhile.
        EXPECT_EQ(rang - start, 123u * kMs);
        // 192,000 counts are 10 ms. The wait ends on such a boundary and no later than asked:
        // begun at 3 ms, it may end at 200 ms but not at 210 ms.
        EXPECT_EQ(hw::clock_now() % 192'000, 0u);
        EXPECT_LE(hw::clock_now() - start, 200u * kMs);
    });
}

TEST(Sleep, IsPlannedForKernelTimersThatAreNotDeferrable) {
    run([] {
        for (const auto& [type, most_ms] :
             {std::pair(kTimerNoReload, 50), {kTimerDeferrable, 10'000}}) {
            kron_timer_attr_t attr{};
            kron_timer_attr_set_type(&attr, type);
            kron_timer_attr_set_duration(&attr, 50 * kMs);
            kron_timer_attr_set_callback(
                &attr, [](std::uint32_t) {}, 0);
            kron_timer_t timer;
            ASSERT_EQ(kron_timer_create(&timer, &attr), 0);
            // The timer without reload limits the sleep to its 50 ms. The deferrable one is just
            // as near, but the answer is 10 s, so it has not counted. As counts, 10 s are
            // 192,000,000, which fits in 32 bits.
            EXPECT_EQ(query("/core/cpu/wakeup", kSleepHardDuration), most_ms * kMs);
            // The timer is a local of this round and must be gone before its storage is; it would
            // also shorten the next answer.
            kron_timer_delete(timer);
        }
    });
}

TEST(Sleep, ADeferrableTimerWakesNobody) {
    run([] {
        static timer_type timer;
        timer_def_osal(&timer, nullptr, kTimerNotifyFunc1, ring, 0);
        const std::uint64_t start = hw::clock_now();
        timer_set(&timer, 50, 0, 2);
        // The timer is due after 50 ms but may ring only when the processor wakes for another
        // reason, here the end of this sleep. Hence the bound of 250 ms below.
        sleep_ms(300);
        sleep_ms(20);
        EXPECT_GT(rang, start + 250u * kMs);
    });
}

TEST(Sleep, ARequestedWakeUpLimitsTheSleep) {
    run([] {
        // Requests hold the lower word of the clock, so the sum may wrap round.
        const auto in_ms = [](std::uint32_t ms) {
            return static_cast<std::uint32_t>(hw::clock_now()) + ms * kMs;
        };
        // All ones: nobody has requested a wake-up.
        EXPECT_EQ(query("/core/cpu/wakeup", kSleepTimeToWakeup), 0xFFFFFFFF);
        vote("/core/cpu/wakeup", in_ms(90));
        // The sooner of two requests counts; completing it brings the other back.
        npa_client* sooner = vote("/core/cpu/wakeup", in_ms(1));
        EXPECT_EQ(query("/core/cpu/wakeup", kSleepTimeToWakeup), 1 * kMs);
        npa_complete_request(sooner);
        EXPECT_EQ(query("/core/cpu/wakeup", kSleepTimeToWakeup), 90 * kMs);

        // The next one counts when the first has come. In 112 s the counter's lower word goes half
        // round: what has come must not look like the future then.
        const std::uint32_t last = in_ms(500);
        vote("/core/cpu/wakeup", last);
        sleep_ms(200);
        // The request at 90 ms has passed, so the one at 500 ms is next. Unsigned subtraction
        // gives the distance even across a wrap.
        EXPECT_EQ(query("/core/cpu/wakeup", kSleepTimeToWakeup), last - in_ms(0));
        // Half the 32-bit range is 2^31 / 19,200,000 = 111.8 s. After the second sleep the last
        // request is about 120 s old, beyond that point.
        for (const std::uint32_t ms : {500, 120'000}) {
            sleep_ms(ms);
            EXPECT_EQ(query("/core/cpu/wakeup", kSleepTimeToWakeup), 0xFFFFFFFF) << ms;
        }
    });
}

TEST(Sleep, WaitsForThePowerManager) {
    run([] {
        // Longer than the 50 ms sleep below, so the message is still unanswered throughout it.
        hw::rpm_set_delay(100 * kMs);
        kvp_buffer* pairs = kvp_create(16);
        const std::uint32_t value = 1;
        kvp_put(pairs, 1, sizeof value, &value);
        rpm_post_request(kRpmActiveSet, 1, 1, pairs);
        const std::string told = told_by([] { sleep_ms(50); });
        expect_in_order(told, {"Short SWFI (reason: RPM message in flight)"});
        EXPECT_EQ(told.find("Mode"), std::string::npos);
    });
}

TEST(Sleep, FrequenciesGetTheirTables) {
    run([] {
        // Static, since the definitions are handed over by address and must outlast this body.
        static npa_resource_definition cpu = {
            .name = "/clk/cpu", .units = "KHz", .max = 2'000'000, .plugin = &npa_max_plugin};
        static npa_node_definition node = {
            .name = "cpu", .driver = npa_take_state, .resource_count = 1, .resources = &cpu};
        npa_define_node(&node, nullptr, nullptr, nullptr);
        vote("/clk/cpu", 1'094'400);
        expect_in_order(told_by([] { sleep_ms(500); }),
                        {"Adding frequency LUT (freq: 1094400) (mode_LUT_idx: 1) (data_idx: 1)",
                         "Solver entry (cpu frequency: 1094400)", "Solver table (mLUT: 1)"});
    });
}

TEST(Sleep, StartUpHoldsItOff) {
    // Repeats the steps of `run` by hand in order to look at a sleep before the "initgroups"
    // callbacks as well as after them.
    testing_rpm::run(
        [] {
            testing_timer::start_service();
            sleep_init();
            EXPECT_EQ(told_by([] { sleep_ms(500); }).find("Mode"), std::string::npos);
            rcecb_run("initgroups");
            EXPECT_NE(told_by([] { sleep_ms(500); }).find("Mode"), std::string::npos);
        },
        {{nullptr, &register_mapping_driver}});
}

TEST(Registry, MisuseIsFatal) {
    const auto dies = [](std::function<void()> body) { EXPECT_FATAL(run(body), "sleep_"); };
    dies([] { sleep_lpr_register(nullptr); });
    // The board has registered "rpm" itself, so this is a second registration.
    dies([] { sleep_register_lpr(vote("/sleep/lpr", 0), "rpm"); });
    dies([] {
        // Mask 3 names two cores, where exactly one is allowed.
        static sleep_synthesized_lpr two_cores = {"two", {}, 3};
        sleep_synthesized_register(&two_cores);
    });
    run([] {
        npa_client* client = vote("/sleep/lpr", 1);
        EXPECT_NE(told_by([=] { sleep_register_lpr(client, "nobody"); }, "Sleep Warnings")
                      .find("(message: \"Sleep LPR not found\") (LPR Name: \"nobody\")"),
                  std::string::npos);
        // The state counts enabled resources. The vote of 1 leaves it at 3 because its client
        // belongs to no resource.
        EXPECT_EQ(query("/sleep/lpr", kNpaActiveState), 3u);
    });
}

TEST(LookupTable, ADurationOutsideItIsFatal) {
    static sleeping::SynthesizedMode none[1] = {{"none", {}}};
    static sleep_synthesized_lpr lpr = {"test", none, 1};
    // Ends at 1000 instead of `kNever`, to leave durations that no entry covers.
    static constexpr sleeping::Candidates kShort[] = {{1000, {}}};
    static constexpr sleeping::ModeTable kTables[] = {{0, kShort}};
    EXPECT_FATAL(testing_npa::run([] {
                     sleeping::set_mode_tables(kTables, lpr);
                     const auto choose = sleeping::lookup_table.choose;
                     // The limit is inclusive: 1000 still finds its entry, which has no mode. If a
                     // mode came back, "the longest" would not be logged and the pattern would
                     // fail. 1001 is then fatal.
                     if (choose({0, 1000, sleeping::kNever, 0}).mode != nullptr) return;
                     log_line("the longest");
                     choose({0, 1001, sleeping::kNever, 0});
                 }),
                 "the longest\n.*sleep_solver");
}

}  // namespace
