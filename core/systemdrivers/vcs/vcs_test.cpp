/*
 * Checks the rails in two ways. The first tests start the whole device with this board's data and
 * read what arrives at the simulated power manager. The others build a single rail with its own
 * table, floor and switch function through `run_own` and compare its corners and the recorded
 * voltages. In both, the rail must be defined before a client votes on it, so each body starts
 * after or with that step.
 */
#include "core/systemdrivers/vcs/vcs.h"

#include <gtest/gtest.h>

#include "core/power/rpm/testing.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/platform_info.h"
#include "core/systemdrivers/vcs/rails.h"
#include "platform/hw/rpm.h"
#include "platform/testing/fatal.h"

namespace {

// The chip and platform devices are needed too, because the rail driver asks them for version and
// emulator.
void run(std::function<void()> body) {
    testing_rpm::run(
        std::move(body),
        {{"VCS", &vcs_driver}, {nullptr, &chip_info_driver}, {nullptr, &platform_info_driver}});
}

// Each call makes a new client whose vote stays until completed, so votes add up within a test and
// the highest one counts.
npa_client* client(const char* rail, std::uint32_t type = NPA_CLIENT_REQUIRED) {
    return npa_create_sync_client(rail, "test", type, 0, nullptr);
}

// The level of /vdd/cx as the power manager holds it, or nothing if that set has no request.
std::optional<std::uint64_t> level(std::uint32_t set = kRpmActiveSet) {
    return hw::rpm_value(set, rpm_name("smpa"), 3, rpm_name("vlvl"));
}

// A refused query gives ~0u, which is none of the values expected here.
std::uint32_t query(const char* name, std::uint32_t id) {
    npa_query_result result{};
    return npa_query_by_name(name, id, &result) == kNpaQueryOk ? result.value : ~0u;
}

TEST(Vcs, CornersReachThePowerManagerAsLevels) {
    run([] {
        vcs_init();
        // Nobody has voted yet; this is the corner that the boot loader leaves.
        EXPECT_EQ(query("/vdd/cx", kVcsCorner), kCornerNominal);
        npa_client* lowest = client("/vdd/cx");
        npa_issue_scalar_request(lowest, kCornerLowMin);
        // LOW_MIN lies below the rail's minimum and is raised to LOW, which is level 128.
        EXPECT_EQ(query("/vdd/cx", kVcsCorner), kCornerLow);
        EXPECT_EQ(level(), 128u);
        EXPECT_NE(rpm_message_in_flight(), 0u);  // lowering does not wait

        // Lets the message of the lowering finish, so that the next check for one in flight is
        // about the raise alone.
        testing_kernel::sleep_ms(10);
        npa_issue_scalar_request(lowest, kCornerNominal);
        EXPECT_EQ(level(), 256u);
        EXPECT_EQ(rpm_message_in_flight(), 0u);  // raising does

        // This name leads to the same rail. Its suppressible vote counts only while awake: TURBO
        // gives 384 in the active set, while the sleep set keeps the required NOMINAL, 256.
        npa_client* awake = client("/vdd/cpu", NPA_CLIENT_SUPPRESSIBLE);
        npa_issue_scalar_request(awake, kCornerTurbo);
        EXPECT_EQ(level(), 384u);
        EXPECT_EQ(level(kRpmSleepSet), 256u);

        // This board holds its rails for good and has no thermal floor, so neither call changes
        // the corner.
        vcs_cpr_init();
        vcs_thermal_init();
        EXPECT_EQ(query("/vdd/cx", kVcsCorner), kCornerTurbo);
        npa_complete_request(awake);
        npa_complete_request(lowest);
        // The minimum does not keep a rail on that nobody asks for.
        EXPECT_EQ(query("/vdd/cx", kVcsCorner), kCornerOff);
        EXPECT_EQ(query("/vdd/cx", kVcsEntryCount), 0u);
        EXPECT_EQ(query("/vdd/cx", kVcsEntryCorner), ~0u);
        EXPECT_NE(testing_npa::log_text("VCS Log").find("Rail[/vdd/cx] Corner[LOW -> NOMINAL]\n"),
                  std::string::npos);
    });
}

TEST(Vcs, ARailKeepsItsLevelAndItsFloor) {
    run([] {
        vcs_init();
        const auto floor = [](std::uint32_t set) {
            return hw::rpm_value(set, rpm_name("smpa"), 3, rpm_name("vfl"));
        };
        npa_issue_scalar_request(client("/vdd/cx"), kCornerNominal);
        npa_client* cold = client("/vdd/cx/active_floor", NPA_CLIENT_SUPPRESSIBLE);
        // This floor belongs to the power manager and takes a level, not a corner: 256 stands for
        // NOMINAL.
        npa_issue_scalar_request(cold, 256);
        EXPECT_EQ(level(), 256u);
        EXPECT_EQ(floor(kRpmActiveSet), 256u);
        EXPECT_EQ(level(kRpmSleepSet), 256u) << "that set has a request now";
        // The floor's vote is suppressible, so it is 0 during sleep.
        EXPECT_EQ(floor(kRpmSleepSet), 0u);
        npa_issue_scalar_request(client("/vdd/cx"), kCornerTurbo);
        EXPECT_EQ(floor(kRpmActiveSet), 256u);
        // Without the floor both sets want the same again, and the sleep set needs no request of
        // its own.
        npa_complete_request(cold);
        EXPECT_EQ(level(), 384u);
        EXPECT_EQ(level(kRpmSleepSet), std::nullopt);
    });
}

TEST(Vcs, DeviceVotesForItself) {
    run([] {
        DalDeviceHandle* vcs;
        ASSERT_EQ(DalSys_DeviceAttachByName("VCS", &vcs), kDalOk);
        const auto set = [=](std::uint32_t rail, std::uint32_t corner) {
            return dal_call(vcs, &VcsInterface::set_corner, rail, corner);
        };
        EXPECT_EQ(set(2, kCornerTurbo), kDalOk);
        EXPECT_EQ(query("/vdd/mx", kVcsCorner), kCornerTurbo);
        // 6 is past the last possible id and `kCornerCount` past the last corner, while 3 is a
        // possible id that this board gives to no rail.
        EXPECT_EQ(set(6, 5), kVcsBadArgument);
        EXPECT_EQ(set(1, kCornerCount), kVcsBadArgument);
        EXPECT_EQ(set(3, 5), kVcsNotSupported);
    });
}

// A rail that this processor switches itself, with a voltage table and a floor of its own.
constexpr VcsVoltage kVoltages[] = {
    {kCornerLow, 1'000'000, 11}, {kCornerNominal, 1'100'000, 12}, {kCornerTurbo, 1'200'000, 13}};
// The first row is for family 1 only. `run_own` uses family 99, so the second must be chosen; with
// the first the rail could reach nothing but corner 1.
constexpr VcsRailLimits kLimits[] = {
    {.minimum = 1, .maximum = 1, .initial = 1, .thermal = 0, .chips = {.family = 1}},
    {.minimum = kCornerLow,
     .maximum = kCornerTurbo,
     .initial = kCornerLow,
     .thermal = kCornerNominal,
     .voltages = kVoltages,
     .voltage_count = 3}};
// With no type the floor is local, and with no name for the level nothing is forwarded. Since CPR
// releases this rail, its voltage can change after the hold is lifted.
constexpr VcsRailConfig kRail = {.id = 3,
                                 .name = "/vdd/own",
                                 .limits = kLimits,
                                 .limits_count = 2,
                                 .floor = {"/vdd/own/active_floor", {}},
                                 .level = {},
                                 .released_by_cpr = true,
                                 .scales = true};

std::vector<std::uint32_t> g_voltages;

void run_own(const VcsRailConfig& config, void (*body)(VcsRail& rail)) {
    run([&] {
        // Static because the resources keep pointing into the record after the body has returned.
        static VcsRail rail;
        // Set before the rail is defined. The corner always has an entry here, as `vcs_rail_carry`
        // skips those without a row.
        rail.set_voltage = [](VcsRail& self, std::uint32_t corner) {
            g_voltages.push_back(self.entries[corner]->microvolts);
            return 0;
        };
        ASSERT_EQ(vcs_rail_prepare(rail, config, {0x10000, 320, 99}), 0);
        vcs_rail_define(rail);
        body(rail);
    });
}

TEST(Rail, FollowsItsFloorAndTable) {
    run_own(kRail, [](VcsRail& rail) {
        npa_client* user = client("/vdd/own");
        // The thermal floor raises the minimum to NOMINAL (7), so the vote for LOW (5) ends at 7.
        npa_issue_scalar_request(user, kCornerLow);
        EXPECT_EQ(rail.corner, kCornerNominal);  // until the temperature is known
        EXPECT_TRUE(g_voltages.empty());         // nor does the voltage change before its release
        // The hold goes before the floor, so the first recorded voltage is that of NOMINAL,
        // 1'100'000; dropping the floor then brings LOW and 1'000'000.
        vcs_rail_release_hold(rail);
        vcs_rail_release_floor(rail);
        EXPECT_EQ(rail.corner, kCornerLow);
        npa_issue_scalar_request(user, kCornerLowPlus);
        EXPECT_EQ(rail.corner, kCornerNominal);  // the table has no LOW_PLUS
        // The floor of 8 has no row in the table, so the rail goes on to TURBO (9), above the
        // user's vote.
        npa_issue_scalar_request(client("/vdd/own/active_floor"), kCornerNominalPlus);
        EXPECT_EQ(rail.corner, kCornerTurbo);
        EXPECT_EQ(g_voltages,
                  (std::vector<std::uint32_t>{1'100'000, 1'000'000, 1'100'000, 1'200'000}));
        EXPECT_EQ(query("/vdd/own", kVcsVoltage), 1'200'000u);
        // Entries count the rows of the table, not corners: row 1 is NOMINAL. Row 3 does not exist
        // and is refused.
        EXPECT_EQ(query("/vdd/own", kVcsEntryVoltage + 1), 1'100'000u);
        EXPECT_EQ(query("/vdd/own", kVcsEntryWord + 2), 13u);
        EXPECT_EQ(query("/vdd/own", kVcsEntryWord + 3), ~0u);
    });
}

// The pin overrides the vote for LOW and the thermal floor alike. The changed row is static since
// the record keeps a pointer to it.
TEST(Rail, WithoutScalingStaysAtItsMaximum) {
    static VcsRailConfig fixed = kRail;
    fixed.scales = false;
    run_own(fixed, [](VcsRail& rail) {
        npa_issue_scalar_request(client("/vdd/own"), kCornerLow);
        EXPECT_EQ(rail.corner, kCornerTurbo);
    });
}

// A thermal corner of 10 is one past the last. The preparation stops on it before any resource is
// defined.
TEST(Rail, BoardFaultsAreFatal) {
    static VcsRailLimits hot = kLimits[1];
    hot.thermal = kCornerCount;
    static VcsRailConfig wrong = kRail;
    wrong.limits = &hot;
    wrong.limits_count = 1;
    EXPECT_FATAL(run_own(wrong, [](VcsRail&) {}), "VCSRails");
}

}  // namespace
