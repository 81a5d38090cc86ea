/*
 * Checks the file-backed flash: how partitions keep their pages and marks, and what is left after
 * power cuts, faults and damaged files. Some tests open partitions in their own process; others
 * use folder.start(), which runs one life of the program and returns its exit status, so that a
 * later life knows only what the host's files hold. A programmed page or an erased block counts as
 * one write for flash::cut_power_at(), which is therefore called after any preparing writes.
 */
#include "platform/flash/nand/nand.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/time.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/flash/nand/faults.h"
#include "platform/flash/power_cut.h"
#include "platform/flash/testing.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace {

using nand::Partition;
using nand::Result;

std::string host_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string page_of(char byte) { return std::string(nand::kPageSize, byte); }

// `data` has to be whole pages, as the count is its size divided by the page size: 4096 bytes make
// 2 pages, and a remainder would be dropped.
Result program(Partition& partition, std::uint32_t page, const std::string& data) {
    return partition.program(page, data.size() / nand::kPageSize, data.data());
}

std::string read(const Partition& partition, std::uint32_t page) {
    std::string data(nand::kPageSize, '\0');
    EXPECT_EQ(partition.read(page, 1, data.data()), Result::kDone);
    return data;
}

// "aB" for a page of `a` in the first half and `B` in the second, "?" for anything else.
std::string halves(const std::string& page) {
    const auto mixed = [](const char* half) {
        return std::any_of(half, half + nand::kPageSize / 2, [=](char c) { return c != *half; });
    };
    const char* const second = page.data() + nand::kPageSize / 2;
    if (mixed(page.data()) || mixed(second)) return "?";
    return {page[0], *second};
}

TEST(Nand, KeepsPagesInAFileByName) {
    const testing_flash::Folder folder;
    ASSERT_EQ(folder.start([] {
        Partition* status = nand::open("0:T_FOTA_STAT");
        ASSERT_NE(status, nullptr);
        EXPECT_EQ(status, nand::open("t_fota_stat"));
        EXPECT_EQ(status->blocks(), 4u);
        // The page was never programmed: its bit in the block's record is clear, and that alone
        // makes it read as 0xFF, whatever the file holds there.
        EXPECT_EQ(read(*status, 0), page_of('\xFF'));
        EXPECT_EQ(program(*status, 65, page_of('a') + page_of('b')), Result::kDone);
        EXPECT_EQ(status->set_good(2, false), Result::kDone);
        for (const char* name : {"", "0:", "none", "../files", "0:0:apps", "layout.txt"}) {
            EXPECT_EQ(nand::open(name), nullptr) << name;
        }
    }),
              0);
    ASSERT_EQ(folder.start([] {
        Partition& status = *nand::open("T_fota_stat");
        EXPECT_EQ(read(status, 64), page_of('\xFF'));
        EXPECT_EQ(read(status, 65), page_of('a'));
        EXPECT_EQ(read(status, 66), page_of('b'));
        EXPECT_TRUE(status.good(1));
        EXPECT_FALSE(status.good(2));
    }),
              0);

    const std::string file = host_file(folder.path() + "/nand/t_fota_stat");
    ASSERT_EQ(file.size(), 4u * (131072 + 16));
    EXPECT_EQ(file.substr(65 * 2048, 4096), page_of('a') + page_of('b'));
    const std::string records = file.substr(4 * 131072);
    // Records of 16 bytes follow the pages. Pages 65 and 66 are pages 1 and 2 of block 1, so its
    // map is 2 + 4 = 6, lowest byte first. The bad mark of block 2 is 8 bytes into its record, at
    // 2 * 16 + 8 = 40.
    EXPECT_EQ(records.substr(16, 8), std::string("\6\0\0\0\0\0\0\0", 8));
    EXPECT_EQ(records.substr(40, 8), std::string("\1\0\0\0\0\0\0\0", 8));
}

