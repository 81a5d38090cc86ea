// File trees, on a folder of the host. With EVERY_CUT in the environment all pairs of cuts are
// made.
#include <filesystem>
#include <map>
#include <sstream>

#include "m2m/fota/installer/testing.h"
#include "m2m/fota/installer/testing/folder_device.h"
#include "m2m/fota/installer/testing/tree_writer.h"
#include "m2m/fota/installer/workers.h"
#include "platform/testing/host.h"

namespace {

using namespace installer;
using namespace testing_delta;
using fota::delta::deflated;
namespace fs = std::filesystem;

const bool kIsThorough = std::getenv("EVERY_CUT") != nullptr;

// The trees "a" and "b", and the device with "tree", a copy of the first.
class DeltaTree : public testing::Test {
  protected:
    ~DeltaTree() override { fs::remove_all(folder); }

    void put(const std::string& name, const std::string& before, const std::string& after) {
        if (before != kNone) testing_host::write_file(folder / "a" / name, before);
        if (after != kNone) testing_host::write_file(folder / "b" / name, after);
    }

    void make_smallest() {
        const std::string bytes = random_bytes(1800, 1);
        put("changed", bytes, "new" + bytes);
        put("gone", "old", kNone);
        put("new", kNone, "fresh");
    }

    void make_ten_files() {
        make_smallest();
        const std::string bytes = random_bytes(3000, 2), text = random_text(4000, 3);
        std::string patched = bytes;
        ++patched[5], ++patched[2000];
        put("bin/patched", bytes, patched);
        put("bin/turned", bytes, bytes.substr(1700) + bytes.substr(100, 1200));
        put("bin/cut", text, text.substr(0, 1000));
        put("packed", deflated(text, 6), deflated("word" + text, 6));
        put("old/moved", "travels", kNone);
        put("fresh/deep/moved", kNone, "travels");
        put("was_file", "x", kNone);
        put("was_file/text", kNone, text);
        put("was_folder/f", "y", kNone);
        put("was_folder", kNone, "");
        put("old/renamed", text + "1", kNone);
        put("bin/renamed", kNone, "2" + text);
        fs::create_symlink("gone", folder / "a/link");
        fs::create_symlink("../elsewhere", folder / "b/link");
        fs::permissions(folder / "a/bin/turned", fs::perms{0755});
        fs::permissions(folder / "b/bin/turned", fs::perms{0755});
        fs::permissions(folder / "b/bin/patched", fs::perms{0700});
        options.deflated = {"packed"};
        options.renamed = {{"bin/renamed", "old/renamed"}};
    }

    void make_three_files() {
        const std::string text = random_text(700, 1);
        put("f", text, text.substr(300) + "x" + text.substr(0, 290));
        put("z", deflated(text.substr(0, 200), 6), deflated("y" + text.substr(0, 200), 6));
        put("n", kNone, "fresh");
        options = {.chunk_size = 128, .stores_bodies = true, .deflated = {"z"}};
        files.room = 50;
        write();
    }

    void write() {
        memory.delta = write_tree_delta(folder / "a", folder / "b", options);
        reset();
    }
    void reset(const char* from = "a") {
        fs::remove_all(folder / "device");
        fs::create_directories(folder / "device/temp");
        fs::copy(folder / from, tree,
                 fs::copy_options::recursive | fs::copy_options::copy_symlinks);
        files.changes = 0;
    }

    kv_device_data data(std::uint32_t operation) {
        memory.ram_size =
            word_at(memory.delta, 44) + (word_at(memory.delta, 56) % 0x10000 + 1) * 0x10000;
        memory.files = &files;
        memory.temporary_path = "/temp";
        memory.partition = {.name = "system", .source_root = "/tree", .kind = kFileSystem};
        memory.traced.clear();
        const kv_device_data all = memory.data(operation);
        files.for_workers = all.device;
        return all;
    }
    Result run(std::uint32_t operation = kUpdate) {
        kv_device_data all = data(operation);
        return kv_installer_start(&all);
    }
    Result call(std::uint32_t operation, const kv_fs_options& how, const char* to = "/tree") {
        const kv_device_data all = data(operation);
        return kv_fs_update(all.device, {"/tree", to, "/temp/a"}, {all.ram, all.ram_size},
                            operation, how);
    }
    bool run_until(unsigned cut) {
        files.cut_at(cut);
        const Result result = run();
        const bool was_cut = files.is_off;
        files.cut_at(0);
        EXPECT_TRUE(was_cut || result == kOk) << std::hex << result << memory.traced;
        return was_cut;
    }

