// For tests of everything that keeps files or uses flash partitions.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/flash/files.h"
#include "platform/flash/power_cut.h"
#include "platform/hw/reset.h"

namespace testing_flash {

// Does `change` on a disk that is full from the `growth`th time on that the files grow, and makes
// room again. False: there was room for all.
template <typename Change>
bool fills_up(unsigned growth, const Change& change) {
    const std::uint32_t blocks = flash::usage().blocks;
    flash::fill_disk_at(growth);
    change();
    const bool was_full = flash::usage().blocks != blocks;
    flash::fill_disk_at(0);
    flash::file_capacity(blocks * flash::kFileBlock);
    return was_full;
}

// An empty flash folder for the test, removed at its end.
class Folder {
  public:
    Folder() {
        if (::mkdtemp(path_.data()) == nullptr) std::abort();
        hw::flash_folder(path_);
    }
    ~Folder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    const std::string& path() const { return path_; }

    static constexpr int kPoweredOff = -1;

    // Runs `body` as one life of the image on this folder, in a process of its own. Returns 0 when
    // it came to its end without a failed expectation, `hw::kResetStatus` when a reset or a power
    // cut ended it, `kPoweredOff` when it switched itself off, 1 otherwise. The test's own process
    // must not have used the flash before.
    template <typename Body>
    int start(const Body& body) const {
        const pid_t life = ::fork();
        if (life == 0) live(body);
        return result(wait(life));
    }

    // The same, but at each write of that life `at_cut` is called in the test's own process, and
    // finds in the folder what a power cut in the middle of that write leaves. It may start other
    // lives on copies.
    template <typename Body, typename AtCut>
    int start_with_cuts(const Body& body, const AtCut& at_cut) const {
        const pid_t life = ::fork();
        if (life == 0) {
            flash::watch_writes(tear_write);
            live(body);
        }
        int status = wait(life);
        while (WIFSTOPPED(status)) {
            at_cut();
            ::kill(life, testing::Test::HasFatalFailure() ? SIGKILL : SIGCONT);
            status = wait(life);
        }
        return result(status);
    }

  private:
    static constexpr int kCameToItsEnd = 99;  // a life's status; 0 is that of a power-off

    template <typename Body>
    [[noreturn]] void live(const Body& body) const {
        hw::flash_folder(path_);
        body();
        std::quick_exit(testing::Test::HasFailure() ? 1 : kCameToItsEnd);
    }

    // Another process does the half write, if there are halves: it ends with the power.
    static void tear_write(std::size_t size) {
        const pid_t torn = size == 1 ? -1 : ::fork();
        if (torn == 0) {
            flash::watch_writes([](std::size_t) {});
            return flash::cut_power_at(1);
        }
        if (torn > 0) wait(torn);
        ::raise(SIGSTOP);
    }

    static int wait(pid_t process) {
        int status;
        if (process < 0 || ::waitpid(process, &status, WUNTRACED) != process) std::abort();
        return status;
    }
    static int result(int status) {
        if (!WIFEXITED(status)) return 1;
        if (WEXITSTATUS(status) == EXIT_SUCCESS) return kPoweredOff;
        return WEXITSTATUS(status) == kCameToItsEnd ? 0 : WEXITSTATUS(status);
    }

    std::string path_ = std::filesystem::temp_directory_path() / "flash.XXXXXX";
};

inline void copy(const Folder& from, const Folder& to) {
    std::filesystem::remove_all(to.path());
    std::filesystem::copy(from.path(), to.path(), std::filesystem::copy_options::recursive);
}

}  // namespace testing_flash
