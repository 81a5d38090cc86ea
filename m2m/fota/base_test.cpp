// Logical partitions, blocks that move, and the status block.
#include "m2m/fota/base.h"

#include "core/systemdrivers/tlmm/tlmm.h"
#include "m2m/fota/status.h"
#include "m2m/fota/testing.h"
#include "platform/flash/nand/faults.h"

namespace {

using namespace testing_fota;
using fota::kApps;
using fota::kPackageArea;

TEST(FotaBase, ThePackageAreaOfTheBoardLiesBetweenTheBackups) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        constexpr std::uint32_t kSize = 128 * 1024;
        testing_os::start_with(flash_driver);
        std::uint32_t block, size;
        for (const auto& [id, blocks] : {std::pair{2, 247u}, {3, 145u}, {4, 247u}}) {
            EXPECT_EQ(1, m2mb_fota_base_partition_info_get(id, &block, &size));
            EXPECT_EQ(blocks * kSize, size);
        }
        fill(kPackageArea, "first");
        EXPECT_EQ("first", content(2, 5, 92 * kSize));
        EXPECT_EQ(1, m2mb_fota_base_partition_block_erase(kPackageArea, 0));
        EXPECT_EQ("\xFF", content(2, 1, 92 * kSize));

        std::string data(kSize, 'x');
        const auto write = [&](std::uint32_t offset, std::uint32_t count) {
            return m2mb_fota_base_partition_data_write(kPackageArea, offset, data.data(), count);
        };
        EXPECT_EQ(1, write(145 * kSize - 2048, 2048));
        EXPECT_EQ(0, write(145 * kSize - 2048, 4096));
        EXPECT_EQ(0, write(0, 100));
        EXPECT_EQ(0, write(2049, 2048));
        EXPECT_EQ(0, write(-92 * kSize, 2048)) << "32 bits would lead to the partition's start";
        EXPECT_EQ(0, m2mb_fota_base_partition_block_unlock(kPackageArea, 145 * kSize));
        EXPECT_EQ(0, m2mb_fota_base_partition_block_write(kPackageArea, 2048, data.data()));
        EXPECT_EQ(0, m2mb_fota_base_partition_data_read(3, 145 * kSize - 1, data.data(), 2));
        for (const int id : {9, 20, 35}) EXPECT_EQ(0, m2mb_fota_base_partition_block_unlock(id, 0));

        std::string memory(kSize + 1, '.');
        const auto address = reinterpret_cast<std::uint32_t>(memory.data());
        EXPECT_EQ(1, m2mb_fota_base_partition_block_write(fota::kRam, address, data.data()));
        EXPECT_EQ("x.", content(fota::kRam, 2, address + kSize - 1));
    });
}

TEST(FotaBase, ThePinBlinksAtMostOnceASecond) {
    testing_kernel::run([] {
        testing_os::start_with(tlmm_driver);
        ASSERT_EQ(1, dxi_tlmm());
        EXPECT_EQ(0, m2mb_fota_base_led_toggle());
        ASSERT_EQ(1, m2mb_fota_base_led_init());
        std::string levels;
        for (int i = 0; i < 6; ++i) {
            testing_kernel::sleep_ms(600);
            m2mb_fota_base_led_blink();
            levels += std::to_string(dxi_TLMM_Read_Gpio(0, 76));
        }
        EXPECT_EQ("011001", levels);
    });
}

// ---- "apps" is full, and its block 1 fails

const std::string kFull = noise(kBlock, 1) + noise(kBlock, 2) + std::string(kBlock, '\xFF') +
                          noise(kBlock, 3) + noise(kBlock, 3) + noise(kBlock, 4);
const std::string kNew = noise(kBlock, 5);
const std::string kRewritten = std::string(kFull).replace(kBlock, kBlock, kNew);

int rewrite_block_1() {
    if (!m2mb_fota_base_partition_block_unlock(kApps, kBlock)) return 0;
    for (std::uint32_t at = 0; at < kBlock; at += kPage) {
        if (!m2mb_fota_base_partition_data_write(kApps, kBlock + at, &kNew[at], kPage)) return 0;
    }
    return 1;
}