TEST(Nand, ProgrammingOnlyClearsBits) {
    const testing_flash::Folder folder;
    Partition& ico = *nand::open("ico");
    EXPECT_EQ(program(ico, 0, page_of(0x3C)), Result::kDone);
    // Bits go from 1 to 0 only, so 0x3C & 0x65 leaves 0x24. Page 64 is in block 1 and must outlive
    // the erase of block 0.
    EXPECT_EQ(program(ico, 0, page_of(0x65)), Result::kDone);
    EXPECT_EQ(program(ico, 64, page_of(0x65)), Result::kDone);
    EXPECT_EQ(read(ico, 0), page_of(0x24));
    EXPECT_EQ(ico.erase(0), Result::kDone);
    EXPECT_EQ(read(ico, 0), page_of('\xFF'));
    EXPECT_EQ(read(ico, 64), page_of(0x65));
    EXPECT_EQ(program(ico, 0, page_of(0x65)), Result::kDone);
    EXPECT_EQ(read(ico, 0), page_of(0x65));
}

TEST(Nand, PowerCutAtAWrite) {
    // `at` counts from the erase, which is write 1; pages 0, 1 and 2 are writes 2, 3 and 4. A half
    // cut at 4 thus leaves 'c' in the first half of page 2 only. A fifth write never comes, so the
    // last case ends normally.
    const struct {
        unsigned at;
        flash::TornWrite torn;
        std::string left[4];  // of pages 0, 1, 2 and 64 after an erase of block 0
    } kCases[] = {
        {1, flash::TornWrite::kNothing, {"xx", "xx", "xx", "yy"}},
        {2, flash::TornWrite::kHalf, {"a\xFF", "\xFF\xFF", "\xFF\xFF", "yy"}},
        {4, flash::TornWrite::kHalf, {"aa", "bb", "c\xFF", "yy"}},
        {4, flash::TornWrite::kNothing, {"aa", "bb", "\xFF\xFF", "yy"}},
        {5, flash::TornWrite::kHalf, {"aa", "bb", "cc", "yy"}},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.at);
        const testing_flash::Folder folder;
        EXPECT_EQ(folder.start([&] {
            Partition& ico = *nand::open("ico");
            ASSERT_EQ(program(ico, 0, page_of('x') + page_of('x') + page_of('x')), Result::kDone);
            ASSERT_EQ(program(ico, 64, page_of('y')), Result::kDone);
            // Set only now, so that the four pages programmed above do not count.
            flash::cut_power_at(c.at, c.torn);
            ASSERT_EQ(ico.erase(0), Result::kDone);
            ASSERT_EQ(program(ico, 0, page_of('a') + page_of('b') + page_of('c')), Result::kDone);
        }),
                  c.at == 5 ? 0 : hw::kResetStatus);
        EXPECT_EQ(folder.start([&] {
            constexpr std::uint32_t kPages[] = {0, 1, 2, 64};
            for (int i = 0; i < 4; ++i) {
                EXPECT_EQ(halves(read(*nand::open("ico"), kPages[i])), c.left[i]) << i;
            }
        }),
                  0);
    }
}

TEST(Nand, PowerCutAtAnErase) {
    const testing_flash::Folder folder;
    EXPECT_EQ(folder.start([] {
        Partition& ico = *nand::open("ico");
        // A halved erase clears 32 of the 64 pages: page 31 is the last one cleared and page 32
        // the first one kept.
        for (std::uint32_t page : {31, 32})
            EXPECT_EQ(program(ico, page, page_of('x')), Result::kDone);
        flash::cut_power_at(1);
        static_cast<void>(ico.erase(0));
    }),
              hw::kResetStatus);
    EXPECT_EQ(folder.start([] {
        EXPECT_EQ(read(*nand::open("ico"), 31), page_of('\xFF'));
        EXPECT_EQ(read(*nand::open("ico"), 32), page_of('x'));
    }),
              0);
}