    // Each entry's name, kind, mode and content.
    static std::map<std::string, std::string> contents(const fs::path& root) {
        std::map<std::string, std::string> all;
        for (const auto& entry : fs::recursive_directory_iterator(root)) {
            const fs::file_status status = entry.symlink_status();
            std::string& text = all[entry.path().lexically_relative(root)];
            text = std::to_string(static_cast<int>(status.permissions())) + ' ';
            if (fs::is_symlink(status)) text += "-> " + fs::read_symlink(entry).string();
            if (fs::is_regular_file(status)) text += "= " + testing_host::read_file(entry);
        }
        return all;
    }
    bool is(const char* name) const { return contents(tree) == contents(folder / name); }
    std::string file(const char* name) const { return testing_host::read_file(tree / name); }

    void cut_everywhere(unsigned first_cut = 0) {
        for (unsigned cut = 1; !HasFailure(); ++cut) {
            SCOPED_TRACE(std::to_string(first_cut) + ", " + std::to_string(cut));
            reset();
            if (first_cut != 0) run_until(first_cut);
            const bool was_cut = run_until(cut);
            if (was_cut) run_until(0);
            EXPECT_TRUE(is("b"));
            if (!was_cut) return;
        }
    }

    static fs::path new_folder() {
        std::string path = "/dev/shm/tree.XXXXXX";
        return ::mkdtemp(path.data());
    }

