// For tests of updates: a small flash, lives of the image on it, and a power cut at each write.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "core/storage/flash/flash_device.h"
#include "m2m/fota/base.h"
#include "m2m/m2mb/os/testing.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/testing.h"
#include "platform/testing/host.h"

namespace testing_fota {

inline constexpr std::uint32_t kPage = 1024, kBlock = 4 * kPage;
inline constexpr std::uint16_t kQdsp = 16;

// "apps" and "qdsp" have four usable blocks; "ico" holds what the Kcf agents rewrite.
inline constexpr char kSmallest[] = "apps 6\nqdsp 6\nico 70\nscrub 90\n";

// A flash folder with pages of 1 KB, four to a block. `layout` is as in platform/flash/nand/nand.h.
class SmallFlash : public testing_flash::Folder {
  public:
    explicit SmallFlash(const std::string& layout = kSmallest) {
        nand::geometry = {.page_size = kPage, .block_pages = kBlock / kPage};
        testing_host::write_file(path() + "/nand/layout.txt", layout);
    }
    SmallFlash(const SmallFlash& other) : testing_flash::Folder() {
        std::filesystem::copy(other.path(), path(), std::filesystem::copy_options::recursive);
    }

    // One life in virtual time, with the flash device and the module layer's OS. As `start`.
    // Inside a life it is a copy of that one, which goes on with `body` on this folder.
    int live(const std::function<void()>& body) const {
        static bool is_alive = false;
        if (is_alive) return start(body);
        return start([&] {
            is_alive = true;
            testing_kernel::run([&] {
                testing_os::start_with(flash_driver);
                body();
            });
        });
    }
    // Starts it again after each reset, until `body` comes to its end.
    void settle(const std::function<void()>& body) const {
        int result = hw::kResetStatus;
        for (int lives = 0; lives < 10 && result == hw::kResetStatus; ++lives) result = live(body);
        EXPECT_EQ(0, result);
    }

    // Of the partitions' contents, and the names of the files. Whole files on the heap would grow
    // the test's process, and with it the cost of each life.
    std::size_t fingerprint() const {
        const std::hash<std::string_view> hash;
        std::size_t sum = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(path())) {
            const std::string name = entry.path().string().substr(path().size());
            std::size_t own = hash(name);
            if (name.starts_with("/nand/")) {
                if (entry.file_size() == 0) continue;
                std::ifstream file(entry.path(), std::ios::binary);
                for (char piece[16384]; file.read(piece, sizeof piece).gcount() != 0;) {
                    own = own * 31 + hash({piece, static_cast<std::size_t>(file.gcount())});
                }
            }
            sum += own;
        }
        return sum;
    }
};

inline void run(const std::function<void()>& body, const std::string& layout = kSmallest) {
    const SmallFlash flash(layout);
    testing_kernel::run([&] {
        testing_os::start_with(flash_driver);
        body();
    });
}

// ---- Inside a life

inline std::string content(std::uint32_t id, std::uint32_t size, std::uint32_t offset = 0) {
    std::string bytes(size, '\0');
    EXPECT_EQ(1, m2mb_fota_base_partition_data_read(id, offset, bytes.data(), size));
    return bytes;
}

inline void fill(std::uint32_t id, std::string bytes, std::uint32_t offset = 0) {  // whole blocks
    const fota::Partition partition(id);
    const std::uint32_t block = partition.block_size();
    bytes.resize((bytes.size() + block - 1) / block * block, '\xFF');
    for (std::uint32_t at = 0; at < bytes.size(); at += block) {
        ASSERT_EQ(1, m2mb_fota_base_partition_block_write(id, offset + at, &bytes[at]));
    }
}

inline std::string noise(std::size_t size, unsigned seed) {
    std::minstd_rand random(seed);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random() >> 8);
    return bytes;
}

// ---- Power cuts

