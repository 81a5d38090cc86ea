// For tests of everything that keeps files or uses flash partitions.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/hw/reset.h"

namespace testing_flash {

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

    // Runs `body` as one life of the image on this folder, in a process of its own. Returns 0 when
    // it came to its end without a failed expectation, `hw::kResetStatus` when a reset or a power
    // cut ended it, 1 otherwise. The test's own process must not have used the flash before.
    template <typename Body>
    int start(const Body& body) const {
        const pid_t child = ::fork();
        if (child == 0) {
            body();
            std::quick_exit(testing::Test::HasFailure() ? 1 : 0);
        }
        int status;
        if (child < 0 || ::waitpid(child, &status, 0) != child) return 1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
    }

  private:
    std::string path_ = std::filesystem::temp_directory_path() / "flash.XXXXXX";
};

}  // namespace testing_flash
