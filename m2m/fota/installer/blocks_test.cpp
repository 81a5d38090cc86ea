/*
 * Tests deltas between images with deflated blocks, from the parsing of the table up to whole runs
 * on a `MemoryDevice`. `device_for` writes a delta for two `BlockImage`s and puts it on a device
 * that holds the old one. The table test instead feeds hand-written bytes to `BlockTable::load`
 * and lists the pieces it yields. Two tests depend on outside tools: one pins the output of the
 * zlib in use, one runs `zopfli` in a shell.
 */
#include "m2m/fota/installer/blocks.h"

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/testing.h"
#include "m2m/fota/package/sha256.h"
#include "platform/bytes/testing.h"
#include "platform/testing/host.h"

namespace {

using namespace installer;
using namespace testing_delta;
using fota::delta::deflated;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

MemoryDevice device_for(const BlockImage& before, const BlockImage& after,
                        fota::DeltaOptions::Coding coding = fota::DeltaOptions::kIndexed) {
    return {before.bytes,
            fota::write_delta(
                before.bytes, after.bytes, 4096, 4,
                {.coding = coding, .old_blocks = before.blocks, .new_blocks = after.blocks})};
}

// An installer deflates new blocks again and needs the same bytes as the writer of the delta. A
// zlib with other output fails here first, which helps to explain failures in the other tests.
TEST(DeltaBlocks, ThisZlibDeflatesAsTheOneThatWasTested) {
    const std::string stored = deflated(random_text(50000, 1), 6);
    const fota::Digest digest = fota::sha256(stored.data(), stored.size());
    EXPECT_EQ("d6f5ac8c928e6a78b0dd59cea5d905197ae1530325d9b52132cc03c549439407",
              to_hex(std::string(digest.begin(), digest.end())));
}

TEST(DeltaBlocks, TheDeltaIsAsSmallAsTheChangeInside) {
    const Update update(cases().back());
    // The same images without their block lists need a delta more than eight times as large.
    EXPECT_LT(update.delta.size() * 8,
              fota::write_delta(update.before, update.after, 4096, 4).size());
    EXPECT_EQ(kOk, update.device().run(kDryRun));
}

TEST(DeltaBlocks, WhatZlibCannotMakeStaysClosedOrIsPatched) {
    // The process id keeps test runs in parallel from using each other's files.
    const std::string path =
        std::filesystem::temp_directory_path() / ("text." + std::to_string(::getpid()));
    const auto by_zopfli = [&](const std::string& text) {
        testing_host::write_file(path, text);
        testing_host::shell("zopfli --deflate " + path);
        const std::string stored = testing_host::read_file(path + ".deflate");
        std::filesystem::remove(path);
        std::filesystem::remove(path + ".deflate");
        return stored;
    };
    const std::string text = random_text(9000, 1), other = random_text(9000, 2);
    BlockImage before, after;
    before.add(by_zopfli(text));
    after.add(by_zopfli("new" + text));
    before.add(deflated(other, 6));
    std::string padded = deflated("new" + other, 6);
    // The top bit of the last byte has to be clear padding, or setting it would change nothing.
    // Inflating ignores it, but deflating again gives a zero there, so the block needs a patch.
    ASSERT_EQ(0, padded.back() & 0x80);
    padded.back() |= 0x80;  // a bit behind its end
    after.add(padded);

    MemoryDevice device = device_for(before, after);
    // Leaves 700 bytes beyond the length of the first new block for all the rest, the second block
    // included.
    EXPECT_LT(device.delta.size(), after.blocks[0].length + 700);
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(device.holds(after.bytes));
}

TEST(DeltaBlocks, TablesAreReadAsTheyAreWritten) {
    MemoryDevice device("", std::string(100, 0));
    device.ram_size = 0x20000;
    const kv_device_data data = device.data(kUpdate);
    const auto pieces_of = [&](const char* hex) {
        // An error from an earlier table would stay in `vcmG` and make the next one fail as well.
        vcmG = {};
        mal_create(data.ram, data.ram_size);
        const std::string bytes = from_hex(hex);
        Stream in;
        in.open({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
        BlockTable table(500);
        if (!table.load(in, false) || in.left() != 0) return std::string("refused");
        std::string text;
        table.each_piece(&Block::stored, {0, 500}, [&](Range piece, const Block* block) {
            // Each piece shows its end in the open form, with a `z` in front if it is a block.
            text +=
                (block != nullptr ? " z" : " ") + std::to_string(table.open_of(piece, block).end);
            return true;
        });
        return text;
    };
    // A gap of 100, then 300 stored bytes that open to 1000: the block ends at 1100, and the last
    // 100 bytes of the image at 1200.
    EXPECT_EQ(" 100 z1100 1200",
              pieces_of("0100 ffffff7f  0606 64000000 e8030080 2c010000  00000000"));
    // Chunks of 200: 50 bytes, one that is left plain, and the remaining 50 for 100 plain ones.
    EXPECT_EQ(
        " 100 z300 500 z600 700",
        pieces_of("0100 c8000000  0606 64000000 f4010000 2c010000  3200 c800  0102  00000000"));
    // A gap of 201 and 300 stored bytes end at 501, one behind the image.
    EXPECT_EQ("refused", pieces_of("0100 ffffff7f  0606 c9000000 e8030080 2c010000  00000000"));
    // Chunks of size 0 could not cover anything.
    EXPECT_EQ("refused", pieces_of("0100 00000000  0606 64000000 e8030000 2c010000  00000000"));
    // Level 11 is above the highest of zlib, 9.
    EXPECT_EQ("refused", pieces_of("0100 ffffff7f  0b06 64000000 e8030080 2c010000  00000000"));
}

TEST(DeltaBlocks, AnyByteMayBeHostile) {
    BlockImage before, after;
    before.add(deflated(random_text(600, 1), 1));
    after.add(deflated("new" + random_text(600, 1), 1));
    const MemoryDevice prepared = device_for(before, after, fota::DeltaOptions::kStored);
    change_each_byte(prepared, 1);
    mutate_delta(prepared);

    // The new block's level becomes 0, so it gives more bytes; the old one is said to have one
    // more.
    for (const auto& [at, change] : {std::pair{140, -1}, {169, 1}}) {
        MemoryDevice device = prepared;
        device.delta[at] += change;
        // Signed anew, so that the run gets past the signature check and meets the changed field
        // itself.
        fota::sign_delta(device.delta);
        EXPECT_EQ(kBadBlock, device.run());
        EXPECT_EQ(0u, device.image.blocks_written);
    }
}

}  // namespace
