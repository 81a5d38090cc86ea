#include "m2m/fota/installer/installer.h"

#include <zlib.h>

#include <map>

#include "m2m/fota/installer/engine.h"
#include "m2m/fota/installer/testing.h"
#include "platform/bytes/testing.h"

namespace {

using namespace installer;
using namespace testing_delta;
using fota::DeltaOptions;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

enum Word { kSize = 1, kVersion, kScout, kFlags, kKinds, kBuffers = 9, kSectorSize, kRam };
enum { kFragments = 13, kOldOffset = 15, kNewSize = 18 };

// The one of docs/delta-format.md.
struct Example {
    Example() {
        for (std::uint16_t number = 0; number < 768; ++number) {
            const std::uint32_t crc = crc32(0, reinterpret_cast<const Bytef*>(&number), 2);
            before.append(reinterpret_cast<const char*>(&crc), 4);
        }
        after = before;
        ++after.insert(1500, "abc")[200];
    }
    MemoryDevice device(const std::string& other = "") const {
        MemoryDevice made(before, other.empty() ? delta : other, 1024, 8);
        made.ram_size = 0x20000;
        return made;
    }

    std::string before, after;
    const std::string delta = from_hex(
        "7d07842ec5000000016110000040100000000080000000000000000000000000"
        "0000000002000000000400000000020000000000010000000000000000000000"
        "00000000000c0000030c00000000000000000000000000000000000000000000"
        "00000000000c0000030c0000f3e305374f90b748000300000002000000100000"
        "002b0000006162630001020000000300c801ff130500ff240600080101010001"
        "01010104033ae26ef0910020682d21821bf24285f0277e7836e04ce418612114"
        "0402060001");
};

bool has(const MemoryDevice& device, const char* line) {
    return device.traced.find(line) != std::string::npos;
}

TEST(DeltaInstaller, TheExampleIsInstalledAndWrittenAsItStands) {
    const Example example;
    MemoryDevice device = example.device();
    ASSERT_EQ(kOk, device.run()) << device.traced;
    EXPECT_TRUE(device.holds(example.after + std::string(1021, '\xFF')));
    EXPECT_TRUE(std::ranges::adjacent_find(device.percentages, std::greater_equal()) ==
                device.percentages.end());
    EXPECT_GT(device.percentages.size(), 4u);
    EXPECT_EQ(100u, device.percentages.back());
    EXPECT_EQ(
        to_hex(example.delta),
        to_hex(fota::write_delta(example.before, example.after, 1024, 2,
                                 {.coding = DeltaOptions::kStored, .verify_unchanged = false})));
}

TEST(DeltaInstaller, EachOperationKnowsTheOldTheNewAndAHalfUpdatedImage) {
    const Update update({"plain"});
    std::vector<MemoryDevice> states(3, update.device());
    ASSERT_EQ(kOk, states[1].run());
    ASSERT_TRUE(states[2].run_until(50 + 28, false));
    constexpr Result kAny = 1;
    const std::map<std::uint32_t, std::vector<Result>> kResults = {
        {kVerifyOld, {kOk, kNotOldImage, kNotOldImage}},
        {kVerifySource, {kOk, kNotOldImage, kNotOldImage}},
        {kVerifyNew, {kNotNewImage, kOk, kNotNewImage}},
        {kDryRun, {kOk, kOk, kAny}},
        {kPlanOnly, {kOk, kOk, kOk}},
        {kUpdate, {kOk, kOk, kOk}},
    };
    for (const auto& [operation, results] : kResults) {
        for (std::size_t state = 0; state < states.size(); ++state) {
            SCOPED_TRACE(std::to_string(operation) + " on " + std::to_string(state));
            MemoryDevice device = states[state];
            const Result result = device.run(operation);
            EXPECT_TRUE(result == results[state] || results[state] == kAny) << result;
            EXPECT_EQ(operation == kUpdate && state != 1,
                      device.writes() != states[state].writes());
            EXPECT_EQ(operation == kUpdate || state == 1, device.holds(update.after));
        }
    }
    EXPECT_EQ(kOk, states[0].run(kUpdateWithoutScout));
    EXPECT_TRUE(states[0].holds(update.after));
}

TEST(DeltaInstaller, ARefusalComesBeforeTheFirstWrite) {
    const Example example;
    const auto word = [&](int number, std::uint32_t value) {
        return example.device(with_word(example.delta, number, value));
    };
    const auto byte = [&](int at, char value) {
        std::string delta = example.delta;
        delta[at] = value;
        fota::sign_delta(delta);
        return example.device(delta);
    };
    const auto device = [&](void (*change)(MemoryDevice&)) {
        MemoryDevice made = example.device();
        change(made);
        return made;
    };
    struct {
        MemoryDevice device;
        Result result;
        std::uint32_t operation = kUpdate;
    } cases[] = {
        {word(kVersion, 0x106100), kWrongVersion},
        {word(kVersion, 0x106100), kOk, kVerifyOld},
        {word(kScout, 1), kWrongScoutVersion},
        {word(kKinds, 1), kNoReverseUpdate},
        {word(kKinds, 0x80000), kUnsupportedPartition},
        {word(kFlags, 0), kWrongByteOrder},
        {word(kFlags, 0x80000001), kUnsupportedCompression},
        {word(kFlags, 0xA0000006), kFailSafeCompressed},
        {word(kFlags, 0x80000080), kBadFormat},  // marks, but no buffer for them
        {word(kBuffers, 10001), kTooManyBuffers},
        {word(kSectorSize, 0), kWrongBlockSize},
        {word(kSectorSize, 1536), kWrongBlockSize},
        {word(kSectorSize, 6144), kNoBackupSpace},
        {word(kRam, 0x20001), kNoRam},
        {word(kFragments, 2), kBadFragmentCount},
        {word(kOldOffset, 1024), kBadFormat},
        {word(kNewSize, 0), kOk},
        {byte(155, 2), kBadFormat},  // a sector outside the image
        {byte(156, 2), kBadFormat},  // one twice
        {byte(164, 1), kBadFormat},  // a marked record
        {byte(148, 6), kBadFormat},  // a run beyond the images
        {byte(145, 2), kBadFormat},  // more diff bytes than there are
        {byte(141, 1), kBadFormat},  // more segments than could be
        {device([](auto& it) { ++it.delta[140]; }), kCorruptDelta},
        {device([](auto& it) { it.ram_size = 65539; }), kCorruptDelta},
        {device([](auto& it) { it.backup_count = 1; }), kTooFewBackupBlocks},
        {device([](auto& it) { it.partition.start_address = 512; }), kStartUnaligned},
        {device([](auto& it) { it.partition.start_address = 5 * 1024; }), kBadFormat},
        {device([](auto& it) { it.partition.kind = kFileSystem; }), kNoSuchPartition},
        {device([](auto& it) { it.temporary_path = "/tmp"; }), kFailure},
        {device([](auto& it) { ++it.image.bytes[0]; }), kCorruptImage},
        {example.device(), kNoReverseUpdate, kReverseUpdate},
        {example.device(), kBadOperation, 7},
        {example.device(), kBadOperation, kCheckRun},
    };
    for (auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        EXPECT_EQ(each.result, each.device.run(each.operation)) << each.device.traced;
        EXPECT_EQ(0u, each.device.writes());
    }
}

TEST(DeltaInstaller, AByteThatNobodyHoldsIsFoundBeforeTheFirstWrite) {
    const Example example;
    std::string delta = example.delta;
    delta.replace(159, 4, from_hex("02 01 01"));  // buffer 0 is not filled at position 1
    --delta[129];
    MemoryDevice device = example.device(with_word(delta, kSize, delta.size()));
    EXPECT_EQ(kBadFormat, device.run());
    EXPECT_EQ(0u, device.writes());
}

TEST(DeltaInstaller, ABufferMayHoldAPartOfALaterSector) {
    const Example example;
    std::string delta = example.delta;
    // Buffer 1 holds the last three bytes of sector 2 from position 0 on, until a count of 0.
    delta.replace(163, 2, from_hex("00 02 03 fffd03 01  02 00  04"));
    delta[129] += 8;
    ++delta[142];
    MemoryDevice device = example.device(with_word(delta, kSize, delta.size()));
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(device.holds(example.after));
    EXPECT_EQ(to_hex(std::string(1021, '\xFF') + example.before.substr(3069)),
              to_hex(device.backups.bytes.substr(1024, 1024)));
}

TEST(DeltaInstaller, AnyByteOfTheExampleMayBeHostile) { change_each_byte(Example().device(), 1); }

const Case kCoded = {"all",
                     3,
                     300,
                     {.coding = DeltaOptions::kIndexed,
                      .marks = true,
                      .internal_buffers = 1,
                      .section_starts = {2},
                      .excluded = {{5000, 100}}},
                     4};

// With EVERY_CUT in the environment no byte is left out.
TEST(DeltaInstaller, SoMayThoseOfCodedStreams) {
    change_each_byte(Update(kCoded).device(), std::getenv("EVERY_CUT") != nullptr ? 1 : 29);
}

TEST(DeltaInstaller, MutatedDeltasComeToAnEnd) {
    mutate_delta(Example().device());
    mutate_delta(Update(kCoded).device(), 200);
}

TEST(DeltaInstaller, ASmallChangeCostsOneSectorAndOneBuffer) {
    const std::string before = random_bytes(16 * 4096, 1);
    std::string after = before;
    ++after[5000], ++after[50000];
    MemoryDevice device(before, fota::write_delta(before, after, 4096, 4));
    EXPECT_LT(device.delta.size(), 400u);
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(device.holds(after));
    EXPECT_EQ(2u, device.image.blocks_written);
    EXPECT_EQ(device.backup_count + 2, device.backups.blocks_written);
    EXPECT_EQ(before.size() + 2 * 4096, device.image.bytes_read);

    MemoryDevice other(before, device.delta);
    ++other.image.bytes[30000];
    EXPECT_EQ(kCorruptImage, other.run());
    EXPECT_TRUE(has(other, "Kivra: Error in position 0x7000, sector number 0x7"));
}

TEST(DeltaInstaller, OnlyADryRunNeedsItsBuffersInRam) {
    const Update update({"large", 2, 0, {.coding = DeltaOptions::kStored}, 4, 5 * 4096});
    MemoryDevice device = update.device();
    device.ram_size = 40000;
    const auto run = [&](std::uint32_t operation) {
        const kv_device_data data = device.data(operation);
        return kv_image_update_start(data.device, 0, {data.ram, data.ram_size},
                                     {data.backup_blocks, data.backup_count}, operation);
    };
    EXPECT_EQ(kNoRamForDryRun, run(kDryRun));
    EXPECT_EQ(kOk, run(kUpdate));
    EXPECT_TRUE(device.holds(update.after));
}

TEST(DeltaInstaller, AWrongSectorIsFoundByADryRunOrWhenItIsTheFirst) {
    const Example example;
    std::string delta = example.delta;
    delta[133] = 'x';
    fota::sign_delta(delta);
    EXPECT_EQ(kNotNewImage, example.device(delta).run(kDryRun));

    delta = example.delta;
    ++delta[189];  // the signature of the new sector 3
    fota::sign_delta(delta);
    MemoryDevice device = example.device(delta);
    EXPECT_EQ(kNotNewImage, device.run());
    EXPECT_EQ(0u, device.image.blocks_written);
}

TEST(DeltaInstaller, WithoutBackupsTheExcludedHeadAndTailStay) {
    const std::string before = random_bytes(4 * 4096, 1);
    std::string after = random_bytes(4 * 4096, 2);
    MemoryDevice device(before, fota::write_delta(before, after, 4096, 0,
                                                  {.marks = true,
                                                   .excluded = {{0, 5000}, {16000, 384}},
                                                   .delta_flags = kNoBackups}));
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(
        device.holds(before.substr(0, 5000) + after.substr(5000, 11000) + before.substr(16000)));
    EXPECT_EQ(3u, device.image.blocks_written);
}

TEST(DeltaInstaller, MarksAndInternalBuffersLeaveWhatTheyShould) {
    const Update update({"marks", 2, -100, {.marks = true, .section_starts = {4}}});
    MemoryDevice device = update.device();
    ASSERT_EQ(kOk, device.run());
    EXPECT_EQ("4b564c540100", to_hex(device.backups.bytes.substr(2 * 4096 - 6, 6)));
    EXPECT_TRUE(device.holds(update.after + update.before.substr(update.after.size())));

    const Update internal({"internal", 0, 0, {.internal_buffers = 1}});
    device = internal.device();
    device.image.bytes[8 * 4096] = device.image.bytes[9 * 4096] = 'x';
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(device.holds(internal.after + std::string(1500 + 4096, '\xFF') + 'x'));
}

TEST(DeltaInstaller, ADamagedSectionIsNotTakenForFinished) {
    const Update update({"marks", 2, 0, {.marks = true, .section_starts = {4}}});
    MemoryDevice device = update.device();
    ASSERT_EQ(kOk, device.run());
    ++device.image.bytes[5000];
    EXPECT_EQ(kCorruptImage, device.run());
    device.backups.bytes.assign(device.backups.bytes.size(), '\xFF');
    EXPECT_EQ(kNoBackupMark, device.run());
}

TEST(DeltaInstaller, ADeltaMaySwitchEveryTraceOn) {
    const Update update({"traced", 2, 0, {.run_flags = 0x2BFE000, .delta_flags = 0x1C00}});
    MemoryDevice device = update.device();
    ASSERT_TRUE(device.run_until(50 + 18, true));
    ASSERT_EQ(kOk, device.run());
    EXPECT_TRUE(device.holds(update.after));
    for (const char* line :
         {"End of check_memory with succsess", "WatchDog option 3 is set\n",
          "Kivra: Starting update. version: 10.6.2.1\n", "bckbuffer <0x00000000, 0x00001000, ",
          "Read from source (check memory corruption) - address 0x0000000000001000, size 0x1014",
          "Kivra: Post-write to target check", "Kivra: signature failure for pos",
          "Kivra: Write to backup", "Kivra: Read from backup",
          "Kivra: Updating delta 1 out of 1"}) {
        EXPECT_TRUE(has(device, line)) << line;
    }
}

TEST(DeltaInstaller, TheBuffersMayLiveInAFile) {
    struct OneFile : FileDevice {
        std::string path, bytes;
        Result open(Path name, Access, FileHandle* file) override {
            return path = name, *file = 3, kOk;
        }
        Result close(FileHandle) override { return kOk; }
        Result sync(FileHandle) override { return kOk; }
        Result remove(Path) override { return bytes.clear(), kOk; }
        Result read(FileHandle, std::uint64_t at, void* out, std::uint32_t size) override {
            return bytes.copy(static_cast<char*>(out), size, at) == size ? kOk : kFailure;
        }
        Result write(FileHandle, std::uint64_t at, const void* data, std::uint32_t size) override {
            return bytes.replace(at, size, static_cast<const char*>(data), size), kOk;
        }
    } file;
    const Update update({"plain"});
    MemoryDevice device = update.device();
    device.files = &file;
    device.temporary_path = "/spool";
    while (device.run_until(8, false)) ASSERT_NE("", file.bytes);
    EXPECT_TRUE(device.holds(update.after));
    EXPECT_EQ("/spool/fw_backup", file.path);
    EXPECT_EQ(0u, file.bytes.size() + device.backups.blocks_written);
}

TEST(DeltaInstaller, QuestionsAreAnswered) {
    const Update update({"two", 3, 50, {.section_starts = {2}, .excluded = {{8000, 192}}}});
    MemoryDevice memory = update.device();
    kv_device_data data = memory.data(kDump);
    const Device& device = data.device;
    std::uint32_t first = 0, second = 0;
    bool is_reverse = true;
    EXPECT_EQ(0, kv_delta_old_size(device, &first) | kv_delta_new_size(device, &second));
    EXPECT_EQ(std::pair(31268u, 31318u), std::pair(first, second));
    EXPECT_EQ(0, kv_section_buffers_get(device, &first, &second));
    EXPECT_EQ(std::pair(3u, 4096u), std::pair(first, second));
    EXPECT_FALSE(kv_delta_is_reverse(device, &is_reverse) || is_reverse);
    EXPECT_EQ(kv_upi_version(), kv_delta_version(device, {}));
    EXPECT_EQ(kv_scout_version(), kv_delta_scout_version(device, {}));

    kv_section_report sections[2];
    EXPECT_EQ(kBadParameter, kv_report_sections(data, {sections, 1}));
    ASSERT_EQ(2u, kv_report_sections(data, sections));
    EXPECT_EQ((kv_section_report{0, 8000, 0, 8000, sections[0].ram_size}), sections[0]);
    EXPECT_EQ((kv_section_report{8192, 23076, 8192, 23126, sections[1].ram_size}), sections[1]);

    EXPECT_STREQ("a/b", kv_path_join(&data, "a", "b"));
    EXPECT_STREQ("a/b", kv_path_join(&data, "a", "/b"));
    EXPECT_STREQ("b", kv_path_join(&data, nullptr, "b"));
    EXPECT_STREQ("/t/a", kv_backup_folder_first("/t"));

    data.ram = nullptr;
    EXPECT_EQ(kOk, kv_ram_size_required(&first, &data));
    EXPECT_EQ(memory.ram_size, first);
    EXPECT_TRUE(has(memory, "Kivra: Delta Info: dwNumOfFrags - 2\n"));

    char name[7];
    EXPECT_EQ(kFailure, kv_delta_partition_name_get(device, name));
    memory.delta = with_word(with_word(std::string(100, 0), kSize, 100), kKinds, kFileTree) +
                   with_word(std::string(48, 0), kKinds, kLastPart) +
                   from_hex("01000000 06000000") + "system";
    EXPECT_EQ(kFailure, kv_delta_partition_name_get(device, {name, 6}));
    EXPECT_EQ(kOk, kv_delta_partition_name_get(device, name));
    EXPECT_STREQ("system", name);

    memory.delta = "short";
    EXPECT_EQ(1, kv_delta_old_size(device, &first));
    EXPECT_EQ(0u, kv_delta_version(device, {}));
}

}  // namespace