TEST(FotaMove, KeepsWhatLiesBehindWhicheverBlockFailsNext) {
    const SmallFlash prepared("apps 132\n");  // five in reserve
    prepared.settle([] { fill(kApps, kFull); });
    for (unsigned erase = 1; erase <= 7; ++erase) {
        SCOPED_TRACE(erase);
        const SmallFlash flash(prepared);
        flash.settle([=] {
            nand::faults = {.program = 3, .erase = erase};
            EXPECT_EQ(1, rewrite_block_1());
            EXPECT_EQ(0u, nand::faults.erase + nand::faults.program);
            EXPECT_TRUE(content(kApps, kFull.size()) == kRewritten);
        });
    }
}

TEST(FotaMove, MovesNothingWithoutRoomForTheJournal) {
    run(
        [] {
            ASSERT_EQ(nand::Result::kDone, nand::open("apps")->set_good(7, false));
            fill(kApps, kFull);
            nand::faults.erase = 1;
            EXPECT_EQ(-5, fota_flash_erase_blocks(fota::Partition(kApps).flash(), 1, 1));
            EXPECT_TRUE(content(kApps, kFull.size()) == kFull);
        },
        "apps 8\n");
}

class FotaPowerCut : public testing::TestWithParam<Sweep> {};
INSTANTIATE_TEST_SUITE_P(, FotaPowerCut, testing::ValuesIn(sweeps(4)));

TEST_P(FotaPowerCut, InAMoveLosesNothing) {
    const SmallFlash prepared("apps 8\n");
    prepared.settle([] { fill(kApps, kFull); });
    const auto failing = [] {
        nand::faults.program = 3;
        EXPECT_EQ(1, rewrite_block_1());
    };
    in_practised_life(prepared, failing, [&] {
        cut_everywhere(
            prepared, GetParam(), failing, [] { EXPECT_EQ(1, rewrite_block_1()); },
            [] { EXPECT_TRUE(content(kApps, kFull.size()) == kRewritten); });
    });
}

// ---- The status block

void write_state(std::uint16_t state) {
    t_fota_stat block;
    block.set_state(state);
    EXPECT_EQ(1, m2mb_fota_stat_write(&block));
}

std::uint16_t state() {
    t_fota_stat block;
    EXPECT_EQ(1, m2mb_fota_stat_read(&block));
    return block.state;
}

TEST(FotaStatus, HasItsLayoutTwice) {
    run([] {
        EXPECT_EQ(0xFFFF, state());
        write_state(0x0102);
        const std::string expected =
            std::string("\x02\x01\xFD\xFE\0\0\3\0\xFF\xFF\xFF\xFF\0\0\xFF\xFF\x22\x33", 18) +
            std::string(226, '\xFF') + "higi";
        EXPECT_EQ(expected, content(0, 248));
        EXPECT_EQ(expected, content(0, 248, kBlock));

        const std::string wrong_complement = std::string(expected).replace(0, 1, "\x03");
        fill(0, wrong_complement);
        EXPECT_EQ(0x0102, state());
        fill(0, wrong_complement, kBlock);
        EXPECT_EQ(0xFFFF, state());
    });
}

TEST(FotaStatus, TheBootCheckNotesImagesThatWait) {
    for (const auto& [word, is_pending] :
         {std::pair{0, 1}, {0xF000, 1}, {0xF001, 0}, {0xFF15, 0}}) {
        SmallFlash().settle([=] {
            write_state(word);
            EXPECT_EQ(1, m2mb_fota_base_partition_block_unlock(0, 0));
            EXPECT_EQ(0, fota_stat_boot_check());
            EXPECT_EQ(is_pending, fota_pending_flag_get()) << word;
        });
    }
}

TEST_P(FotaPowerCut, LeavesTheOldStatusOrTheNew) {
    const SmallFlash prepared;
    prepared.settle([] {
        write_state(1);
        EXPECT_EQ(1, m2mb_fota_base_partition_block_unlock(0, 0));  // as an earlier cut leaves it
    });
    const auto advance = [] {
        for (std::uint16_t now = state(); now != 3; now = state()) {
            ASSERT_TRUE(now == 1 || now == 2) << now;
            write_state(now + 1);
        }
    };
    in_practised_life(prepared, advance,
                      [&] { cut_everywhere(prepared, GetParam(), advance, advance, [] {}); });
}

}  // namespace
