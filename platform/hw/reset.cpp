#include "platform/hw/reset.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <limits>
#include <utility>
#include <vector>

#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/pmic.h"
#include "platform/hw/registers.h"
#include "platform/hw/rtc.h"
#include "platform/log/log.h"

// The linker's names for the ends of the section.
extern "C" char __start_kept_ram[], __stop_kept_ram[];

namespace hw {
namespace {

// Names the file that carries the kept RAM into the next image.
constexpr char kKeptVariable[] = "KEPT_RAM_FILE";

constexpr const char* kReasons[] = {"power on", "watchdog",  "requested",
                                    "alarm",    "power key", "cable"};

// An alarm that became due while the firmware was shutting down still switches it on.
constexpr std::int64_t kShutdownSeconds = 10;

HW_KEPT ResetReason reason;
HW_KEPT std::time_t off_until;  // the host's time; 0: not switched off
HW_KEPT bool cable_wakes;
HW_KEPT std::uint32_t boot_word;
HW_KEPT std::uint32_t download_cookie;
std::string folder;
char** arguments;  // of `main`; null when this process must not start again
bool restarting;

// Names are those of environment variables, too.
std::vector<std::pair<const char*, int>>& kept_files() {
    static auto& all = *new std::vector<std::pair<const char*, int>>;
    return all;
}

std::size_t kept_size() { return __stop_kept_ram - __start_kept_ram; }

void carry_kept_ram() {
    const int file = ::memfd_create("kept_ram", 0);
    if (file < 0 || ::write(file, __start_kept_ram, kept_size()) != static_cast<int>(kept_size())) {
        log_line("reset: the kept RAM is lost: %s", std::strerror(errno));
        return;
    }
    ::setenv(kKeptVariable, std::to_string(file).c_str(), 1);
}

// For a tool that reads a crashed board's RAM. Without a flash folder nothing is written.
void store_kept_ram() {
    const std::string path = folder + "/ram_dump";
    std::FILE* file = folder.empty() ? nullptr : std::fopen(path.c_str(), "wb");
    const bool written =
        file != nullptr && std::fwrite(__start_kept_ram, kept_size(), 1, file) == 1;
    if (file != nullptr && std::fclose(file) == 0 && written) {
        log_line("download mode: the RAM that is kept is in %s", path.c_str());
    } else {
        log_line("download mode: the RAM is lost");
    }
}

void carry_files() {
    for (const auto& [name, file] : kept_files()) {
        ::fcntl(file, F_SETFD, 0);
        ::setenv(name, std::to_string(file).c_str(), 1);
    }
}

// Timers and the signal mask live on in the next image, handlers don't: a signal that waits would
// end it.
void forget_host_signals() {
    for (const int timer : {ITIMER_REAL, ITIMER_VIRTUAL, ITIMER_PROF}) {
        const itimerval none{};
        ::setitimer(static_cast<__itimer_which>(timer), &none, nullptr);
    }
    for (int signal = 1; signal < NSIG; ++signal) {
        struct sigaction now;
        if (::sigaction(signal, nullptr, &now) != 0 || now.sa_handler == SIG_IGN) continue;
        if (signal != SIGTERM && signal != SIGINT) ::signal(signal, SIG_IGN);  // drops what waits
        ::signal(signal, SIG_DFL);
    }
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
}

void start_again() {
    if (!restarting) return;
    ::close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
    carry_files();
    carry_kept_ram();
    forget_host_signals();
    ::execv("/proc/self/exe", arguments);
    log_line("reset: the image cannot be started again: %s", std::strerror(errno));
    ::_exit(EXIT_FAILURE);
}

class DownloadCookie : public Device {
  public:
    std::uint32_t read(std::uint32_t) override { return download_cookie; }
    void write(std::uint32_t, std::uint32_t value) override { download_cookie = value; }
};

void set_key_and_cable(void (*action)(int)) {
    ::signal(SIGUSR1, action);
    ::signal(SIGUSR2, action);
}

// The host's clock may be set, or the host sleep, so the wait is looked at again now and then.
ResetReason wait_for(const sigset_t& signals) {
    while (std::time(nullptr) < off_until) {
        const timespec second{1, 0};
        const int signal = ::sigtimedwait(&signals, nullptr, &second);
        if (signal == SIGUSR1) return ResetReason::kPowerKey;
        if (signal == SIGUSR2 && cable_wakes) return ResetReason::kCable;
        if (signal == SIGTERM || signal == SIGINT) std::exit(EXIT_SUCCESS);
    }
    return ResetReason::kAlarm;
}

void stay_off() {
    sigset_t signals;
    ::sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGINT, SIGUSR1, SIGUSR2}) ::sigaddset(&signals, signal);
    ::sigprocmask(SIG_BLOCK, &signals, nullptr);
    set_key_and_cable(SIG_DFL);
    reason = wait_for(signals);
    set_key_and_cable(SIG_IGN);
    ::sigprocmask(SIG_UNBLOCK, &signals, nullptr);
    off_until = 0;
}