TEST(Nand, WhatIsTornStaysUnreadableUntilItsBlockIsErased) {
    const testing_flash::Folder folder;
    // Block n is now pages 2n and 2n + 1. This is set before the first start, because the size of
    // the file and the place of each page follow from it.
    nand::geometry = {.page_size = 1024, .block_pages = 2};
    std::string pages(2048, 'x');
    // `at` is both the block and the write to cut at. With 1 the erase of block 1 is cut, which
    // tears pages 2 and 3. With 3 the erase of block 3 and page 6 succeed, and page 7 is torn.
    const auto cut = [&](unsigned at) {
        return folder.start([&] {
            flash::cut_power_at(at, flash::TornWrite::kUnreadable);
            EXPECT_EQ(nand::open("ico")->erase(at), Result::kDone);
            EXPECT_EQ(nand::open("ico")->program(2 * at, 2, pages.data()), Result::kDone);
        });
    };
    const auto readable = [&] {
        std::string marks;
        for (std::uint32_t page = 0; page < 8; ++page) {
            marks += nand::open("ico")->read(page, 1, pages.data()) == Result::kDone ? '+' : '-';
        }
        return marks;
    };
    EXPECT_EQ(cut(1), hw::kResetStatus);
    EXPECT_EQ(cut(3), hw::kResetStatus);
    EXPECT_EQ(folder.start([&] {
        EXPECT_EQ(readable(), "++--+++-");
        EXPECT_EQ(nand::open("ico")->erase(3), Result::kDone);
    }),
              0);
    EXPECT_EQ(folder.start([&] { EXPECT_EQ(readable(), "++--++++"); }), 0);
    EXPECT_EQ(host_file(folder.path() + "/nand/ico").size(), 12u * (2048 + 16));
}

TEST(Nand, FaultsOfTheFlash) {
    const testing_flash::Folder folder;
    Partition& ico = *nand::open("ico");
    // The third page programmed from now on fails. Page 0 is the first and page 1 the second, so
    // page 2 is left half done and page 3 is not reached. The countdown is then used up, and page
    // 3 can be programmed.
    nand::faults.program = 3;
    EXPECT_EQ(program(ico, 0, page_of('a')), Result::kDone);
    EXPECT_EQ(program(ico, 1, page_of('b') + page_of('c') + page_of('d')), Result::kFailed);
    EXPECT_EQ(read(ico, 1), page_of('b'));
    EXPECT_EQ(halves(read(ico, 2)), "c\xFF");
    EXPECT_EQ(read(ico, 3), page_of('\xFF'));
    EXPECT_EQ(program(ico, 3, page_of('d')), Result::kDone);

    nand::faults.erase = 1;
    EXPECT_EQ(ico.erase(0), Result::kFailed);
    EXPECT_EQ(read(ico, 0), page_of('a'));
    EXPECT_EQ(ico.erase(0), Result::kDone);

    // Page 63 is in the good block 0 and page 64 in the bad block 1, so the call that spans them
    // fails midway and keeps its first page. Reading does not look at the bad mark.
    EXPECT_EQ(ico.set_good(1, false), Result::kDone);
    EXPECT_EQ(ico.erase(1), Result::kFailed);
    EXPECT_EQ(program(ico, 63, page_of('a') + page_of('b')), Result::kFailed);
    EXPECT_EQ(read(ico, 63), page_of('a'));
    EXPECT_EQ(read(ico, 64), page_of('\xFF'));

    nand::faults.reads = true;
    std::string data = page_of('\0');
    EXPECT_EQ(ico.read(63, 1, data.data()), Result::kCorrected);
    EXPECT_EQ(data, page_of('a'));
    // The faults are global and would otherwise last into later tests of this process.
    nand::faults.reads = false;
}

TEST(Nand, LayoutAndDamagedFiles) {
    const testing_flash::Folder folder;
    ASSERT_EQ(folder.start(
                  [] { EXPECT_EQ(program(*nand::open("ico"), 0, page_of('a')), Result::kDone); }),
              0);
    std::ofstream(folder.path() + "/nand/layout.txt")
        << "0:ICO 20\n\nextra 1\r\napps\nscrub 0\nsbl 10 blocks\n../x 5\nrpm -1\ntz 5000\n";
    ASSERT_EQ(folder.start([] {
        std::string lines;
        log_capture(&lines);
        EXPECT_EQ(nand::open("ico")->blocks(), 20u);
        // One line tells of the ico file, whose 12 blocks do not fit a layout of 20. The other six
        // match the entries from apps to tz, while the empty line and the carriage return after
        // extra 1 cause none.
        EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 7) << lines;
        EXPECT_EQ(read(*nand::open("ico"), 0), page_of('\xFF'));
        EXPECT_EQ(nand::open("EXTRA")->blocks(), 1u);
        // A refused entry leaves the partition at the size it has without one.
        EXPECT_EQ(nand::open("apps")->blocks(), 96u);
        EXPECT_EQ(nand::open("scrub")->blocks(), 256u);
        EXPECT_EQ(nand::open("sbl")->blocks(), 8u);
        EXPECT_EQ(nand::open("../x"), nullptr);
        EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 7) << lines;
        log_capture(nullptr);
    }),
              0);
    EXPECT_EQ(host_file(folder.path() + "/nand/ico.old").substr(0, 2048), page_of('a'));
}

