// Each life is the main task's call of `fota_main_run`.
#include "m2m/fota/start/start.h"

#include "core/debugtools/sys_m/sys_m.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "m2m/fota/agents/agents.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/stored_package.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/status.h"
#include "m2m/fota/testing.h"
#include "m2m/m2mb/fs/fs.h"

namespace {

using namespace testing_fota;
using namespace std::string_literals;
using fota::kApps;
using fota::kKcfStore;

// The two ends of a life that does not return: the module has restarted itself, or it waited until
// the patience task switched it off after an hour.
constexpr int kReset = hw::kResetStatus, kWaits = testing_flash::Folder::kPoweredOff;

// Five bytes short of two blocks, so the last block is only partly filled, and the power-cut test
// can see that its tail is left erased.
const std::string kApplication = noise(2 * kBlock - 5, 1);
// Noise first and then one repeated letter, exactly two blocks in all.
const std::string kModem = noise(100, 2) + std::string(2 * kBlock - 100, 'm');
const std::string kFactoryRecord = "\xDC\xFE\4 and the serial number";
// Four profiles of 30,720 bytes lie between offset 1032 and this one, which puts it at 123,912.
constexpr std::uint32_t kLastProfile = 1032 + 4 * 30720;

// A module that has waited an hour is switched off.
void start_tasks() {
    EXPECT_EQ(0, ipc_router_init() | pcx_fw_init());
    testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
    testing_kernel::spawn("patience", 30, [] {
        testing_kernel::sleep_ms(3'600'000);
        hw::power_off();
    });
}
int start_module() {
    start_tasks();
    return fota_main_run();
}
// The expectation counts only for a life that returns; a restart or a power cut leaves before it.
void life() { EXPECT_EQ(0, start_module()); }

fota::Package two_images() {
    return {.images = {fota::raw_image(kApps, kApplication),
                       fota::packed_image(kQdsp, kModem, kBlock)}};
}

void prepare(const SmallFlash& flash, const fota::Package& package, std::uint16_t state = 0) {
    flash.settle([&] {
        fill(kApps, noise(4 * kBlock, 3));
        fill(kQdsp, noise(4 * kBlock, 4));
        fill(kKcfStore, kFactoryRecord);
        fill(fota::kPackageArea, package.bytes());
        t_fota_stat block;
        // Going through the first image sets `is_intact` to 1. The second call keeps that for an
        // image index such as 1 or 5, as if an installation were under way that has changed
        // nothing yet, and resets it for the states above the last image.
        block.set_state(fota::kFirstImage);
        block.set_state(state);
        EXPECT_EQ(1, m2mb_fota_stat_write(&block));
    });
}

void expect_state(const SmallFlash& flash, std::uint16_t state,
                  std::uint16_t t_fota_stat::*word = &t_fota_stat::state) {
    // `word` selects another field of the block, so the same helper also checks the markers an
    // image leaves.
    flash.settle([=] {
        t_fota_stat block;
        EXPECT_EQ(1, m2mb_fota_stat_read(&block));
        EXPECT_EQ(state, block.*word);
    });
}

TEST(FotaStart, EachStateLeadsToTheNext) {
    // Each row gives the stored state, the state found after one life, how that life ends, and
    // what `fota_main_run` returns if it does. State 0 leads to 0xFF15 in a single life because
    // neither image asks for a restart.
    const struct {
        std::uint16_t state, next;
        int end, result = 0;
    } kSteps[] = {
        {0, 0xFF15, kReset},
        {0xF800, 0, kReset},
        {0xFF00, 0xFFFF, kReset},
        {0xFF10, 0xFF33, kReset},
        {0xFF15, 0xFF40, kReset},
        {0xFF30, 0xFF33, kReset},
        {0xFF33, 0xFF40, kReset},
        {0xFF40, 0xFFFF, 0},
        {0xFF50, 0xFFFF, 0},
        {0xFF60, 0xFF60, 0},
        {0xF123, 0xF123, 0, -6},
        {5, 0xFFFF, kReset},  // nothing is installed, so the package is taken back
    };
    for (const auto& step : kSteps) {
        SCOPED_TRACE(step.state);
        // A new flash for each row, so no step sees what the one before has written.
        const SmallFlash flash;
        prepare(flash, two_images(), step.state);
        EXPECT_EQ(step.end, flash.live([&] { EXPECT_EQ(step.result, start_module()); }));
        expect_state(flash, step.next);
    }
}

TEST(FotaStart, WithoutThePackageTheUpdateEndsAtOnce) {
    const SmallFlash flash;
    prepare(flash, two_images());
    // An erased area carries no tag, so `install` stops before it reaches an image. Nothing has
    // changed by then, and the package is taken back.
    flash.settle([] { fill(fota::kPackageArea, std::string(kBlock, '\xFF')); });
    EXPECT_EQ(kReset, flash.live([] {
        flash::cut_power_at(100);  // while it would count through images
        life();
    }));
    expect_state(flash, 0xFFFF);
}

TEST(FotaStart, ARequestedCheckThatFailsEndsTheUpdate) {
    const SmallFlash flash;
    // The image is made for a source of "other" while the partition holds noise, so the check of
    // the source fails and the status block is erased.
    prepare(flash, {.images = {fota::raw_image(kApps, "new").from("other")}}, 0xF800);
    EXPECT_EQ(kReset, flash.live(life));
    expect_state(flash, 0xFFFF);
}

TEST(FotaStart, FollowsTheMarksOfItsImagesAndWaitsAtOneThatFailsTooLate) {
    const struct {
        std::uint16_t failing_agent;
        bool installs_first;
    } kCases[] = {{4, false}, {2, true}};
    for (const auto& [failing_agent, installs_first] : kCases) {
        SCOPED_TRACE(failing_agent);
        fota::Package package = two_images();
        upd_pkg_image_header& first = package.images[0].header;
        // Decides the second life. A skipped first image leaves the partitions intact, so the
        // failure of the second takes the package back; an installed one has changed a partition,
        // so the module must wait.
        first.install = installs_first;
        first.reboot_after = 1;
        first.apps_marker = 0xAABB;
        first.restore_marker = 0xCCDD;
        package.images[1].header.agent_type = failing_agent;
        const SmallFlash flash;
        prepare(flash, package);
        // This life ends behind the first image, whose `reboot_after` is 1. By then both markers
        // and the state 1 must be stored.
        EXPECT_EQ(kReset, flash.live(life));
        expect_state(flash, 0xAABB, &t_fota_stat::image_param);
        expect_state(flash, 0xCCDD, &t_fota_stat::restore_mode);
        // Now the second image fails: the state stays 1 when the first was installed, and becomes
        // 0xFFFF when it was skipped.
        EXPECT_EQ(installs_first ? kWaits : kReset, flash.live(life));
        expect_state(flash, installs_first ? 1 : 0xFFFF);
        flash.settle([&] {
            // Eight bytes are enough to tell the new application from the noise that was there
            // before.
            EXPECT_EQ(installs_first ? kApplication.substr(0, 8) : noise(8, 3), content(kApps, 8));
        });
    }
}

// It has installed the first image, and noted nothing of that.
TEST(FotaStart, WaitsAtAnImageThatFailsInAnInstallationBegunByAnOlderFirmware) {
    fota::Package package = two_images();
    package.images[1].header.agent_type = 2;
    const SmallFlash flash;
    prepare(flash, package, 1);
    flash.settle([] {
        t_fota_stat block;
        EXPECT_EQ(1, m2mb_fota_stat_read(&block));
        // Neither 1 nor 0. Only 1 lets the package be taken back, so an unknown history has to be
        // treated like a changed partition. `prepare` had left a 1 here.
        block.is_intact = 0xFFFF;
        EXPECT_EQ(1, m2mb_fota_stat_write(&block));
    });
    EXPECT_EQ(kWaits, flash.live(life));
    expect_state(flash, 1);
}

class FotaPowerCut : public testing::TestWithParam<Sweep> {};
INSTANTIATE_TEST_SUITE_P(, FotaPowerCut, testing::ValuesIn(sweeps(16)));

// The parts of an update that return. A whole one ends with a reset.
void practise() {
    start_tasks();
    // The headers come from the package area that `prepare` has filled, so the agents get what
    // they would get from `install`.
    const auto image = [](std::uint32_t index) { return *fota::read_image_header(index); };
    const upd_pkg_image_header raw = image(0), packed = image(1), special = image(2);
    EXPECT_EQ(0, fota_agent_start_raw(&raw));
    EXPECT_EQ(0, fota_agent_start_type1(&packed));
    EXPECT_EQ(0, fota_agent_special_cases(&special));
    t_fota_stat block;
    // From 0xFF40 the run announces the firmware, leaves the markers, erases the block and returns
    // 0, so these last steps can be practised without a restart.
    block.set_state(0xFF40);
    EXPECT_EQ(1, m2mb_fota_stat_write(&block));
    EXPECT_EQ(0, fota_main_run());
}

void cut_everywhere(const SmallFlash& prepared, const Sweep& sweep) {
    // A run that comes back must have finished its step; a negative result would mean that a cut
    // had left a status block that cannot be used.
    const auto go_on = [] { EXPECT_EQ(0, fota_main_run()); };
    testing_fota::cut_everywhere(prepared, sweep, go_on, go_on, [] {
        // The application and five erased bytes make up two blocks. The two blocks behind them
        // must still hold the old noise, which shows that no agent wrote too far.
        EXPECT_TRUE(content(kApps, 4 * kBlock) == kApplication + std::string(5, '\xFF') +
                                                      noise(4 * kBlock, 3).substr(2 * kBlock));
        EXPECT_TRUE(content(kQdsp, 4 * kBlock) == kModem + noise(4 * kBlock, 4).substr(2 * kBlock));
        std::string store(0x40200, '\xFF');
        // The record at the start of the store has to survive the eraser, even when power fails in
        // the middle of its work.
        store.replace(0, kFactoryRecord.size(), kFactoryRecord);
        store.replace(1024, 8, "\xEF\xBE\xCC\xBA\1\0\0\0"s);
        // 8 + 4 + 30,708 bytes make up one profile of 30,720. The four bytes in the middle are not
        // zeroed and still read 0xFF.
        store.replace(kLastProfile, 8, 8, '\0').replace(kLastProfile + 12, 30708, 30708, '\0');
        EXPECT_TRUE(content(kKcfStore, store.size()) == store);

        M2MB_FS_STAT_T file;
        // The results are joined, so 0 means that both marker files exist.
        EXPECT_EQ(0,
                  m2mb_fs_stat("/FOTA_SUCCESS", &file) | m2mb_fs_stat("/lwm2m/fwUpdated", &file));
        t_fota_stat block;
        EXPECT_EQ(1, m2mb_fota_stat_read(&block));
        EXPECT_EQ(0xFFFF, block.state);
        EXPECT_EQ(std::string(8, '\xFF'), content(fota::kPackageArea, 8, 36));
    });
}

TEST_P(FotaPowerCut, EndsWithAllImagesInstalled) {
    // With the eraser as third image, the cuts also fall into the special-case agent and not just
    // the raw and packed ones.
    fota::Package package = two_images();
    package.images.push_back(fota::profile_eraser(4));
    const SmallFlash prepared;
    prepare(prepared, package);
    in_practised_life(prepared, practise, [&] { cut_everywhere(prepared, GetParam()); });
}

}  // namespace