// Calls `test` in a life that has done `work` on a flash of its own. The lives that it starts are
// copies of this one. Under an emulator that is five times as fast as to start each anew: most of a
// short life is spent on translating its code. For work that returns and leaves nothing in RAM.
inline void in_practised_life(const SmallFlash& prepared, const std::function<void()>& work,
                              const std::function<void()>& test) {
    ::setenv("TMPDIR", "/dev/shm", 0);
    const SmallFlash own(prepared);
    EXPECT_EQ(0, own.live([&] {
        work();
        test();
    }));
}

struct Sweep {
    flash::TornWrite torn;
    unsigned share = 0, shares = 1;  // a long sweep is several tests, each with its share of cuts
};

inline std::vector<Sweep> sweeps(unsigned shares) {  // for `testing::ValuesIn`
    std::vector<Sweep> all;
    for (const auto torn : {flash::TornWrite::kHalf, flash::TornWrite::kUnreadable}) {
        for (unsigned share = 0; share < shares; ++share) all.push_back({torn, share, shares});
    }
    return all;
}
inline void PrintTo(const Sweep& sweep, std::ostream* out) {
    *out << (sweep.torn == flash::TornWrite::kHalf ? "half_" : "unreadable_") << sweep.share;
}

// Lives `first` and then, after each reset, `later`, until one comes to its end; that one goes on
// with `check`. This is done once for each write or erase of these lives, with a power cut there.
//
// Of a run of erases only the first and the last are cut. With EVERY_CUT in the environment all
// are, and the life after the cut is cut again.
inline void cut_everywhere(const SmallFlash& prepared, const Sweep& sweep,
                           const std::function<void()>& first, const std::function<void()>& later,
                           const std::function<void()>& check) {
    struct Writes {
        unsigned count;
        bool is_erase[1 << 16];
    };
    static auto* const writes = static_cast<Writes*>(
        ::mmap(nullptr, sizeof(Writes), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const bool is_thorough = std::getenv("EVERY_CUT") != nullptr;
    const auto cut = [&](const SmallFlash& flash, unsigned at, const std::function<void()>& life) {
        return flash.live([&] {
            flash::cut_power_at(at, sweep.torn);
            life();
        });
    };

    ::setenv("TMPDIR", "/dev/shm", 0);  // a disk would be flushed some ten thousand times
    const SmallFlash uncut(prepared);
    std::set<std::size_t> seen;
    unsigned cuts = 0;
    int result = hw::kResetStatus;
    for (int lives = 0; lives < 10 && result == hw::kResetStatus; ++lives) {
        const std::function<void()>& life = lives == 0 ? first : later;
        const SmallFlash before(uncut);
        writes->count = 0;
        result = uncut.live([&] {
            flash::watch_writes([](std::size_t size) {
                writes->is_erase[writes->count++] = size == nand::geometry.block_pages;
            });
            life();
        });
        for (unsigned at = 1; at <= writes->count && !testing::Test::HasFailure(); ++at) {
            const bool* const here = writes->is_erase + at - 1;
            const bool is_amid = at != 1 && at != writes->count && here[-1] && here[0] && here[1];
            if ((is_amid && !is_thorough) || cuts++ % sweep.shares != sweep.share) continue;
            SCOPED_TRACE("life " + std::to_string(lives) + ", write " + std::to_string(at));
            const SmallFlash flash(before);
            ASSERT_EQ(hw::kResetStatus, cut(flash, at, life));
            if (is_thorough) {
                ASSERT_NE(1, cut(flash, 1 + cuts * 7 % 23, later));
            }
            // Lives can be repeated, so a flash that has been seen needs no further ones.
            int end = hw::kResetStatus;
            for (int more = 0; end == hw::kResetStatus; ++more) {
                ASSERT_LT(more, 10);
                if (!seen.insert(flash.fingerprint()).second && more != 0) break;
                end = flash.live([&] {
                    later();
                    check();
                });
                ASSERT_TRUE(end == 0 || end == hw::kResetStatus);
            }
        }
    }
    EXPECT_EQ(0, result);
    EXPECT_GE(cuts, sweep.shares);
}

}  // namespace testing_fota
