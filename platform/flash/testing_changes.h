// For tests of what several files hold together: a change leaves the old state or the new one,
// wherever the power goes, and whenever the disk is full.
#pragma once

#include <sys/mman.h>

#include <functional>
#include <list>
#include <vector>

#include "platform/flash/testing.h"

namespace testing_flash {

struct Changes {
    // Starts what the calls below stand on, and runs `body`, which then uses other flash folders.
    std::function<void(const std::function<void()>& body)> run;
    std::function<void()> prepare;
    std::function<bool(std::size_t change)> make;  // whether it was taken
    std::function<std::string()> state;            // as a start finds it
    std::vector<std::string> states;               // before the first change, and after each

    std::size_t count() const { return states.size() - 1; }
};

inline void expect_whole_after_power_cuts(const Changes& changes) {
    ::setenv("TMPDIR", "/dev/shm", 0);  // a disk would be flushed some thousand times
    struct Cut {
        Folder folder;
        int done;
    };
    std::list<Cut> cuts;
    auto* const done = static_cast<int*>(
        ::mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    *done = -1;
    const Folder folder;
    const auto life = [&] {
        changes.run([&] {
            hw::flash_folder(folder.path());
            changes.prepare();
            for (*done = 0; std::size_t(*done) != changes.count(); ++*done) {
                EXPECT_TRUE(changes.make(*done)) << "change " << *done;
            }
        });
    };
    const auto keep_cut = [&] {
        if (*done < 0 || std::size_t(*done) == changes.count()) return;
        cuts.emplace_back().done = *done;
        copy(folder, cuts.back().folder);
    };
    EXPECT_EQ(folder.start_with_cuts(life, keep_cut), 0);
    EXPECT_GT(cuts.size(), changes.count());
    changes.run([&] {
        const std::string own = hw::flash_folder();
        for (const Cut& cut : cuts) {
            hw::flash_folder(cut.folder.path());
            const std::string now = changes.state();
            EXPECT_TRUE(now == changes.states[cut.done] || now == changes.states[cut.done + 1])
                << "in change " << cut.done << ": " << now;
        }
        hw::flash_folder(own);
    });
}

// Each change finds the disk full, then one that fills up when the files grow for the second time,
// and so on, until there is room for all.
inline void expect_whole_on_full_disks(const Changes& changes) {
    changes.run([&] {
        const std::string own = hw::flash_folder();
        const Folder folder;
        hw::flash_folder(folder.path());
        changes.prepare();
        int refused = 0;
        for (std::size_t change = 0; change != changes.count(); ++change) {
            bool was_full = true;
            for (unsigned growth = 1; was_full; ++growth) {
                SCOPED_TRACE(testing::Message() << "change " << change << ", growth " << growth);
                const Folder trial;
                copy(folder, trial);
                hw::flash_folder(trial.path());
                bool is_taken = false;
                was_full = fills_up(growth, [&] { is_taken = changes.make(change); });
                EXPECT_TRUE(is_taken || was_full);
                EXPECT_EQ(changes.states[change + is_taken], changes.state());
                refused += !is_taken;
            }
            hw::flash_folder(folder.path());
            EXPECT_TRUE(changes.make(change));
        }
        EXPECT_GT(refused, 0);
        hw::flash_folder(own);
    });
}

}  // namespace testing_flash
