// For tests: an agent's life after a power cut at each write of a change.
#pragma once

#include <filesystem>
#include <map>

#include "m2m/lwm2m/testing/testing.h"

namespace testing_lwm2m {

// The agents' files as the host's disk has them.
inline std::map<std::string, std::string> files_in(const testing_flash::Folder& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(folder.path() + "/files/lwm2m")) {
        files[entry.path()] = entry.is_directory() ? "" : testing_host::read_file(entry.path());
    }
    return files;
}

// A life takes a second, and on a busy machine ten, so each cut belongs to one of two tests.
class PowerCut : public testing::TestWithParam<int> {};

// `check` runs in a life of its own after a cut at each write of `change` that finds other files
// than the one before, and after its end.
inline void cut_everywhere(const std::function<void()>& prepare,
                           const std::function<void()>& change,
                           const std::function<void()>& check) {
    const testing_flash::Folder folder;
    ASSERT_EQ(0, folder.start([&] { live(prepare); }));
    int cuts = 0;
    auto last = files_in(folder);
    const auto next_life = [&] {
        const auto files = files_in(folder);
        if (std::exchange(last, files) == files || ++cuts % 2 != PowerCut::GetParam()) return;
        const testing_flash::Folder after;
        std::filesystem::copy(folder.path(), after.path(),
                              std::filesystem::copy_options::recursive);
        ASSERT_EQ(0, after.start([&] { live(check); })) << "after cut " << cuts;
    };
    EXPECT_EQ(0, folder.start_with_cuts([&] { live(change); }, next_life));
    next_life();
    EXPECT_GT(cuts, 4);
}

}  // namespace testing_lwm2m
