/*
 * Tests the thermal service from end to end with simulated sensors, modem, clock and flash. run()
 * stores a rule file, starts the service, runs the test body and stops the service again. The
 * bodies change temperatures or disturb the modem through scripts given to log_of(), let virtual
 * time pass, and then compare the messages logged or the limits that NPA reports. The
 * ThermalConfig tests use the same surroundings but load configurations of their own.
 */
#include <gtest/gtest.h>

#include "core/mproc/pcx/testing.h"
#include "core/power/npa/query.h"
#include "core/power/thermal/config.h"
#include "core/power/thermal/monitor.h"
#include "core/storage/efs/testing.h"
#include "core/systemdrivers/adc/adc.h"
#include "core/systemdrivers/clock/testing.h"
#include "core/systemdrivers/tsens/tsens.h"
#include "platform/flash/testing.h"

namespace {

using namespace thermal;
using testing_npa::log_text;
using testing_pcx::log_of;

// What /clk/cpu reports as its maximum while no rule caps it.
constexpr std::uint32_t kNoLimit = 1'305'600;

void put(const std::string& text) {
    testing_efs::put("/nv/item_files/thermal-engine/thermal-engine.conf", text);
}

void run(const std::string& rules, std::function<void()> body, const char* script = "") {
    testing_flash::Folder folder;
    // A failed assertion returns from run() only, so the body is then skipped.
    ASSERT_TRUE(modem::start());
    testing_clock::run(
        [&] {
            testing_pcx::start();
            // Without rules no file is written, and the built-in sections apply alone.
            if (!rules.empty()) put(rules);
            // Played before start(), so that faults in the script already apply to the service's
            // first messages.
            log_of(script, 100);
            start();
            testing_kernel::sleep_ms(100);
            body();
            stop();
        },
        {{nullptr, &tsens_driver}, {nullptr, &adc_driver}});
}

std::uint32_t query(const char* resource, std::uint32_t id) {
    npa_query_result result{};
    EXPECT_EQ(npa_query_by_name(resource, id, &result), kNpaQueryOk);
    return result.value;
}

std::uint32_t limit_at(int sensor, int degrees) {
    // The log is dropped; the call serves to set the temperature and give the sensor's thread time
    // to react.
    log_of(("temperature " + std::to_string(sensor) + ' ' + std::to_string(degrees)).c_str(), 100);
    return query("/clk/cpu", kNpaActiveMax);
}

bool has(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }

std::string rule(const char* triggers, const char* clears, const char* actions, const char* infos,
                 const char* sensor = "tsens_tz_sensor1") {
    // Builds one section. Spaces separate the thresholds, and a plus sign joins several actions of
    // the same threshold.
    return std::string("[R]\nalgo_type monitor\nsensor ") + sensor + "\nthresholds " + triggers +
           "\nthresholds_clr " + clears + "\nactions " + actions + "\naction_info " + infos + '\n';
}

TEST(Thermal, HeatCapsTheClock) {
    run("", [] {
        // The same temperature gives different caps on the way up and down: 96 gives 1190400 while
        // rising but 1094400 while falling, and 94 gives no limit at first but 1190400 later.
        constexpr std::uint32_t kSteps[][2] = {{94, kNoLimit}, {96, 1'190'400}, {99, 800'000},
                                               {97, 800'000},  {96, 1'094'400}, {94, 1'190'400},
                                               {93, kNoLimit}};
        for (const auto& [degrees, khz] : kSteps) EXPECT_EQ(limit_at(4, degrees), khz) << degrees;
    });
}

TEST(Thermal, ColdHoldsTheRailsUpAlsoOnAModemThatRestarts) {
    run("", [] {
        // Adds both rails, so 2 * 256 means that each is held at 256.
        const auto floors = [] {
            return query("/vdd/cx/active_floor", kNpaRequestState) +
                   query("/vdd/mx/active_floor", kNpaRequestState);
        };
        EXPECT_EQ(floors(), 0u);
        EXPECT_EQ(log_of("temperature 0 4", 100),
                  "tmd: cpuv_restriction_cold at level 1\n"
                  "tmd_second: cpuv_restriction_cold at level 1\n");
        EXPECT_EQ(floors(), 2 * 256u);
        // 9 degrees is not yet warm enough to clear the rule, so the returning modem is sent level
        // 1 again. The second service never went away and gets no message.
        EXPECT_EQ(log_of("down tmd\nat 1 up tmd\ntemperature 0 9", 2000),
                  "tmd: cpuv_restriction_cold at level 1\n");
        // Only part of the log is checked, because the other processor gets level 0 as well.
        EXPECT_TRUE(has(log_of("temperature 0 10", 100), "tmd: cpuv_restriction_cold at level 0"));
        EXPECT_EQ(floors(), 0u);
    });
}

TEST(Thermal, AThermistorIsPolledAndLevelsAreWithdrawnOnlyAtTheEnd) {
    run(rule("70000 60000", "65000 55000", "modem report+modem_cx", "9 0+1", "PA_THERM"), [] {
        // Nothing is seen in the first 4 s and the level follows within the next 2 s, which shows
        // that the change is found by polling.
        EXPECT_EQ(log_of("adc PA_THERM 60000", 4000), "");
        EXPECT_EQ(log_of("", 2000), "tmd: cx_vdd_limit at level 1\n");
        // The rule asks for 9, which is clamped to the highest level of "pa", 3.
        EXPECT_EQ(log_of("adc PA_THERM 70000", 5100), "tmd: pa at level 3\n");
        // 64000 is below the 65000 at which the upper threshold clears, yet nothing is withdrawn
        // until 55000 clears the lower one too.
        EXPECT_EQ(log_of("adc PA_THERM 64000", 5100), "");
        EXPECT_EQ(log_of("adc PA_THERM 55000", 5100),
                  "tmd: cx_vdd_limit at level 0\ntmd: pa at level 0\n");
        EXPECT_TRUE(has(log_text("therm Info"), "55000, threshold level 1, is_trigger false"));
    });
}

TEST(Thermal, AnActionWithoutAValueLeavesTheLimitOfAnotherRule) {
    // There are two actions but one value: "modem" gets the 2 and "cpu" gets none. The cap of
    // 800000 comes from the built-in rule on sensor 4 and must survive both the trigger and the
    // clearing of this rule.
    run(rule("60000", "50000", "modem+cpu", "2"), [] {
        EXPECT_EQ(limit_at(4, 99), 800'000u);
        EXPECT_EQ(limit_at(1, 61), 800'000u) << "the processor is as hot as before";
        EXPECT_EQ(limit_at(1, 49), 800'000u);
    });
}

TEST(Thermal, AsksTheModemUntilItHasAnsweredAndAgreed) {
    run(
        rule("60000", "50000", "modem", "2"),
        [] {
            // The script is already in force at start-up, so the service gets 10 s to get through
            // before a level is expected within 100 ms.
            testing_kernel::sleep_ms(10'000);
            EXPECT_EQ(log_of("temperature 1 61", 100), "tmd: pa at level 2\n");
            // The long wait leaves room for repeats; the log must still show the level just once,
            // when it is taken.
            EXPECT_EQ(log_of("fail tmd 33 93\ntemperature 1 49", 60'000), "tmd: pa at level 0\n");
            EXPECT_EQ(log_of("lose tmd 33\ntemperature 1 61", 60'000), "tmd: pa at level 2\n");
        },
        "lose tmd 32");
}

// A monitor that spins lets no virtual time pass, so this would never end.
TEST(Thermal, NoRuleMakesItSpin) {
    // The first threshold clears at 65000, above its trigger of 60500, so at 61 degrees it is both
    // triggered and cleared.
    run(rule("60500 70000 80000 130000", "65000 40000 78000 0", "cpu cpu cpu cpu",
             "1190400 1094400 800000 200000"),
        [] {
            constexpr std::uint32_t kSteps[][2] = {{60, kNoLimit},  {61, 1'190'400},
                                                   {125, 800'000},  {50, kNoLimit},
                                                   {62, 1'190'400}, {71, 1'094'400}};
            for (const auto& [degrees, khz] : kSteps)
                EXPECT_EQ(limit_at(1, degrees), khz) << degrees;
        });
}

TEST(Thermal, OfFortySectionsThirtyTwoRun) {
    std::string rules;
    // The file brings 26 + 1 + 8 = 35 sections, and the built-in ones add to them. The rule under
    // test stands between the fillers and must still run.
    for (int i = 0; i < 26; ++i) {
        rules += '[' + std::to_string(i) + "]algo_type monitor\nsensor XO_THERM\nthresholds 1\n";
    }
    rules += rule("50000", "40000", "fan+cpu", "1+400000");
    for (int i = 26; i < 34; ++i)
        rules += '[' + std::to_string(i) + "]algo_type monitor\nthresholds 1\n";
    run(rules, [] {
        // A reading equal to the trigger counts. The unknown "fan" is skipped, while "cpu" beside
        // it still gets its 400000.
        EXPECT_EQ(limit_at(1, 50), 400'000u);
        EXPECT_TRUE(has(log_text("therm WarningError"), "Unknown action 'fan'"));
        EXPECT_TRUE(has(log_text("therm WarningError"), "No room for section 33"));
    });
}

TEST(ThermalConfig, TheShortestListCounts) {
    run("", [] {
        // Two triggers but one clearing value leave one threshold.
        put(rule("90000 95000", "85000", "shutdown+cpu+report cpu", "0+800000+0 1094400") +
            "sampling 100\n[P]\nalgo_type pid\np_const 1.5\ndevice cpu\n");
        Configuration root;
        ASSERT_EQ(load_configuration(root), 0);
        const setting_info& section = *root.sections;
        EXPECT_EQ(section.threshold_count, 1);
        // The file asks for 100, but 250 is what is kept.
        EXPECT_EQ(section.sampling_ms, 250);
        const Threshold& first = section.thresholds[0];
        ASSERT_EQ(first.action_count, 3);
        // "shutdown" is written first but stored last, and "cpu" keeps its own value, 800000, in
        // spite of the move.
        EXPECT_STREQ(first.actions[0].device, "cpu");
        EXPECT_EQ(first.actions[0].info, 800000);
        EXPECT_STREQ(first.actions[2].device, "shutdown");
        EXPECT_EQ(section.next->p_const, 1.5f);
    });
}

TEST(ThermalConfig, BadFiles) {
    run("", [] {
        // 2047 characters still load, while 2048 give -5; faults in the text give -14. A section
        // that exists already may omit algo_type, but a new one may not.
        const std::pair<std::string, int> cases[] = {
            {std::string(2047, '\n'), 0},
            {std::string(2048, '\n'), -5},
            {"colour red\n[CPU-MONITOR0]\nthresholds 1 2 3 4 5 6 7 8 9\n", 0},
            {'[' + std::string(40, 'n') + "]\nalgo_type ss\n", 0},
            {"[CPU-MONITOR0]\nthresholds\n", -14},
            {"[CPU-MONITOR0]\nsensor attic\n", -14},
            {"[CPU-MONITOR0]\ndescending", -14},
            {"[NEW]\nsampling 300\n", -14},
            {"[NEW]\nalgo_type magic\n", -14},
            {"[NEW", -14},
        };
        for (const auto& [text, result] : cases) {
            put(text);
            Configuration root;
            // Loaded first, so that the cases naming CPU-MONITOR0 change an existing section.
            add_built_in_sections(root);
            std::string lines;
            log_capture(&lines);
            EXPECT_EQ(load_configuration(root), result) << text;
            log_capture(nullptr);
            EXPECT_TRUE(result == 0 || lines.starts_with("thermal: ")) << text;
            // Whatever the file held, the third section must keep its single threshold.
            EXPECT_EQ(root.sections->next->next->threshold_count, 1) << text;
        }
    });
}

}  // namespace
