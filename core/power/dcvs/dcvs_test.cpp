/*
 * Runs the clock control against simulated flash, timers and clock, and reads the resulting speed
 * back from the clock's resource. Tests write parameter files before `dcvs_init`, which reads
 * them, then create load or votes and let simulated time pass. The levels they meet are 200, 400,
 * 800, 1094, 1190 and 1305 MHz.
 */
#include "core/power/dcvs/dcvs.h"

#include <gtest/gtest.h>

#include "core/power/dcvs/load.h"
#include "core/power/dcvs/parameters.h"
#include "core/power/icb/icbarb.h"
#include "core/services/timer/testing.h"
#include "core/storage/efs/testing.h"
#include "core/systemdrivers/clock/testing.h"
#include "platform/flash/testing.h"
#include "platform/hw/clock.h"

namespace {

using namespace std::string_literals;
using testing_kernel::sleep_ms;

const std::string kFolder = "/nv/item_files/apps_dcvs/CoreCpu/";

void put(const std::string& name, const std::string& bytes) {
    testing_efs::put(kFolder + name, bytes);
}

std::string get(const std::string& name, int size) {
    // Filled with question marks, so that a missing or short file cannot pass for the expected
    // bytes.
    std::string bytes(size, '?');
    efs_get((kFolder + name).c_str(), bytes.data(), size);
    return bytes;
}

void run(std::function<void()> body) {
    testing_flash::Folder folder;
    testing_clock::run([&] {
        // Timers, the bus arbiter and "/core/cpu" have to exist before a body calls `dcvs_init`;
        // parameter files can still be written in between.
        testing_timer::start_service();
        icbarb_init();
        core_cpu_init();
        body();
    });
}

std::uint32_t mhz() { return *dcvs::present_khz() / 1000; }

// The next level that the clock goes to within a second, the processor being that busy.
std::uint32_t next_level(unsigned percent) {
    const std::uint32_t before = mhz();
    for (int ms = 0; ms < 1000 && mhz() == before; ms += 10) {
        // A tenth of a millisecond for each percent: 95 % spins for 9.5 ms of each 10 ms step.
        hw::busy_wait(hw::kCountsPerSecond / 10'000 * percent);
        if (percent < 100) timer_sleep(100 * (100 - percent), 1, true);
    }
    return mhz();
}

TEST(Dcvs, ByDefaultTheClockStaysAtItsHighest) {
    run([] {
        dcvs_init();
        EXPECT_EQ(next_level(0), 1305u);
        // No file was put there, so reading these back shows that `dcvs_init` writes the defaults:
        // 0x32 is 50 ms, 0x4000 is 16384 bytes.
        EXPECT_EQ(get("CoreAll/Startup/Algorithm.txt", 6), "Disabl");
        EXPECT_EQ(get("CoreAll/Classic/SamplePeriod.uint", 4), "\x32\0\0\0"s);
        EXPECT_EQ(get("Default/Monitor/LogSize.uint", 4), "\0\x40\0\0"s);
        EXPECT_NE(testing_npa::log_text("CPUMon0").find("(clock state: 1305600)"),
                  std::string::npos);
    });
}

TEST(Dcvs, ClassicFollowsTheLoadLevelByLevel) {
    run([] {
        put("CoreAll/Startup/Algorithm.txt", "Classic\n");
        dcvs_init();
        for (const std::uint32_t level : {1190, 1094, 800, 400, 200})
            EXPECT_EQ(next_level(0), level);
        // 95 % of 200 is 190 MIPS, above the limit of 180, so the level rises.
        EXPECT_EQ(next_level(95), 400u);
        // At 400 the limits are 160 and 360 MIPS; 85 % is 340 and 45 % is 180, so both loads leave
        // the level alone.
        EXPECT_EQ(next_level(85), 400u);
        EXPECT_EQ(next_level(45), 400u);
        EXPECT_EQ(next_level(95), 800u);
        // 35 % of 800 is 280 MIPS, below the lower limit of 320.
        EXPECT_EQ(next_level(35), 400u);
    });
}

TEST(Dcvs, VotesHoldTheClockUp) {
    run([] {
        put("Core0/Startup/Algorithm.txt", "Classic");
        dcvs_init();
        // Idle long enough to reach the lowest level, so that what follows is due to the votes
        // alone.
        sleep_ms(2000);
        const auto client = [](std::uint32_t type) {
            return npa_create_sync_client("/core/cpu", "test", type, 0, nullptr);
        };
        npa_client* first = client(NPA_CLIENT_REQUIRED);
        npa_issue_scalar_request(first, 300);
        npa_issue_scalar_request(client(NPA_CLIENT_REQUIRED), 300);
        // 300 + 300 = 600 needs the level 800; with one vote withdrawn, 400 is enough.
        EXPECT_EQ(mhz(), 800u);
        npa_complete_request(first);
        EXPECT_EQ(mhz(), 400u);
        npa_issue_impulse_request(client(NPA_CLIENT_IMPULSE));
        EXPECT_EQ(mhz(), 1305u);
        npa_issue_scalar_request(client(NPA_CLIENT_ISOCHRONOUS), 1000);
        sleep_ms(2000);
        // The second required vote of 300 still stands. Added to 1000 it would need 1305, so 1094
        // shows that the isochronous vote is not part of that sum.
        EXPECT_EQ(mhz(), 1094u);
    });
}

TEST(Dcvs, FixedTakesTheFirstLevelThatIsEnough) {
    run([] {
        put("Core0/Startup/Algorithm.txt", "Fixed\n");
        // Little-endian 0x191 is 401, one more than the level 400 offers.
        put("Default/Fixed/MIPS.uint", "\x91\x01\0\0"s);
        dcvs_init();
        sleep_ms(100);
        EXPECT_EQ(mhz(), 800u);
    });
}

TEST(Dcvs, BadParametersGiveTheirDefaults) {
    run([] {
        put("Core0/Startup/LogSize.uint", "\xFF\xFF\xFF\x7F");
        put("Core0/Classic/SamplePeriod.uint", "\0\0\0\0"s);
        // 17 samples, one more than the history can hold.
        put("Core0/Classic/SamplesToLower.uint", "\x11\0\0\0"s);
        // One byte instead of four: the value is passed over and the 16 from the "CoreAll" folder
        // applies.
        put("Core0/Classic/SamplesToRaise.uint", "\x02");
        put("CoreAll/Classic/SamplesToRaise.uint", "\x10\0\0\0"s);
        const dcvs::Parameters parameters = dcvs::load_parameters();
        EXPECT_EQ(parameters.log_bytes, 16384u);
        EXPECT_EQ(parameters.period_ms, 50u);
        EXPECT_EQ(parameters.samples_to_lower, 1u);
        EXPECT_EQ(parameters.samples_to_raise, 16u);
    });
}

}  // namespace
