#include "m2m/fota/flash.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

#include "core/kernel/testing.h"
#include "core/storage/flash/flash_device.h"
#include "core/systemdrivers/dal/testing.h"
#include "m2m/fota/transfer_buffers.h"
#include "platform/flash/nand/faults.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/testing.h"

namespace {

constexpr std::uint32_t kPage = 2048;
constexpr std::uint32_t kBlock = 64;  // pages

std::string pages_of(std::string_view letters) {
    std::string text;
    for (const char letter : letters) text.append(kPage, letter);
    return text;
}

void write(fota_flash flash, std::uint32_t first, std::string_view letters) {
    EXPECT_EQ(0, fota_flash_write_pages(flash, first, letters.size(), pages_of(letters).data()));
}

// The pages' letters; "." for an erased one.
std::string read(fota_flash flash, std::uint32_t first, std::uint32_t count) {
    std::string text(count * kPage, '\0'), letters;
    EXPECT_EQ(0, fota_flash_read_pages(flash, first, count, text.data()));
    for (std::uint32_t i = 0; i < count; ++i) {
        const char letter = text[i * kPage];
        EXPECT_EQ(std::string(kPage, letter), text.substr(i * kPage, kPage));
        letters += letter == '\xFF' ? '.' : letter;
    }
    return letters;
}

void set_bad(const char* partition, std::initializer_list<std::uint32_t> blocks) {
    for (const std::uint32_t block : blocks) {
        EXPECT_EQ(nand::Result::kDone, nand::open(partition)->set_good(block, false));
    }
}

void run(const std::function<void()>& body, const char* layout = "") {
    const testing_flash::Folder folder;
    std::filesystem::create_directories(folder.path() + "/nand");
    std::ofstream(folder.path() + "/nand/layout.txt") << layout;
    testing_kernel::run([&] {
        ASSERT_EQ(0, testing_dal::start({{nullptr, &flash_driver}}));
        body();
    });
}

TEST(FotaFlash, HoldsBlocksInReserve) {
    run(
        [] {
            set_bad("apps", {1, 20, 30, 40, 99});
            fota_flash apps;
            ASSERT_EQ(0, fota_flash_open(&apps, "0:APPS"));
            fota_flash_info info;
            ASSERT_EQ(0, fota_flash_get_info(apps, &info));
            EXPECT_STREQ("0:APPS", info.name);
            EXPECT_EQ(95u, info.usable_blocks);
            EXPECT_EQ(95u * kBlock, info.usable_pages);
            EXPECT_EQ(2u, info.page_kb);
            EXPECT_EQ(128u, info.block_kb);
            EXPECT_EQ(0, fota_flash_close(&apps));
            EXPECT_EQ(nullptr, apps);
            set_bad("apps", {50});
            EXPECT_EQ(-5, fota_flash_open(&apps, "apps"));
        },
        "apps 100\n");
}

TEST(FotaFlash, PassesOverBadBlocks) {
    run([] {
        set_bad("backup", {3});
        fota_flash flash;
        ASSERT_EQ(0, fota_flash_open(&flash, "0:BACKUP"));
        write(flash, 3 * kBlock - 1, "abc");
        EXPECT_EQ("ab", read(flash, 3 * kBlock - 1, 2));
        std::string raw(kPage, '\0');
        EXPECT_EQ(nand::Result::kDone, nand::open("backup")->read(4 * kBlock, 1, raw.data()));
        EXPECT_EQ('b', raw[0]);

        std::string bytes(2 * kPage, '\0');
        EXPECT_EQ(0, fota_flash_read_bytes(flash, 3 * kBlock * kPage - 2, kPage + 4, bytes.data()));
        EXPECT_EQ("aa" + std::string(kPage, 'b') + "cc", bytes.substr(0, kPage + 4));

        nand::faults.reads = true;
        EXPECT_EQ("abc", read(flash, 3 * kBlock - 1, 3)) << "errors that could be corrected";
        nand::faults.reads = false;
        EXPECT_EQ(0, fota_flash_erase_blocks(flash, 3, 1));
        EXPECT_EQ("a..", read(flash, 3 * kBlock - 1, 3));
        EXPECT_EQ(0, fota_flash_close(&flash));
    });
}

TEST(FotaFlash, MovesABlockThatFails) {
    run([] {
        fota_flash flash;
        ASSERT_EQ(0, fota_flash_open(&flash, "scrub"));
        write(flash, 0, "0123456789");
        nand::faults.program = 2;  // the second page of these
        write(flash, 10, "abc");
        EXPECT_EQ("0123456789abc.", read(flash, 0, 14));
        EXPECT_FALSE(nand::open("scrub")->good(0));
        EXPECT_TRUE(nand::open("scrub")->good(1));

        // Another block fails on the way.
        nand::faults.program = 1;
        nand::faults.erase = 1;
        write(flash, 13, "d");
        EXPECT_EQ("0123456789abcd.", read(flash, 0, 15));
        EXPECT_FALSE(nand::open("scrub")->good(1));
        EXPECT_FALSE(nand::open("scrub")->good(255)) << "it was to hold the journal";

        nand::faults.erase = 1;
        EXPECT_EQ(0, fota_flash_erase_blocks(flash, 0, 2));
        EXPECT_EQ("..", read(flash, 0, 2));
        EXPECT_EQ(0, fota_flash_close(&flash));

        ASSERT_EQ(0, fota_flash_open(&flash, "scrub"));
        write(flash, 0, "x");
        std::string raw(kPage, '\0');
        EXPECT_EQ(nand::Result::kDone, nand::open("scrub")->read(3 * kBlock, 1, raw.data()));
        EXPECT_EQ('x', raw[0]) << "blocks 0 to 2 are bad";
        EXPECT_EQ(0, fota_flash_close(&flash));
    });
}

TEST(FotaFlash, SharesPartitionsAndRefusesTheFourth) {
    run([] {
        fota_flash flash[3], same, fourth;
        fota_flash_info info;
        EXPECT_EQ(-2, m2mb_fota_base_flash_get_info(nullptr, &info));
        EXPECT_EQ(-1, m2mb_fota_base_flash_open(&same, "none"));
        const char* const kNames[] = {"0:BACKUP", "ico", "apps"};
        for (int i = 0; i < 3; ++i) EXPECT_EQ(0, m2mb_fota_base_flash_open(&flash[i], kNames[i]));
        EXPECT_EQ(-1, m2mb_fota_base_flash_open(&fourth, "scrub"));
        EXPECT_EQ(0, m2mb_fota_base_flash_open(&same, "backup"));
        EXPECT_EQ(flash[0], same);
        EXPECT_NE(nullptr, fota_flash_dma_alloc(1)) << "one is left for a block that moves";
        EXPECT_EQ(nullptr, fota_flash_dma_alloc(1));

        fota_flash_get_info(same, &info);
        char page[kPage];
        const std::uint32_t end = info.usable_pages;
        EXPECT_EQ(0, m2mb_fota_base_flash_read_pages(same, end - 1, 1, page));
        EXPECT_EQ(-2, m2mb_fota_base_flash_read_pages(same, end - 1, 2, page));
        EXPECT_EQ(-2, m2mb_fota_base_flash_read_pages(same, 0xFFFFFFFF, 2, page));
        EXPECT_EQ(-2, m2mb_fota_base_flash_write_pages(same, 0, 0, page));
        EXPECT_EQ(-2, m2mb_fota_base_flash_write_pages(same, 0, 1, nullptr));
        EXPECT_EQ(-2, m2mb_fota_base_flash_erase_blocks(same, info.usable_blocks, 1));

        EXPECT_EQ(0, m2mb_fota_base_flash_close(&same));
        EXPECT_EQ(0, m2mb_fota_base_flash_read_pages(flash[0], 0, 1, page)) << "still open";
        fota_flash closed = flash[0];
        for (fota_flash& each : flash) EXPECT_EQ(0, m2mb_fota_base_flash_close(&each));
        EXPECT_EQ(-170000, m2mb_fota_base_flash_close(&closed));
    });
}

}  // namespace
