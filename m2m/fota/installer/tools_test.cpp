// The installer's small tools: arena, signature, streams, and the branch filter.
#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/checks.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/fixup.h"
#include "m2m/fota/installer/signature.h"
#include "m2m/fota/installer/testing.h"
#include "platform/bytes/testing.h"

namespace {

using namespace installer;
using namespace testing_delta;
using fota::FixupRegion;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

Bytes bytes_of(std::string& text) {
    return {reinterpret_cast<std::uint8_t*>(text.data()), text.size()};
}

class DeltaTools : public testing::Test {
  protected:
    DeltaTools() {
        device.ram_size = 0x20000;
        data = device.data(kUpdate);
        vcmG = {};
        vcmG.device = data.device;
        mal_create(data.ram, data.ram_size);
    }
    Stream stream_of(const std::string& hex, StreamPlace::Form form = StreamPlace::kStored) {
        device.delta = from_hex(hex);
        Stream stream;
        static_cast<void>(stream.open({0, device.delta.size(), form}));
        return stream;
    }

    MemoryDevice device{"", std::string(100, 0)};
    kv_device_data data;
};

TEST_F(DeltaTools, TheArenaHandsOutFromBothEnds) {
    alignas(8) std::uint8_t window[48], fixed[8];
    mal_create(window + 1, 46);
    EXPECT_EQ(window + 8, mal_allocate(5));
    EXPECT_EQ(window + 32, mal_allocate_from_end(1));
    EXPECT_EQ(nullptr, mal_allocate(17));
    EXPECT_EQ(kNoRam, vcmG.last_error);
    EXPECT_EQ("Kivra: mal_allocate, Not enough memory, missing 8 [Error 0x8000001e]\n",
              device.traced);
    EXPECT_EQ(window + 16, mal_allocate(0));
    EXPECT_EQ(0, mal_set_free_start(window + 33));
    mal_free_start(window + 17);
    set_fixed_region(fixed);
    EXPECT_EQ(fixed, kv_arena_alloc_fixed(3));
    EXPECT_EQ(window + 24, kv_arena_alloc_fixed(3));
    mal_free_all();
    EXPECT_EQ(32u, free_memory().size());
}

TEST_F(DeltaTools, SignaturesAreTheStandardOnesAndChain) {
    std::string digits = "123456789", long_text(8193, 'x');
    for (const auto& [selector, value] : {std::pair{0x8000, 0xE3069283}, {0, 0xCBF43926}}) {
        kv_crc_select(selector);
        EXPECT_EQ(value,
                  kv_signature(bytes_of(digits).subspan(4), kv_crc(bytes_of(digits).first(4))));
    }
    vcmG.delta_flags = kKickWhileSigning;
    kv_crc(bytes_of(long_text));
    EXPECT_EQ(2u, device.kicks);
}

TEST_F(DeltaTools, NumbersAreReadAsTheyAreWritten) {
    Stream in = stream_of(
        "fe ffff00 ffffff70110100  03 04 ffffffffffffff 00000080  3412 ffff78563412"
        "05000000 04000000 ffffffff 0100000002000000");
    for (const std::uint32_t value : {254, 255, 70000}) EXPECT_EQ(value, in.u());
    for (const std::int32_t value : {-2, 2, INT32_MIN}) EXPECT_EQ(value, in.z());
    for (const std::uint32_t value : {0x1234, 0x12345678}) EXPECT_EQ(value, in.w());
    for (const std::int64_t value : {-2ll, 2ll, 0x200000001}) EXPECT_EQ(value, in.z64());
    EXPECT_TRUE(ok());
    EXPECT_EQ(0, in.u8());
    EXPECT_EQ(kBadFormat, vcmG.last_error);
}

TEST_F(DeltaTools, AStreamIsCodedFromTwentyBytesOn) {
    EXPECT_EQ(0xE1, stream_of("e1" + std::string(36, '0'), StreamPlace::kLzma).u8());
    // 5000 times "a", from other encoders than the writer's.
    const char* const lzma =
        "5d0010000088130000000000000030effbbffea3b15ee5f83fb2aa2655f868704170150f8dfd1e35"
        "d09080dffffd841000";
    const char* const indexed =
        "8813000016000b00edc1010d000000c2a0acef5fc21e0e28000000e0dd004b4c1c05a360140c3400"
        "00";
    for (const auto& [hex, form] :
         {std::pair{lzma, StreamPlace::kLzma}, {indexed, StreamPlace::kIndexed}}) {
        Stream in = stream_of(hex, form);
        std::string text(5000, 0);
        EXPECT_TRUE(in.read(bytes_of(text)));
        in.seek(10);
        EXPECT_TRUE(in.add_to(bytes_of(text).first(1)));
        EXPECT_EQ("\xC2" + std::string(4999, 'a'), text);
    }
    std::span<const std::uint8_t> unpacked;
    stream_of(lzma);
    EXPECT_EQ(kOk,
              kv_stream_to_ram(data.device, 0, device.delta.size(), {data.ram, 30000}, &unpacked));
    EXPECT_EQ(5000, std::ranges::count(unpacked, 'a'));
    EXPECT_EQ(kNoRam,
              kv_stream_to_ram(data.device, 0, device.delta.size(), {data.ram, 18000}, &unpacked));
    EXPECT_TRUE(device.traced.ends_with("Kivra: Not enough RAM for decompressZ\n"));
    EXPECT_EQ(kBadFormat, kv_stream_to_ram(data.device, 0, 25, {data.ram, 30000}, &unpacked));
    device.delta[0] = 225;
    EXPECT_EQ(kBadFormat, kv_stream_to_ram(data.device, 0, 25, {data.ram, 30000}, &unpacked));
}

TEST_F(DeltaTools, AShortHeaderHasDefaults) {
    std::string bytes = from_hex("07000000 f0ffffff 01611000 00000000") + std::string(100, 'x');
    Header header;
    ASSERT_TRUE(decode_header(bytes_of(bytes).first<Header::kSize>(), &header));
    EXPECT_EQ(std::tuple(16u, 0u, 0x10000u, 28u),
              std::tuple(header.delta_size, header.newSize, header.sector_size, header.length));
}

TEST_F(DeltaTools, TheRamTestFillsTheFreeMemory) {
    kv_delta_header header{};
    header.ver = kProtocolVersion;
    header.scout_ver = kScoutVersion;
    vcmG.run_flags = kNoProgress;
    EXPECT_TRUE(kv_check_versions(header, true, kUpdate));
    EXPECT_EQ(1234u, word_at({data.ram + data.ram_size - 4, data.ram + data.ram_size}, 0));
}

TEST_F(DeltaTools, WithoutAFileDeviceOnlyAnEmptyReadSucceeds) {
    FileHandle file = 5;
    vcmG.run_flags = kTraceFiles;
    EXPECT_EQ(kFailure, KV_OpenFile("/a", Access::kRead, &file));
    EXPECT_EQ(kNoFile, file);
    EXPECT_EQ(kOk, KV_ReadFile(file, 0, {}));
    EXPECT_EQ(kFailure, KV_DeleteFile("/a"));
    EXPECT_EQ(std::string::npos, device.traced.find("KV_DeleteFile"));
}

// Bytes at 0x100 move on by 0x10; those from 0x200 to 0x300 by 0x50, and those below 0x80 stay.
TEST_F(DeltaTools, BranchesReachTheirMovedTargets) {
    const struct {
        const char *kind, *before, *after;
    } kCases[] = {
        {"01", "40020000", "40020000"},
        {"11", "40020000 00030000", "f0010000 00030000"},
        {"41", "00f07ef8", "00f09ef8"},                    // BL 0x200
        {"41", "fff77eff", "fff776ff"},                    // BL 0
        {"41", "00f000f8 00000000", "00f000f8 00000000"},  // into its own range
        {"51", "3e0000eb", "4e0000eb"},
        {"51", "3e0000fb", "4e0000fb"},                    // BLX 0x202
        {"51", "f8009fe5 0c011fe5", "38019fe5 1c011fe5"},  // LDR from 0x200 and from 0
        {"61", "e8ff000000 0f84f9000000", "e83f010000 0f8439010000"},
        {"61", "00e8ff0000", "00e8ff0000"},
    };
    for (const auto& [kind, before, after] : kCases) {
        Stream in = stream_of(std::string(kind) +
                              "00 00000000  0200 1a000000 0100 abcd"
                              "00000000 50000000  00000000 00020000  80000000 00030000"
                              "00040000 00000000 00040000");
        Fixups fixups;
        ASSERT_TRUE(fixups.kv_fixup_tables_load(in));
        std::string bytes = from_hex(before);
        fixups.kv_branch_fixup(bytes_of(bytes), 0x100, 0x10);
        EXPECT_EQ(to_hex(from_hex(after)), to_hex(bytes)) << kind << ' ' << before;
    }
}

TEST(DeltaFixups, WriterAndInstallerAgreeOnEveryKind) {
    for (const auto kind :
         {FixupRegion::kPointers, FixupRegion::kThumb, FixupRegion::kArm, FixupRegion::kX86}) {
        // Every 64 bytes something refers to 0x3000, which moves on by 8.
        const auto image = [&](std::uint32_t target) {
            std::string bytes = random_bytes(0x4000, 1);
            for (std::uint32_t at = 32; at < 0x2000; at += 64) {
                const std::uint32_t far = target - at - 4;
                const std::uint32_t word = kind == FixupRegion::kPointers ? target
                                           : kind == FixupRegion::kArm ? 0xEB000000 | (far - 4) >> 2
                                           : kind == FixupRegion::kX86
                                               ? far + 4
                                               : 0xF800F000 | far >> 12 | (far & 0xFFE) << 15;
                bytes[at - 1] = '\xE8';
                std::memcpy(&bytes[at], &word, 4);
            }
            return bytes.insert(0x2800, target - 0x3000, 'n');
        };
        const std::string before = image(0x3000), after = image(0x3008);
        fota::DeltaOptions options{.coding = fota::DeltaOptions::kStored};
        const std::size_t plain_size = fota::write_delta(before, after, 4096, 2, options).size();
        options.fixups = {
            {kind, 0, 0x2000, {{kind == FixupRegion::kPointers ? -8 : 8, 0x2F00, 0x3100}}}};
        MemoryDevice device(before, fota::write_delta(before, after, 4096, 2, options));
        EXPECT_EQ(kOk, device.run());
        EXPECT_TRUE(device.holds(after)) << int{kind};
        EXPECT_LT(device.delta.size() + 200, plain_size) << int{kind};
    }
}

}  // namespace
