#include <gtest/gtest.h>

#include "core/kernel/rcinit/rcecb.h"
#include "core/power/npa/query.h"
#include "core/power/sleep/sleep.h"
#include "core/systemdrivers/clock/image.h"
#include "core/systemdrivers/clock/testing.h"
#include "platform/hw/clock_controller.h"
#include "platform/hw/registers.h"
#include "platform/hw/rpm.h"

namespace {

using testing_clock::run;

std::uint32_t query(std::uint32_t id, const char* name = "/clk/cpu") {
    npa_query_result result{};
    return npa_query_by_name(name, id, &result) == kNpaQueryOk ? result.value : ~0u;
}
std::uint32_t khz() { return query(kNpaActiveState); }

npa_client* client(const char* name, std::uint32_t type = NPA_CLIENT_REQUIRED) {
    return npa_create_sync_client(name, "test", type, 0, nullptr);
}

std::uint64_t rail() {
    return hw::rpm_value(kRpmActiveSet, rpm_name("smpa"), 3, rpm_name("vlvl")).value_or(0);
}

std::uint32_t measured_khz() {
    ClockLock lock;
    return hal_measure(*clock_image.clock->hal) / 1000;
}

TEST(Cpu, TakesTheNextLevelUp) {
    run([] {
        EXPECT_EQ(khz(), 1'305'600u);
        npa_client* user = client("/clk/cpu");
        constexpr std::uint32_t kCases[][2] = {
            {1'000'000, 1'094'400}, {1'094'400, 1'094'400}, {1'094'401, 1'190'400},
            {9'000'000, 1'305'600}, {800'000, 800'000},     {1, 200'000},
            {~0u, 1'305'600},
        };
        for (const auto& [wanted, level] : kCases) {
            npa_issue_scalar_request(user, wanted);
            EXPECT_EQ(khz(), level) << wanted;
            EXPECT_NEAR(measured_khz(), level, 1) << wanted;
        }
    });
}

TEST(Cpu, IsNeverFasterThanItsLimit) {
    run([] {
        npa_issue_scalar_request(client("/clk/cpu"), kNpaNoLimit);
        npa_client* limit = client("/clk/cpu", NPA_CLIENT_LIMIT_MAX);
        constexpr std::uint32_t kCases[][2] = {
            {1'200'000, 1'190'400}, {1'000'000, 800'000}, {800'000, 800'000}, {100'000, 200'000}};
        for (const auto& [most, level] : kCases) {
            npa_issue_limit_max_request(limit, most);
            EXPECT_EQ(khz(), level) << most;
        }
    });
}

TEST(Cpu, VoltageComesFirstAndGoesLast) {
    run([] {
        npa_client* user = client("/clk/cpu");
        npa_issue_scalar_request(user, 400'000);
        static std::vector<std::uint64_t> levels;  // of the rail, when the multiplexer changes
        hw::clock_watch([](std::uint32_t address) {
            if (address == hw::clock_root(hw::kProcessorBlock)) levels.push_back(rail());
        });
        npa_issue_scalar_request(user, 1'000'000);
        npa_issue_scalar_request(user, 400'000);
        EXPECT_EQ(levels, (std::vector<std::uint64_t>{256, 256}));
        EXPECT_EQ(rail(), 128u);
    });
}

TEST(Cpu, TestModeOverrulesUntilItIsWithdrawn) {
    run([] {
        npa_client* user = client("/clk/cpu");
        npa_client* test = client("/clk/cpu.test");
        npa_issue_scalar_request(user, 800'000);
        npa_issue_scalar_request(test, 400'000);
        EXPECT_EQ(khz(), 400'000u);
        npa_issue_scalar_request(user, 1'190'400);
        EXPECT_EQ(khz(), 400'000u);
        npa_issue_scalar_request(test, 0);
        EXPECT_EQ(khz(), 1'190'400u);
        EXPECT_EQ(client("/clk/cpu.test"), nullptr);

        npa_client* limit = client("/clk/cpu", NPA_CLIENT_LIMIT_MAX);
        npa_issue_limit_max_request(limit, 800'000);
        EXPECT_EQ(khz(), 800'000u);
        npa_issue_scalar_request(test, 1'190'400);
        EXPECT_EQ(khz(), 800'000u);
        npa_issue_limit_max_request(limit, 400'000);
        EXPECT_EQ(khz(), 400'000u);
        npa_complete_request(limit);
        EXPECT_EQ(khz(), 1'190'400u);
    });
}

TEST(Cpu, AnswersQuestions) {
    run([] {
        constexpr std::uint32_t kAtCorner = kClockCpuLevelAtCorner;
        npa_issue_scalar_request(client("/clk/cpu"), 800'000);
        constexpr std::uint32_t kCases[][2] = {
            {kClockCpuLevel, 200'000},
            {kClockCpuLevel + 5, 1'305'600},
            {kClockCpuLevel + 6, ~0u},
            {kClockCpuLevelCount, 6},
            {kAtCorner + kCornerNominal, 1'094'400},
            {kAtCorner + kCornerLow, 400'000},
            {kAtCorner + kCornerOff, ~0u},
            {kAtCorner + kCornerCount, ~0u},
            {kClockCpuLowest, 200'000},
            {kClockCpuCorner, kCornerLowPlus},
            {kClockCpuBoardByte, 0},
            {kClockCpuBoardByte + 1, ~0u},
        };
        for (const auto& [id, value] : kCases) {
            EXPECT_EQ(query(id), value) << id;
            EXPECT_EQ(query(id, "/clk/cpu.test"), value) << id;
        }
    });
}

TEST(Cpu, SleepsAtItsLevelAndComesBack) {
    run([] {
        DalDeviceHandle* clocks;
        ASSERT_EQ(DalSys_DeviceAttach(kClockDeviceId, &clocks), kDalOk);
        EXPECT_EQ(dal_call(clocks, &ClockInterface::processor_sleep, 1,
                           kClockSleepLevel | kClockSleepDeeper),
                  kClockOk);
        EXPECT_NEAR(measured_khz(), 400'000, 1);
        EXPECT_EQ(dal_call(clocks, &ClockInterface::processor_restore), kClockOk);
        EXPECT_NEAR(measured_khz(), 1'305'600, 1);
        EXPECT_EQ(dal_call(clocks, &ClockInterface::processor_restore), kClockOk);
        EXPECT_EQ(dal_call(clocks, &ClockInterface::processor_sleep, 2, 0), kClockFailed);
    });
}

TEST(Cpu, GoesAsFastAsTheVoltageAllows) {
    run([] {
        DalDeviceHandle* clocks;
        ASSERT_EQ(DalSys_DeviceAttach(kClockDeviceId, &clocks), kDalOk);
        const auto at_voltage = [=](std::uint32_t enable) {
            std::uint32_t hz = 0;
            EXPECT_EQ(dal_call(clocks, &ClockInterface::processor_at_voltage, enable, &hz),
                      kClockOk);
            return hz;
        };
        npa_issue_scalar_request(client("/clk/cpu"), 200'000);
        EXPECT_EQ(at_voltage(1), 400'000'000u);
        EXPECT_EQ(khz(), 400'000u);
        EXPECT_EQ(at_voltage(0), 200'000'000u);
        EXPECT_EQ(khz(), 200'000u);
    });
}

TEST(Cpu, SelfTestTriesAllLevels) {
    run([] {
        clock_cpu_self_test();
        const std::string text = testing_npa::log_text("Clock NPA BIST Log");
        std::size_t passed = 0;
        for (std::size_t at = 0; (at = text.find("SUCCESS", at)) != text.npos; ++at) ++passed;
        EXPECT_EQ(passed, 6u) << text;
    });
}

TEST(Remote, ClocksReachThePowerManager) {
    run([] {
        npa_issue_scalar_request(client("/clk/pcnoc"), 100'000);
        EXPECT_EQ(hw::rpm_value(kRpmActiveSet, rpm_name("clk1"), 0, rpm_name("khz")), 100'000u);
        const auto scaling = [] {
            return hw::rpm_value(kRpmActiveSet, rpm_name("clk0"), 2, rpm_name("Enab"));
        };
        EXPECT_EQ(scaling(), std::nullopt);
        rcecb_run("initgroups");
        EXPECT_EQ(scaling(), 1u);
    });
}

TEST(Crystal, MayStopInSleepUnlessSomebodyNeedsIt) {
    run([] {
        const auto in_sleep = [] {
            return hw::rpm_value(kRpmSleepSet, rpm_name("clk0"), 0, rpm_name("Enab"));
        };
        npa_client* user = client("/xo/cxo");
        npa_issue_scalar_request(user, 2);
        EXPECT_EQ(query(kNpaActiveState, "/xo/cxo"), 1u);
        sleep_init();
        const std::uint32_t resting = query(kNpaActiveState, "/sleep/lpr");
        EXPECT_EQ(in_sleep(), 1u);
        npa_complete_request(user);
        EXPECT_EQ(in_sleep(), 0u);
        EXPECT_EQ(query(kNpaActiveState, "/sleep/lpr"), resting + 1);
        npa_issue_scalar_request(user, 1);
        EXPECT_EQ(query(kNpaActiveState, "/sleep/lpr"), resting);
    });
}

}  // namespace
