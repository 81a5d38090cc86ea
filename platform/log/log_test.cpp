#include "platform/log/log.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

namespace fs = std::filesystem;

TEST(Log, KeepsTwoFilesOfLimitedSize) {
    const fs::path folder = ::mkdtemp((fs::temp_directory_path() / "log-XXXXXX").string().data());
    const fs::path log = folder / "log";
    log_to_file(log.c_str());
    const std::string text(1000, 'x');
    for (int i = 0; i < 10'000; ++i) log_line("%d %s", i, text.c_str());
    log_line("the end");

    constexpr std::uintmax_t kMost = (4 << 20) + 1024;
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), fs::directory_iterator()), 2);
    EXPECT_LE(fs::file_size(log), kMost);
    EXPECT_GT(fs::file_size(folder / "log.old"), kMost - 2048);
    std::string last;
    std::ifstream in(log);
    for (std::string line; std::getline(in, line);) last = line;
    EXPECT_EQ(last, "the end");
    fs::remove_all(folder);
}

}  // namespace
