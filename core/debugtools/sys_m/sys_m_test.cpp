/*
 * Runs the monitor in a simulated system with a small start-up table and a board driver of its
 * own, and checks how the process ends. The tests that take the system down do so in a child
 * process: end_with() prepares the state, makes the request and sleeps until the monitor exits,
 * and the exit status and log are compared. The last test stays in this process and reads the
 * getters.
 */
#include "core/debugtools/sys_m/sys_m.h"

#include <gtest/gtest.h>

#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/table.h"
#include "core/kernel/testing.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/board.h"
#include "platform/hw/pmic.h"
#include "platform/hw/registers.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace {

// Read by platform() when the monitor's task starts, so a test must set it before with_monitor().
bool development = false;

int platform(DalDeviceHandle*, PlatformInfo* info) {
    *info = {.type = 0, .version = 0, .subtype = 0, .download_on_crash = development};
    return 0;
}

DalDriverContext<1> board_driver;
extern const PlatformInfoInterface kBoard;
constexpr PlatformInfoInterface kBoard = {
    .common = {.attach = dal_attach<board_driver, kBoard>},
    .platform = platform,
};
constexpr std::uint32_t kBoardId[] = {kPlatformInfoId};
const DalDriverInfo kBoardDriver = {kBoard.common.attach, 1, kBoardId};

constexpr rcinit_info kRows[] = {
    rcinit_task<"rcinit">(71, 6144),
    rcinit_task<"rcinit_worker">(70, 6144),
    rcinit_task<"sys_m", sys_m_task>(20, 4096),
    rcinit_function<"sys_m_init", sys_m_init>(),
};
constexpr auto kNames = rcinit_names(kRows);
constexpr auto kList = rcinit_list(kRows);
constexpr rcinit_policy kPolicies[] = {{"default", {kList.data()}}};

// The monitor in a started system; `body` runs once start-up is over.
void with_monitor(void (*body)()) {
    testing_kernel::run([=] {
        // The driver must be there before start-up, because the monitor's task attaches to it as
        // it starts.
        ASSERT_EQ(testing_dal::start({{nullptr, &kBoardDriver}}), 0);
        rcinit_start({kNames, kPolicies});
        rcevt_wait_count(rcevt_create("initgroups"), 1);
        body();
    });
}

void end_with(
    void (*request)(), void (*prepare)() = [] {}) {
    // Static, as the lambda below must convert to a plain function pointer and so cannot capture.
    static void (*wanted)();
    static void (*before)();
    wanted = request;
    before = prepare;
    with_monitor([] {
        rcecb_register(
            "termgroups", [](void*) { log_line("callback"); }, nullptr);
        before();
        wanted();
        testing_kernel::sleep_ms(60'000);
    });
}

#define EXPECT_END(statement, status, text) \
    EXPECT_EXIT(statement, testing::ExitedWithCode(status), text)

}  // namespace

TEST(SysM, EndsTheGroupsInOrderBeforeTheReset) {
    // With the cookie set beforehand, the run covers the monitor clearing it. The $ in the pattern
    // lets nothing follow the reset's line.
    const auto expect_crashes = [] { hw::write32(hw::kDownloadCookie, hw::kStayInDownload); };
    EXPECT_END(end_with(sys_m_request_reset, expect_crashes), hw::kResetStatus,
               "sys_m: reset requested\nrcinit: termgroups\ncallback\nrcinit: "
               "ssr:ack\nreset: requested\n$");
}

TEST(SysM, ShutdownEndsTheProcessUnlessAnAlarmIsArmed) {
    EXPECT_END(end_with(sys_m_request_shutdown), 0, "callback\nrcinit: ssr:ack\npower off\n");

    // The four alarm bytes are filled before the control byte enables the alarm. With it armed,
    // the same request ends in the reset status instead of 0.
    const auto arm = [] {
        for (int i = 0; i < 4; ++i) {
            pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarm + i, 0xFF);
        }
        pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarmControl, hw::kRtcEnable);
    };
    EXPECT_END(end_with(sys_m_request_shutdown, arm), hw::kResetStatus,
               "ssr:ack\npower off for [0-9]+ seconds\n");
}

TEST(SysM, GroupsThatDoNotEndAreLeftBehind) {
    const auto hang = [] {
        // An hour is longer than the monitor waits and than the 60 seconds in end_with(), so the
        // exit can only come from the monitor giving up on the groups.
        rcecb_register(
            "termgroups", [](void*) { testing_kernel::sleep_ms(3'600'000); }, nullptr);
    };
    EXPECT_END(end_with(sys_m_request_reset, hang), hw::kResetStatus,
               "did not end in time\nreset: requested\n");
}

TEST(SysM, KnowsWhyItStartedAndOnWhatBoard) {
    std::uint32_t reason;
    // Nothing has run sys_m_init() in this process yet: the tests above start the system in a
    // child.
    EXPECT_EQ(sys_m_get_pon_reason(&reason), -1);
    development = true;
    with_monitor([] {
        std::uint32_t why = 0;
        EXPECT_EQ(sys_m_get_pon_reason(&why), 0);
        EXPECT_EQ(why, std::uint32_t{hw::kPonSupply});
        EXPECT_TRUE(sys_m_platform_query());
    });
}