// In tests a file stands for the RAM that is kept over the wait.
bool is_jump() { return clock_mode() != ClockMode::kHost && !folder.empty(); }
std::string jump_file() { return folder + "/woken"; }

void finish_jump() {
    if (!is_jump() || !(std::ifstream(jump_file()) >> boot_word)) return;
    reason = ResetReason::kAlarm;
    std::filesystem::remove(jump_file());
}

[[noreturn]] void restart(ResetReason why) {
    reason = why;
    restarting = arguments != nullptr && download_cookie != kStayInDownload;
    if (download_cookie == kStayInDownload) store_kept_ram();
    std::quick_exit(kResetStatus);
}

[[noreturn]] void sleep_for(std::int64_t seconds, std::uint32_t boot) {
    std::uint8_t triggers = 0;
    pm_comm_read_byte(kPmicSlave, kPmicPowerOn + kPowerOnTriggers, &triggers);
    std::memset(__start_kept_ram, 0, kept_size());
    off_until = std::min<std::int64_t>(std::time(nullptr) + seconds,
                                       std::numeric_limits<std::time_t>::max());
    cable_wakes = (triggers & kPonCable) != 0;
    boot_word = boot;
    if (is_jump()) {
        rtc_jump(std::max<std::int64_t>(seconds, 0));
        std::ofstream(jump_file()) << boot;
    }
    restart(ResetReason::kAlarm);
}

}  // namespace

void reset(ResetReason why) {
    log_line("reset: %s", kReasons[static_cast<std::size_t>(why)]);
    boot_word = 0;
    restart(why);
}

void claim_download() {
    static DownloadCookie cookie;
    claim(kDownloadCookie, 4, cookie);
}

void reset_in_place(int, char** argv) {
    arguments = argv;
    set_key_and_cable(SIG_IGN);  // they only wake a module that is off
    // The next image is started by a link, which would become its name.
    ::prctl(PR_SET_NAME, std::filesystem::path(argv[0]).filename().c_str());
    // Registered before any device's, hence run after them.
    std::at_quick_exit(start_again);
}

void power_off() {
    const auto wait = rtc_until_alarm();
    if (!wait || *wait < -kShutdownSeconds) {
        log_line("power off");
        std::quick_exit(EXIT_SUCCESS);
    }
    // The alarm may have gone off a moment ago, while the firmware was ending.
    const std::int64_t seconds = std::max<std::int64_t>(*wait, 0);
    log_line("power off for %lld seconds", static_cast<long long>(seconds));
    sleep_for(seconds, kBootAfterPowerSaving);
}

void hibernate(std::uint64_t ms) {
    log_line("hibernation for %llu ms", static_cast<unsigned long long>(ms));
    sleep_for(static_cast<std::int64_t>((ms + 999) / 1000), kBootAfterHibernation);
}

ResetReason reset_reason() {
    finish_jump();
    return reason;
}

std::uint32_t boot_reason() {
    finish_jump();
    return boot_word;
}

void flash_folder(const std::string& path) {
    std::error_code error;
    std::filesystem::create_directories(path, error);
    if (!std::filesystem::is_directory(path)) {
        log_line("flash: %s: %s", path.c_str(), error.message().c_str());
        std::exit(EXIT_FAILURE);
    }
    folder = path;
}

const std::string& flash_folder() { return folder; }

void keep_file(const char* name, int file) { kept_files().emplace_back(name, file); }

int kept_file(const char* name) {
    const char* variable = std::getenv(name);
    if (variable == nullptr) return -1;
    const int file = std::atoi(variable);
    ::unsetenv(name);
    ::fcntl(file, F_SETFD, FD_CLOEXEC);
    return file;
}

void kept_restore() {
    const char* variable = std::getenv(kKeptVariable);
    if (variable == nullptr) return;
    const int file = std::atoi(variable);
    ::unsetenv(kKeptVariable);
    if (::pread(file, __start_kept_ram, kept_size(), 0) != static_cast<ssize_t>(kept_size())) {
        std::memset(__start_kept_ram, 0, kept_size());
    }
    ::close(file);
    if (off_until != 0) stay_off();
}

}  // namespace hw
