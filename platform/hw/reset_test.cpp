// A reset in place needs a process of its own: the test starts itself again as a small image.
#include "platform/hw/reset.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/bytes/bytes.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/pmic.h"
#include "platform/hw/registers.h"
#include "platform/log/log.h"
#include "platform/testing/fatal.h"

namespace {

constexpr char kImage[] = "RESET_TEST_IMAGE";
constexpr int kDone = 40;

HW_KEPT int starts;

// The alarm goes off while the firmware is ending.
void arm_alarm_for_a_second_ago() {
    std::uint8_t word[4];
    pm_comm_read_byte_array(0, hw::kPmicRtc + hw::kRtcRead, 4, word);
    const std::uint32_t alarm = ByteReader(word).le32() - 1;
    for (int i = 0; i < 4; ++i) {
        pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarm + i, alarm >> 8 * i);
    }
    pm_comm_write_byte(0, hw::kPmicRtc + hw::kRtcAlarmControl, hw::kRtcEnable);
}

[[noreturn]] void image() {
    hw::kept_restore();
    hw::clock_mode(hw::ClockMode::kHost);
    static std::string program = "image", filter = "--gtest_filter=Reset.StartsAgainInPlace";
    static char* arguments[] = {program.data(), filter.data(), nullptr};
    hw::reset_in_place(2, arguments);

    log_line("start %d after %u", ++starts, static_cast<unsigned>(hw::reset_reason()));
    if (hw::reset_reason() == hw::ResetReason::kAlarm) std::exit(kDone);
    switch (starts) {
        case 1:
            // As in a fault's handler: what is blocked here must not stay blocked.
            sigset_t all;
            sigfillset(&all);
            sigprocmask(SIG_SETMASK, &all, nullptr);
            std::signal(SIGALRM, [](int) {});
            std::raise(SIGALRM);
            hw::reset(hw::ResetReason::kWatchdog);
        case 2:
            hw::reset(hw::ResetReason::kRequested);
        default:
            arm_alarm_for_a_second_ago();
            hw::power_off();
    }
}

}  // namespace

TEST(Reset, StartsAgainInPlace) {
    if (std::getenv(kImage) != nullptr) image();
    const std::string log = testing::TempDir() + "reset_test_" + std::to_string(::getpid());
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    const int status = std::system((std::string(kImage) + "=1 " + self +
                                    " --gtest_filter=Reset.StartsAgainInPlace >/dev/null 2>" + log)
                                       .c_str());
    EXPECT_EQ(WEXITSTATUS(status), kDone);

    std::string lines(std::filesystem::file_size(log), '\0');
    std::FILE* file = std::fopen(log.c_str(), "r");
    lines.resize(std::fread(lines.data(), 1, lines.size(), file));
    std::fclose(file);
    std::filesystem::remove(log);
    EXPECT_EQ(lines,
              "start 1 after 0\nreset: watchdog\n"
              "start 2 after 1\nreset: requested\n"
              "start 3 after 2\npower off for 0 seconds\n"
              "start 1 after 3\n");
}

TEST(Reset, DownloadModeLeavesTheKeptRam) {
    const std::string folder = testing::TempDir() + "reset_test_" + std::to_string(::getpid());
    hw::flash_folder(folder);
    static char name[] = "image";
    static char* arguments[] = {name, nullptr};
    EXPECT_FATAL(
        {
            hw::reset_in_place(1, arguments);
            starts = 0x5A7E5;
            hw::write32(hw::kDownloadCookie, hw::kStayInDownload);
            hw::reset(hw::ResetReason::kWatchdog);
        },
        "download mode: .*/ram_dump");
    std::ifstream dump(folder + "/ram_dump", std::ios::binary);
    const std::string ram(std::istreambuf_iterator<char>(dump), {});
    EXPECT_NE(ram.find(std::string("\xE5\xA7\x05\0", 4)), ram.npos);
    std::filesystem::remove_all(folder);
}