    const std::string kNone = "(none)";
    const fs::path folder = new_folder(), tree = folder / "device/tree";
    TreeOptions options;
    FolderDevice files{folder / "device"};
    MemoryDevice memory{"", std::string(100, 0)};
};

TEST_F(DeltaTree, ACopyOfTheOldTreeBecomesTheNewOne) {
    make_ten_files();
    for (const bool other_forms : {false, true}) {
        options.stores_bodies = options.uses_castagnoli = other_forms;
        options.run_flags = other_forms ? 0x1200000 : 0;
        write();
        EXPECT_EQ(kOk, run(kVerifyOld));
        EXPECT_EQ(kNotNewImage, run(kVerifyNew));
        EXPECT_EQ(kOk, run(kDryRun));
        EXPECT_EQ(kOk, run(kCheckRun));
        ASSERT_TRUE(is("a"));

        memory.percentages.clear();
        ASSERT_EQ(kOk, run()) << memory.traced;
        EXPECT_TRUE(is("b") && fs::is_empty(folder / "device/temp"));
        EXPECT_EQ(100u, memory.percentages.back());
        EXPECT_EQ(0, std::system(("diff -r --no-dereference " + tree.string() + ' ' +
                                  (folder / "b").string())
                                     .c_str()));
        EXPECT_EQ(kNotOldImage, run(kVerifyOld));
        EXPECT_EQ(kOk, run(kVerifyNew));
        EXPECT_EQ(kOk, run());
        EXPECT_TRUE(is("b"));
    }
    reset();
    testing_host::write_file(tree / "bin/cut", "other");
    EXPECT_EQ(kNotOldImage, run());
    EXPECT_EQ("old", file("gone"));

    kv_device_data all = data(kUpdate);
    all.device.files = nullptr;  // as on the module
    EXPECT_EQ(kFailure, kv_installer_start(&all));
    all.temporary_path = nullptr;
    EXPECT_EQ(kBadParameter, kv_installer_start(&all));
}

TEST_F(DeltaTree, AfterACutAtAnyCall) {
    make_ten_files();
    write();
    cut_everywhere();
}

TEST_F(DeltaTree, AlsoWithoutRoomBesideTheFiles) {
    make_ten_files();
    fs::remove(folder / "b/was_file/text");
    files.room = 100;
    write();
    cut_everywhere();
    EXPECT_GT(files.largest_temporary, 4 * options.chunk_size);
}

TEST_F(DeltaTree, AfterPairsOfCuts) {
    make_smallest();
    write();
    for (const int room : {100, 10000}) {
        files.room = room;
        for (unsigned cut = 1; reset(), run_until(cut) && !HasFailure();
             cut += kIsThorough ? 1 : 6) {
            cut_everywhere(cut);
        }
    }
}

TEST_F(DeltaTree, AListingNamesEachActionAndChangesNothing) {
    make_smallest();
    put("old/moved", "travels", kNone);
    put("fresh/moved", kNone, "travels");
    fs::create_symlink("gone", folder / "a/link");
    fs::create_symlink("new", folder / "b/link");
    write();
    ASSERT_EQ(kOk, run(kDump));
    EXPECT_EQ(0u, files.changes);
    std::string beginnings;
    std::istringstream lines(memory.traced.substr(memory.traced.find("del link")));
    for (std::string line; std::getline(lines, line);) {
        beginnings += line.substr(0, std::min(line.find(" attr"), line.find(','))) + '|';
    }
    EXPECT_EQ(
        "del link: link|del file: gone|mkdir: fresh|copy old/moved -> fresh/moved|"
        "update changed -> changed|rmdir old|symlink link -> new|install new|",
        beginnings);
}

TEST_F(DeltaTree, ABackgroundUpdateStopsWhereThereIsNoRoom) {
    make_ten_files();
    write();
    EXPECT_EQ(kGeneralFailure, call(kFinishBackground, {}));
    files.workers = 2;
    EXPECT_EQ(kBadOperation, call(kFinishBackground, {}));

    files.room = 2000;
    ASSERT_EQ(kOk, call(kUpdate, {.mode = kv_fs_options::kBackground}));
    const std::string record = testing_host::read_file(folder / "device/temp/a/backup");
    ASSERT_EQ(28u, record.size());
    EXPECT_EQ(word_at(memory.delta, 0), word_at(record, 0));
    EXPECT_EQ(std::pair(1u, 1u), std::pair(word_at(record, 12), word_at(record, 16)));
    EXPECT_EQ(1000u, file("bin/cut").size());
    EXPECT_EQ(random_bytes(3000, 2), file("bin/patched"));

    EXPECT_EQ(kNoRoom, call(kFinishBackground, {}));
    files.room = 100000;
    ASSERT_EQ(kOk, call(kFinishBackground, {})) << memory.traced;
    EXPECT_TRUE(is("b"));
}

TEST_F(DeltaTree, WorkersMakeTheFiles) {
    make_ten_files();
    options.callback_after = 1;
    write();
    files.workers = 33;
    EXPECT_EQ(kGeneralFailure, run());
    files.workers = 3;
    static std::string seen;
    static fs::path watched;
    watched = tree / "bin/patched";
    const auto look = [](void*) { return seen = testing_host::read_file(watched), kOk; };
    ASSERT_EQ(kOk, call(kUpdate, {.in_update = look})) << memory.traced;
    EXPECT_TRUE(is("b"));
    EXPECT_TRUE(seen == file("bin/patched"));
    EXPECT_EQ(11u, files.started_workers);

    const char* const arguments[] = {"build_file"};
    EXPECT_EQ(kGeneralFailure, kv_fs_worker_request(files.for_workers, arguments));
    for (const auto& [text, number] : {std::pair{" -12", -12}, {"+7", 7}, {"x", 0}}) {
        EXPECT_EQ(number, text_to_number(text));
    }
}

TEST_F(DeltaTree, OptionalFilesAreSkippedAndRemembered) {
    make_smallest();
    const std::string bytes = random_bytes(900, 5);
    put("settings", "factory settings", "better factory settings");
    put("with_serial", bytes, bytes + "more");
    options.optional = {"settings", "new"};
    options.unsigned_head = {{"with_serial", 4}};
    write();
    for (unsigned cut = 1; !HasFailure(); ++cut) {
        reset();
        testing_host::write_file(tree / "settings", "mine");
        testing_host::write_file(tree / "new", "mine too");
        testing_host::write_file(tree / "with_serial", "4711" + bytes.substr(4));
        const bool was_cut = run_until(cut);
        run_until(0);
        EXPECT_EQ("mine, mine too", file("settings") + ", " + file("new")) << cut;
        EXPECT_TRUE(file("with_serial") == "4711" + bytes.substr(4) + "more");
        if (!was_cut) break;
    }
}

TEST_F(DeltaTree, OneEntryOrAnotherRootMayBeAskedFor) {
    make_ten_files();
    write();
    EXPECT_EQ(kCorruptImage, call(kUpdate, {.entry = "bin/none"}));
    ASSERT_EQ(kOk, call(kUpdate, {.entry = "bin//cut"}));
    EXPECT_EQ(1000u, file("bin/cut").size());
    EXPECT_EQ("old", file("gone"));

    reset();
    ASSERT_EQ(kOk, call(kUpdate, {}, "/other")) << memory.traced;
    EXPECT_TRUE(is("a"));
    fs::permissions(folder / "device/other/bin/turned", fs::perms{0755});  // no delta tells that
    EXPECT_TRUE(contents(folder / "device/other") == contents(folder / "b"));
}

TEST_F(DeltaTree, NoNameLeadsOutOfTheTree) {
    make_smallest();
    const std::string outside = "sub/../../x", longest(1020, 'x');
    for (const std::string& name : {outside, longest}) {
        write();
        // One deleted file, and no other entry.
        const std::string block = fota::delta::coded(name + '\0', fota::DeltaOptions::kLzma);
        std::string delta =
            memory.delta.substr(0, 56) + std::string(44, 0) + block + std::string(16, 0);
        delta = with_word(with_word(delta, 12, name.size() + 1), 13, block.size());
        memory.delta = with_word(with_word(delta, 18, 1), 1, delta.size());
        EXPECT_EQ(kBadParameter, run());
        EXPECT_EQ(0u, files.changes);
    }
}

TEST_F(DeltaTree, AnyByteMayBeHostile) {
    make_three_files();
    const std::string sound = memory.delta;
    const kv_device_data all = data(kUpdate);
    for (std::size_t at = 4; at < sound.size(); ++at) {
        for (const int bits : {0x01, 0xFF}) {
            reset();
            memory.delta = sound;
            memory.delta[at] ^= bits;
            fota::sign_delta(memory.delta);
            kv_device_data own = all;
            const Result result = kv_installer_start(&own);
            EXPECT_TRUE(result == kOk || result >> 31 != 0) << at;
        }
    }
}

TEST_F(DeltaTree, MutatedDeltasComeToAnEndWithinTheirFolders) {
    make_three_files();
    const kv_device_data all = data(kUpdate);
    const auto install = [&](std::string delta) {
        reset();
        memory.delta = delta;
        kv_device_data own = all;
        const Result result = kv_installer_start(&own);
        EXPECT_TRUE(result == kOk || result >> 31 != 0) << std::hex << result;
        for (const auto& entry : fs::directory_iterator(folder / "device")) {
            EXPECT_TRUE(entry == folder / "device/temp" || entry == tree) << entry;
        }
    };
    testing_mutate::run(
        {memory.delta}, [&](std::string_view input) { each_signed(input, install); }, 500);
}

// An image and a tree in one delta.
TEST_F(DeltaTree, NoPartitionIsTouchedUnlessAllFit) {
    make_smallest();
    options.kinds = 0x280;
    write();
    const Update update({"image", 2, 0, {.delta_flags = 0x200}, 4});
    const std::string parts = memory.delta + update.delta;
    const kv_partition_data partitions[] = {
        {.name = "apps"}, {.name = "system", .source_root = "/tree", .kind = kFileSystem}};
    const auto run_all = [&](const char* second_name = "apps") {
        memory.delta = parts + write_name_list({"system", second_name});
        data(kUpdate);
        memory.ram_size = 0x80000;
        kv_device_data all = memory.data(kUpdate);
        all.partitions = partitions;
        all.partition_count = 2;
        return kv_installer_start(&all);
    };
    EXPECT_EQ(kNoSuchPartition, run_all("boot"));
    EXPECT_EQ(kNotOldImage, run_all());
    EXPECT_TRUE(is("a") && fs::is_empty(folder / "device/temp"));

    for (unsigned cut = 1; !HasFailure(); ++cut) {
        reset();
        memory.image.bytes.replace(0, update.before.size(), update.before);
        files.cut_at(cut);
        run_all();
        const bool was_cut = files.is_off;
        files.cut_at(0);
        EXPECT_EQ(kOk, run_all()) << cut << memory.traced;
        EXPECT_TRUE(is("b") && memory.holds(update.after)) << cut;
        if (!was_cut) break;
    }
    EXPECT_NE(std::string::npos, memory.traced.find("Kivra: Input is already target\n"));
}

}  // namespace