TEST(Nand, TakesItsSpaceWhileSignalsCome) {
    ::setenv("TMPDIR", "/dev/shm", 1);  // where a signal ends an allocation
    const testing_flash::Folder folder;
    ::signal(SIGALRM, [](int) {});
    // An alarm comes every 1000 microseconds, so that some are likely to fall into the allocation
    // of 256 blocks, about 33 MB. The all-zero value stops the timer.
    constexpr itimerval kOften{{0, 1000}, {0, 1000}}, kNever{};
    ::setitimer(ITIMER_REAL, &kOften, nullptr);
    EXPECT_NE(nand::open("scrub"), nullptr);
    ::setitimer(ITIMER_REAL, &kNever, nullptr);
}

TEST(Nand, DamagedRecordsAreErasedBlocks) {
    const testing_flash::Folder folder;
    ASSERT_EQ(folder.start([] {
        Partition& ico = *nand::open("ico");
        EXPECT_EQ(program(ico, 0, page_of('a')), Result::kDone);
        EXPECT_EQ(program(ico, 64, page_of('b')), Result::kDone);
        EXPECT_EQ(ico.set_good(2, false), Result::kDone);
    }),
              0);
    // The records start behind the 12 blocks of pages, so these 16 bytes replace just the record
    // of block 0. Its bad mark is then neither 0 nor 1, which is how damage is noticed.
    std::fstream(folder.path() + "/nand/ico", std::ios::in | std::ios::out | std::ios::binary)
            .seekp(12 * nand::kBlockSize)
        << "sixteen bytes ..";
    ASSERT_EQ(folder.start([] {
        std::string lines;
        log_capture(&lines);
        Partition& ico = *nand::open("ico");
        log_capture(nullptr);
        EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 1) << lines;
        EXPECT_TRUE(ico.good(0));
        // The file still has the old page, but the cleared map hides it.
        EXPECT_EQ(read(ico, 0), page_of('\xFF'));
        EXPECT_EQ(read(ico, 64), page_of('b'));
        EXPECT_FALSE(ico.good(2));
    }),
              0);
}

TEST(Nand, RefusesLinksAndAFullDisk) {
    const testing_flash::Folder folder;
    EXPECT_EQ(folder.start([&] {
        std::filesystem::create_directory(folder.path() + "/nand");
        std::ofstream(folder.path() + "/outside") << "x";
        std::filesystem::create_symlink("../outside", folder.path() + "/nand/ico");
        // The file is opened with O_NOFOLLOW, so a link in its place makes the open fail.
        EXPECT_EQ(nand::open("ico"), nullptr);

        ::signal(SIGXFSZ, SIG_IGN);
        rlimit before;
        ::getrlimit(RLIMIT_FSIZE, &before);
        // Eight blocks with their records need 8 * (131072 + 16) = 1048704 bytes, 128 more than
        // this limit. With SIGXFSZ ignored, growing past it is an error and does not end the
        // process. The hard limit stays, so that the soft one can be raised again.
        const rlimit full = {1 << 20, before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &full);
        EXPECT_EQ(nand::open("sbl"), nullptr);
        ::setrlimit(RLIMIT_FSIZE, &before);
        // A partition that failed to open is tried again at the next call, so the earlier failure
        // must not stick.
        EXPECT_NE(nand::open("sbl"), nullptr);
    }),
              0);
    EXPECT_EQ(host_file(folder.path() + "/outside"), "x");
}

}  // namespace
