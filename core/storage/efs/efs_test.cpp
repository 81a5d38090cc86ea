/*
 * Exercises the calls on files, names, directories and streams, then the digest and the registry
 * of protected paths. Tests that touch files set up a `Folder` first, and mostly read back with
 * `content` what the calls left behind. Flags and error numbers are written as bare numbers, so a
 * constant that changes its value fails here. Two tests need more than one task and run inside the
 * test kernel.
 */
#include "core/storage/efs/efs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <iterator>

#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/table.h"
#include "core/kernel/testing.h"
#include "core/storage/efs/fs_task.h"
#include "core/storage/efs/md5.h"
#include "core/storage/efs/protected_paths.h"
#include "core/storage/efs/stdio.h"
#include "core/storage/efs/testing.h"
#include "platform/flash/testing.h"

namespace {

using testing_efs::content;
using testing_flash::Folder;

// Clears the error number first: a call that succeeds leaves it alone, so an old number could
// otherwise pass for the expected one. `call` is evaluated once.
#define EXPECT_ERROR(call, number)           \
    do {                                     \
        *efs_errno_ptr() = 0;                \
        EXPECT_EQ(call, -1);                 \
        EXPECT_EQ(*efs_errno_ptr(), number); \
    } while (false)

// Reads through the host's own file system, so it proves where the store puts a file without
// relying on the calls under test.
std::string host_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// 0x80042 is kEfsDirectories, kEfsCreate and kEfsReadWrite, so missing parents are made on the
// way.
int put(const char* path, const std::string& text) {
    return efs_put(path, text.data(), text.size(), 0x80042, 0777);
}

TEST(Efs, ItemFiles) {
    const Folder folder;
    // 0x41 creates the file but not its directories, so the missing parent is the error.
    EXPECT_ERROR(efs_put("/nv/item_files/a/b", "0", 1, 0x41, 0777), 1002);
    EXPECT_EQ(efs_put("/nv/item_files/a/b", "0", 1, 0x80042, 0777), 0);
    EXPECT_EQ(host_file(folder.path() + "/files/nv/item_files/a/b"), "0");

    char buffer[3] = {};
    EXPECT_EQ(efs_get("/nv/item_files/a/b", buffer, 1), 1);
    EXPECT_EQ(buffer[0], '0');
    EXPECT_ERROR(efs_get("nv/item_files/a/b", buffer, 2), 305);
    // Zero is no wildcard for the size: the file has 1 byte, and 1 is not 0.
    EXPECT_ERROR(efs_get("nv/item_files/a/b", buffer, 0), 305);
    EXPECT_ERROR(efs_get("nv/item_files/a/none", buffer, 1), 1002);
    EXPECT_ERROR(efs_get("nv/item_files/a", buffer, 1), 1021);
    // Shorter, and without the flag to truncate.
    EXPECT_EQ(put("/nv/item_files/a/b", "long"), 0);
    // Flag 1 neither creates nor truncates, yet the old content must go entirely: "xy", not
    // "xyng".
    EXPECT_EQ(efs_put("/nv/item_files/a/b", "xy", 2, 1, 0), 0);
    EXPECT_EQ(content("/nv/item_files/a/b"), "xy");
}

TEST(Efs, NamesAndTheirErrors) {
    const Folder folder;
    EXPECT_EQ(efs_mkdir("/datatx/", 0777), 0);
    EXPECT_ERROR(efs_mkdir("/datatx/", 0777), 1006);
    EXPECT_ERROR(efs_mkdir("/", 0777), 1006);
    EXPECT_ERROR(efs_mkdir("no/x", 0777), 1002);
    EXPECT_EQ(put("/datatx/x", "x"), 0);
    // The directory still holds `x`. It can be removed further down only because the rename moves
    // `x` out first.
    EXPECT_ERROR(efs_rmdir("datatx"), 1039);
    EXPECT_ERROR(efs_rmdir("datatx/x"), 1020);
    EXPECT_ERROR(efs_rmdir("/"), 1016);
    EXPECT_ERROR(efs_unlink("datatx"), 1021);
    EXPECT_ERROR(efs_open("datatx", 0), 1021);
    EXPECT_ERROR(efs_open("datatx", 0x42, 0600), 1021);
    EXPECT_ERROR(efs_open("datatx/x/y", 0x42, 0600), 1020);
    // 0xC2 adds kEfsExclusive to create, so a file that exists is an error.
    EXPECT_ERROR(efs_open("datatx/x", 0xC2, 0600), 1006);
    EXPECT_ERROR(efs_open("datatx/x", 3), 5);
    EXPECT_ERROR(efs_open("", 0), 1002);
    EXPECT_ERROR(efs_open(nullptr, 0), 5);
    EXPECT_ERROR(efs_open(std::string(2000, 'x').c_str(), 0x42), 1036);
    EXPECT_ERROR(efs_truncate("datatx/x", -1), 5);
    // A directory can't be moved to a place below itself.
    EXPECT_ERROR(efs_rename("datatx", "datatx/x/y"), 5);
    EXPECT_ERROR(efs_rename("datatx/x", "datatx"), 1021);
    EXPECT_ERROR(efs_rename("none", "datatx/x"), 1002);
    EXPECT_EQ(efs_rename("./datatx//x", "y"), 0);
    EXPECT_EQ(content("/y"), "x");
    // Refused for its last name, although "datatx/." leads to an empty directory. The next line
    // shows that the directory is still there.
    EXPECT_ERROR(efs_rmdir("datatx/."), 5);
    EXPECT_EQ(efs_rmdir("datatx"), 0);
    EXPECT_EQ(efs_unlink("y"), 0);
    EXPECT_ERROR(efs_unlink("y"), 1002);
}

TEST(Efs, StatusOutlivesARestart) {
    const Folder folder;
    // Both starts use the same folder, so the second can see only what the first one stored.
    ASSERT_EQ(folder.start([] {
        EXPECT_EQ(efs_mkdir("mod", 0660), 0);
        EXPECT_EQ(put("mod/app", std::string(5000, 'x')), 0);
        EXPECT_EQ(efs_chmod("mod/app", 0744), 0);
        // -1 keeps the other half: after both calls the owner is 7 and the group 8.
        EXPECT_EQ(efs_chown("mod/app", 7, -1), 0);
        EXPECT_EQ(efs_chown("mod/app", -1, 8), 0);
    }),
              0);
    EXPECT_EQ(folder.start([] {
        efs_stat_buf status;
        EXPECT_EQ(efs_stat("/mod", &status), 0);
        EXPECT_EQ(status.mode, 0x4000 | 0660);
        EXPECT_EQ(efs_stat("/mod/app", &status), 0);
        EXPECT_EQ(status.mode, 0x8000 | 0744);
        EXPECT_EQ(status.size, 5000u);
        EXPECT_EQ(status.blocks, 3u);
        EXPECT_EQ(status.owner, 7);
        EXPECT_EQ(status.group, 8);
    }),
              0);
}

TEST(Efs, DescriptorsReadAndWriteWhereTheyStand) {
    const Folder folder;
    char buffer[10] = {};
    // A marker file.
    const int marker = efs_open("marker", 0x40, 0744);
    ASSERT_GT(marker, 0);
    // The marker was opened with 0x40 alone, which means access 0, reading. Creating a file gives
    // no right to write to it.
    EXPECT_ERROR(efs_write(marker, "x", 1), 1009);
    EXPECT_EQ(efs_close(marker), 0);
    EXPECT_ERROR(efs_close(marker), 1009);
    EXPECT_EQ(content("marker"), "");

    const int file = efs_open("f", 0x42, 0600);
    EXPECT_EQ(efs_write(file, "0123456789", 10), 10);
    // Follow the position: 10 - 3 = 7, reading 3 bytes leads to 10, 10 - 8 = 2, and writing "ab"
    // leads to 4.
    EXPECT_EQ(efs_lseek(file, -3, 2), 7);
    EXPECT_EQ(efs_read(file, buffer, 10), 3);
    EXPECT_EQ(efs_read(file, buffer, 10), 0);
    EXPECT_EQ(efs_lseek(file, -8, 1), 2);
    EXPECT_EQ(efs_write(file, "ab", 2), 2);
    // Two bytes past the end of 10. The write of "c" then makes the file 13 bytes long, with zeros
    // at 10 and 11.
    EXPECT_EQ(efs_lseek(file, 12, 0), 12);
    EXPECT_EQ(efs_write(file, "c", 1), 1);
    EXPECT_EQ(content("f"), std::string("01ab456789\0\0c", 13));
    EXPECT_ERROR(efs_lseek(file, -1, 0), 5);
    EXPECT_ERROR(efs_lseek(file, 0, 3), 5);
    EXPECT_ERROR(efs_lseek(file, 0x7FFFFFFF, 2), 5);
    EXPECT_ERROR(efs_read(file, buffer, -1), 5);
    EXPECT_ERROR(efs_write(file, nullptr, 1), 5);
    EXPECT_EQ(efs_close(file), 0);

    // 0x641 is append, truncate, create and write; 0x441 below lacks truncate, so it would keep
    // what the file holds.
    const int log = efs_open("f", 0x641, 0600);
    const int other = efs_open("f", 0x441, 0600);
    EXPECT_EQ(efs_write(log, "one ", 4), 4);
    // `other` still stands at 0 here. Only the move to the end before each write keeps it from
    // overwriting "one ".
    EXPECT_EQ(efs_write(other, "two ", 4), 4);
    EXPECT_EQ(efs_write(log, "three", 5), 5);
    EXPECT_ERROR(efs_read(log, buffer, 1), 1009);
    EXPECT_EQ(content("f"), "one two three");
    EXPECT_ERROR(efs_read(0, buffer, 1), 1009);
    EXPECT_ERROR(efs_read(-1, buffer, 1), 1009);
}

// A customer module may have taken them all.
TEST(Efs, ItemsNeedNoDescriptor) {
    const Folder folder;
    EXPECT_EQ(put("item", "1"), 0);
    // Opens without closing until the table is full, which is what ends the loop.
    while (efs_open("item", 0) > 0) {
    }
    EXPECT_EQ(*efs_errno_ptr(), 1024);
    char value;
    EXPECT_EQ(efs_get("item", &value, 1), 1);
    EXPECT_EQ(put("item", "2"), 0);
    EXPECT_EQ(content("item"), "2");
}

TEST(Efs, DirectoriesAreListedInOrder) {
    const Folder folder;
    // "mod/c/d" is there to make `c` a directory. In the expected order, capitals come before
    // small letters.
    for (const char* name : {"mod/b", "mod/B", "mod/a", "mod/c/d"}) EXPECT_EQ(put(name, "1"), 0);
    efs_dir* open = efs_opendir("/mod");
    std::string names;
    while (const efs_dirent* entry = efs_readdir(open)) {
        names += std::string(entry->name) + (entry->is_directory() ? "/ " : " ");
    }
    EXPECT_EQ(names, "./ ../ B a b c/ ");
    EXPECT_EQ(efs_closedir(open), 0);
    EXPECT_ERROR(efs_closedir(open), 1009);
    EXPECT_ERROR(efs_closedir(nullptr), 1009);

    // The listing above was closed, so all 16 slots are free again and only the seventeenth open
    // fails.
    for (int i = 0; i < 16; ++i) EXPECT_NE(efs_opendir("/"), nullptr);
    EXPECT_EQ(efs_opendir("/"), nullptr);
    EXPECT_EQ(*efs_errno_ptr(), 1024);
}

TEST(Efs, FreeSpaceFallsByWhatIsWritten) {
    const Folder folder;
    efs_statfs_buf before, after;
    EXPECT_EQ(efs_statfs("/", &before), 0);
    EXPECT_EQ(before.block_size * before.blocks, 64u << 20);
    // Exactly ten full blocks, so the free count must fall by 10 with nothing lost to rounding.
    EXPECT_EQ(put("f", std::string(10 * before.block_size, 'x')), 0);
    const int file = efs_open("f", 0);
    EXPECT_EQ(efs_fstatfs(file, &after), 0);
    EXPECT_EQ(before.free_blocks - after.free_blocks, 10u);
    EXPECT_ERROR(efs_statfs("none", &after), 1002);
}

TEST(Efs, EachTaskHasItsOwnErrorNumber) {
    const Folder folder;
    testing_kernel::run([] {
        char byte;
        // Leaves 1002 in this task's number. The other task must start with 0 all the same, and
        // its own 5 must not show up here.
        EXPECT_EQ(efs_get("none", &byte, 1), -1);
        int before = -1, after = -1;
        testing_kernel::spawn("other", 50, [&] {
            before = *efs_errno_ptr();
            efs_open(nullptr, 0);
            after = *efs_errno_ptr();
        });
        // Lets the other task run to its end before the values it sets by reference are compared.
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(before, 0);
        EXPECT_EQ(after, 5);
        EXPECT_EQ(*efs_errno_ptr(), 1002);
    });
}

// ---- Streams

TEST(EfsStdio, MixesReadingWritingAndSeeking) {
    const Folder folder;
    efs_stream* stream = efs_stdio_open("s", "w+b");
    const std::string text(3000, 'a');
    // 30 items of 100 bytes, and the result counts items, not bytes.
    EXPECT_EQ(efs_stdio_write(text.data(), 100, 30, stream), 30u);
    EXPECT_EQ(efs_stdio_tell(stream), 3000);
    EXPECT_EQ(efs_stdio_seek(stream, 10, 0), 0);
    char buffer[20] = {};
    EXPECT_EQ(efs_stdio_read(buffer, 1, 5, stream), 5u);
    EXPECT_EQ(efs_stdio_tell(stream), 15);
    // Written straight after a read, so it must land at 15, where the reader stands, and not where
    // any read-ahead ended. It ends at 18, and one back is the "Z" at 17.
    EXPECT_EQ(efs_stdio_write("XYZ", 1, 3, stream), 3u);
    EXPECT_EQ(efs_stdio_seek(stream, -1, 1), 0);
    EXPECT_EQ(efs_stdio_read(buffer, 2, 2, stream), 2u);
    EXPECT_EQ(std::string(buffer, 4), "Zaaa");
    EXPECT_EQ(efs_stdio_seek(stream, -3, 2), 0);
    // Three bytes are no two items.
    EXPECT_EQ(efs_stdio_read(buffer, 2, 2, stream), 1u);
    EXPECT_EQ(efs_stdio_close(stream), 0);
    EXPECT_EQ(content("s"), text.substr(0, 15) + "XYZ" + text.substr(18));
}

TEST(EfsStdio, ModesAndLimits) {
    const Folder folder;
    EXPECT_EQ(put("s", "old"), 0);
    EXPECT_EQ(efs_stdio_open("none", "r"), nullptr);
    for (const char* mode : {"", "x", "rw", "r++", "+r"})
        EXPECT_EQ(efs_stdio_open("s", mode), nullptr);
    EXPECT_EQ(efs_stdio_open("s", nullptr), nullptr);

    efs_stream* reader = efs_stdio_open("s", "r");
    EXPECT_EQ(efs_stdio_write("x", 1, 1, reader), 0u);
    efs_stream* added = efs_stdio_open("s", "a");
    // Appending starts at the end of "old", hence 3.
    EXPECT_EQ(efs_stdio_tell(added), 3);
    EXPECT_EQ(efs_stdio_write("new", 3, 1, added), 1u);
    // The three new bytes are still in the stream's buffer. Flushing null writes out all streams,
    // this one among them.
    EXPECT_EQ(content("s"), "old");
    EXPECT_EQ(efs_stdio_flush(nullptr), 0);
    EXPECT_EQ(content("s"), "oldnew");
    // The product is 2 to the power of 32, which would wrap to 0 in 32 bits.
    EXPECT_EQ(efs_stdio_write("x", 0x10000, 0x10000, added), 0u);

    // Starts at 2 because `reader` and `added` are open already. That 30 more fit shows that the
    // failed opens above kept no stream.
    for (int i = 2; i < 32; ++i) EXPECT_NE(efs_stdio_open("s", "r"), nullptr);
    EXPECT_EQ(efs_stdio_open("s", "r"), nullptr);
    EXPECT_EQ(*efs_errno_ptr(), 1024);
    EXPECT_EQ(efs_stdio_close(added), 0);
    EXPECT_ERROR(efs_stdio_close(added), 1009);
    EXPECT_ERROR(efs_stdio_fileno(nullptr), 1009);
}

// A log that is full deletes its oldest file, and writes the record again.
TEST(EfsStdio, WhatFindsNoRoomCanBeWrittenAgain) {
    // Of 7 blocks "oldest" takes 3, so a log that grows to 5 must be refused once, and fits after
    // the unlink.
    flash::file_capacity(7 * flash::kFileBlock);
    for (const std::uint32_t size : {20, 1500}) {  // the second is larger than the buffer
        const Folder folder;
        EXPECT_EQ(put("oldest", std::string(3 * flash::kFileBlock, 'x')), 0);
        efs_stream* log = efs_stdio_open("log", "a");
        std::string text;
        int refused = 0;
        for (int i = 0; text.size() < 5 * flash::kFileBlock; ++i) {
            // The letter changes with each item, so one that is lost, doubled or out of place
            // shows in the final comparison.
            const std::string item(size, 'a' + i % 26);
            text += item;
            if (efs_stdio_write(item.data(), 1, size, log) == size) continue;
            ++refused;
            // A refused item must leave no part of itself in the file, or writing it again would
            // double that part.
            EXPECT_EQ(content("log").size() % size, 0u);
            EXPECT_EQ(efs_unlink("oldest"), 0);
            EXPECT_EQ(efs_stdio_write(item.data(), 1, size, log), size);
        }
        EXPECT_EQ(efs_stdio_close(log), 0);
        EXPECT_EQ(refused, 1);
        EXPECT_EQ(content("log"), text);
    }
}

constexpr rcinit_info kRows[] = {
    rcinit_task<"fs", fs_task>(145, 8192),
    rcinit_task<"rcinit">(71, 6144),
    rcinit_task<"rcinit_worker">(70, 6144),
};
constexpr auto kNames = rcinit_names(kRows);
constexpr auto kList = rcinit_list(kRows);
constexpr rcinit_policy kPolicies[] = {{"default", {kList.data()}}};

// The stream is never closed, so "reading" can reach the file only through the flush that
// `fs_task` registers. The start-up must be complete before the shutdown is signalled, and the
// acknowledgement awaited before the file is read.
TEST(EfsStdio, IsWrittenBeforeAnOrderlyEnd) {
    const Folder folder;
    testing_kernel::run([] {
        rcinit_start({kNames, kPolicies});
        rcevt_wait_count(rcevt_create("initgroups"), 1);
        EXPECT_EQ(efs_stdio_write("reading", 7, 1, efs_stdio_open("log", "w")), 1u);
        EXPECT_EQ(content("log"), "");
        rcevt_signal_by_name("ssr:shutdown");
        rcevt_wait_count(rcevt_create("ssr:ack"), 1);
        EXPECT_EQ(content("log"), "reading");
    });
}

TEST(EfsMd5, IsTheDigestOfAllParts) {
    efs_md5_context context;
    std::uint8_t digest[16];
    efs_md5_init(&context);
    // Fed in parts of 8 and 6 bytes; the digest must be that of the 14 bytes together.
    efs_md5_update(&context, "message ", 8);
    efs_md5_update(&context, "digest", 6);
    efs_md5_final(digest, &context);
    const std::uint8_t wanted[] = {0xf9, 0x6b, 0x69, 0x7d, 0x7c, 0xb7, 0x93, 0x8d,
                                   0x52, 0x5a, 0x2f, 0x31, 0xaa, 0xf1, 0x61, 0xd0};
    EXPECT_EQ(std::memcmp(digest, wanted, 16), 0);
}

// ---- Protected paths

int refuse(const char*, FsCaller) { return 0; }
// A check answers 0 to refuse, so this one stops modules and lets the others pass.
int refuse_modules(const char*, FsCaller caller) { return caller != FsCaller::kModule; }

TEST(ProtectedPaths, AreRefusedWholeNamesOnly) {
    static const char* const kPaths[] = {"/datatx/private/", "secret"};
    EXPECT_TRUE(fs_protected_paths_register(kPaths, 2, refuse));
    // `one` is expected for the path itself, `tree` for all below it too. "/datatx" is free as a
    // single path but refused as a tree, since it holds a protected one.
    const struct {
        const char* path;
        int one, tree;
    } kCases[] = {
        {"datatx/private/ssl/key", 1013, 1013},
        {"/x/..//datatx/./private", 1013, 1013},
        {"/datatx/private2", 0, 0},
        {"/datatx", 0, 1013},
        {"/", 0, 1013},
        {"/secret", 1013, 1013},
        {"/nv", 0, 0},
        {"", 1002, 1002},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(fs_protected_paths_check(c.path, FsCaller::kDiagnostics), c.one) << c.path;
        EXPECT_EQ(fs_protected_paths_check(c.path, FsCaller::kModule, FsAccess::kTree), c.tree)
            << c.path;
    }

    // Without a list the check is asked about every path, so even "nv" is refused to modules.
    EXPECT_TRUE(fs_protected_paths_register(nullptr, 0, refuse_modules));
    EXPECT_EQ(fs_protected_paths_check("nv", FsCaller::kModule), 1013);
    EXPECT_EQ(fs_protected_paths_check("nv", FsCaller::kDiagnostics), 0);
    // Registered again, the list is replaced.
    EXPECT_TRUE(fs_protected_paths_register(kPaths, 1, refuse));
    // Only the first of the two paths was registered this time, so "secret" is free again.
    EXPECT_EQ(fs_protected_paths_check("secret", FsCaller::kDiagnostics), 0);
}

}  // namespace
