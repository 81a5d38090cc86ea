/*
 * Checks the file calls from outside: by their answers, by the names left in a directory and, for
 * a large file's header, by its bytes on the host's disk. The tests that touch files have a Folder
 * that stands for the flash and work inside run(), where put, content, size and names do the usual
 * steps. The power-cut tests collect copies of the folder while a body runs, then point the flash
 * at one copy after the other. The tests of protected areas use the checked calls with `trusted`
 * 0, as for a module, or ask EFS's registry itself.
 */
#include "m2m/m2mb/fs/fs.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <list>
#include <set>
#include <string>

#include "core/kernel/testing.h"
#include "core/storage/efs/efs.h"
#include "core/storage/efs/protected_paths.h"
#include "core/storage/efs/testing.h"
#include "m2m/m2mb/os/os.h"
#include "platform/flash/testing.h"

namespace {

using testing_flash::Folder;

constexpr std::uint32_t kNew = M2MB_O_CREAT | M2MB_O_LARGEFILE;

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        m2mb_os_init();
        body();
    });
}

bool is_there(const char* path) {
    M2MB_FS_STAT_T status;
    return m2mb_fs_stat(path, &status) == 0;
}

int size(const char* path) {
    M2MB_FS_STAT_T status;
    return m2mb_fs_stat(path, &status) == 0 ? status.size : -1;
}

// All of it, read in pieces that cross the sectors' borders.
std::string content(const char* path) {
    const int file = m2mb_fs_open(path, M2MB_O_LARGEFILE);
    std::string text;
    char part[5000];
    int got;
    while ((got = m2mb_fs_read(file, part, sizeof part)) > 0) text.append(part, got);
    EXPECT_EQ(m2mb_fs_close(file), 0);
    return text;
}

std::string letters(std::size_t count) {
    std::string text(count, '\0');
    // The text starts with abcefh and repeats after 130 characters. As 32768 is no multiple of
    // 130, a sector that lands in another's place changes what content() answers.
    for (std::size_t i = 0; i < count; ++i) text[i] = 'a' + i * 7 / 5 % 26;
    return text;
}

// The answer is that of the write. A failed open is not told apart: its -1 goes on as the
// descriptor, and the write to that answers -1 as well.
int put(const char* path, const std::string& text, std::uint32_t flags = M2MB_O_WRONLY | kNew) {
    const int file = m2mb_fs_open(path, flags, 0660);
    const int written = m2mb_fs_write(file, text.data(), text.size());
    m2mb_fs_close(file);
    return written;
}

std::set<std::string> names(const char* path) {
    std::set<std::string> found;
    M2MB_FS_DIR_T* directory = m2mb_fs_opendir(path);
    while (const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(directory)) found.insert(entry->name);
    EXPECT_EQ(m2mb_fs_closedir(directory), 0);
    return found;
}

constexpr char kHeader[] = "m2mb_fs_posix_large_files.sector0";
using Names = std::set<std::string>;

TEST(LargeFile, IsADirectoryOfSectors) {
    const Folder folder;
    run([&] {
        std::string text = letters(40'000);
        EXPECT_EQ(put("mod/../big", text), 40'000);
        // The open makes 0.0 first. The write then puts sector 0 into a new copy, 0.1, and sector
        // 1 into 1.1, and drops 0.0. The 40000 bytes need these two sectors, with 32768 and 7232
        // bytes.
        EXPECT_EQ(names("big"), (Names{".", "..", kHeader, "0.1", "1.1"}));
        std::ifstream header(folder.path() + "/files/big/" + kHeader, std::ios::binary);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(header), {}),
                  std::string("\x02\0\x03\0\0\0\0\0\0\0", 10));
        EXPECT_EQ(size("big"), 40'000);
        EXPECT_EQ(content("big"), text);

        const int file = m2mb_fs_open("/big", M2MB_O_RDWR | M2MB_O_LARGEFILE);
        EXPECT_EQ(m2mb_fs_lseek(file, 100'000, M2MB_SEEK_SET), 40'000);
        EXPECT_EQ(m2mb_fs_lseek(file, -1, M2MB_SEEK_SET), -1);
        // The offset is subtracted: 40000 - 39900 = 100. The ten bytes written move the position
        // to 110, so the seek by 5 ends at 115.
        EXPECT_EQ(m2mb_fs_lseek(file, 39'900, M2MB_SEEK_END), 100);
        EXPECT_EQ(m2mb_fs_write(file, "0123456789", 10), 10);
        EXPECT_EQ(m2mb_fs_lseek(file, 5, M2MB_SEEK_CUR), 115);
        M2MB_FS_STAT_T status;
        EXPECT_EQ(m2mb_fs_fstat(file, &status), 0);
        EXPECT_EQ(status.size, 40'000u);
        EXPECT_FALSE(status.is_directory());
        text.replace(100, 10, "0123456789");
        EXPECT_EQ(content("big"), text);
        // The write touched sector 0 alone, so that one has changed its copy, from 0.1 back to
        // 0.0.
        EXPECT_EQ(names("big"), (Names{".", "..", kHeader, "0.0", "1.1"}));

        // Cut by its name while it is open.
        EXPECT_EQ(m2mb_fs_lseek(file, 0, M2MB_SEEK_END), 40'000);
        EXPECT_EQ(m2mb_fs_truncate("big", 32'768), 0);
        // The descriptor still stands at 40000, past the new end. The write starts at 32768
        // instead and leaves no gap, so the size is 32771, and 32772 after the append.
        EXPECT_EQ(m2mb_fs_write(file, "end", 3), 3);
        EXPECT_EQ(m2mb_fs_close(file), 0);
        EXPECT_EQ(content("big"), text.substr(0, 32'768) + "end");
        EXPECT_EQ(put("big", "!", M2MB_O_WRONLY | M2MB_O_APPEND | M2MB_O_LARGEFILE), 1);
        EXPECT_EQ(size("big"), 32'772);
        EXPECT_EQ(m2mb_fs_truncate("big", 0), 0);
        EXPECT_EQ(names("big"), (Names{".", "..", kHeader}));
        EXPECT_EQ(content("big"), "");
        EXPECT_EQ(names("big"), (Names{".", "..", kHeader, "0.0"})) << "made by the opening";

        EXPECT_EQ(m2mb_fs_open("big", kNew | M2MB_O_EXCL, 0660), -1);
        EXPECT_EQ(m2mb_fs_get_errno_value(), 17u);
        EXPECT_EQ(m2mb_fs_unlink("big"), 0);
        EXPECT_FALSE(is_there("big"));
    });
}

TEST(LargeFile, ThatIsOpenLeavesTheNextOneOfItsNameAlone) {
    const Folder folder;
    run([] {
        const std::string first = letters(50'000), second = letters(40'000);
        // The first pass deletes the file that is still open, the second renames it; both times
        // the name log then goes to another file.
        for (const bool is_kept : {false, true}) {
            const int writer = m2mb_fs_open("log", M2MB_O_RDWR | kNew, 0660);
            EXPECT_EQ(m2mb_fs_write(writer, first.data(), first.size()), 50'000);
            EXPECT_EQ(is_kept ? m2mb_fs_rename("log", "log.1") : m2mb_fs_unlink("log"), 0);
            EXPECT_EQ(put("log", second), 40'000);
            // The header found by name has another inode than the open one, so the write and the
            // seek give up with 116 before they touch a sector of the new file.
            EXPECT_EQ(m2mb_fs_write(writer, "more", 4), -1);
            EXPECT_EQ(m2mb_fs_get_errno_value(), 116u);
            EXPECT_EQ(m2mb_fs_lseek(writer, 0, M2MB_SEEK_SET), -1);
            EXPECT_EQ(m2mb_fs_close(writer), 0);
            EXPECT_EQ(content("log"), second);
            EXPECT_EQ(m2mb_fs_unlink("log"), 0);
        }
        EXPECT_EQ(content("log.1"), first);
    });
}

TEST(LargeFile, EndsAtTwoMegabytes) {
    const Folder folder;
    run([] {
        const std::string text = letters(0x200000 + 5);
        const int file = m2mb_fs_open("big", M2MB_O_RDWR | kNew, 0660);
        // A write that fits in part is cut to the room up to 2 MB, so the last five letters are
        // left out. The next one finds no room at all and fails with 28.
        EXPECT_EQ(m2mb_fs_write(file, text.data(), text.size()), 0x200000);
        EXPECT_EQ(m2mb_fs_write(file, "x", 1), -1);
        EXPECT_EQ(m2mb_fs_get_errno_value(), 28u);
        EXPECT_EQ(m2mb_fs_close(file), 0);
        EXPECT_EQ(content("big"), text.substr(0, 0x200000));
        EXPECT_EQ(put("big", "x", M2MB_O_RDONLY | M2MB_O_LARGEFILE), -1);
    });
}

TEST(LargeFile, CanBeDeletedWhenTheDiskIsFull) {
    const Folder folder;
    run([] {
        EXPECT_EQ(put("held", letters(40'000)), 40'000);
        EXPECT_TRUE(testing_flash::fills_up(1, [] {
            // The write finds no room, but the open has already made the directory. The name
            // therefore exists, and the delete has to cope with whatever the open got done.
            EXPECT_EQ(put("new", "x"), -1);
            EXPECT_TRUE(is_there("new"));
            EXPECT_EQ(m2mb_fs_unlink("new"), 0);
            EXPECT_EQ(m2mb_fs_unlink("held"), 0);
        }));
        EXPECT_FALSE(is_there("new") || is_there("held"));
    });
}

TEST(LargeFile, IsNoOtherDirectory) {
    const Folder folder;
    run([] {
        EXPECT_EQ(m2mb_fs_mkdir("mod", 0770), 0);
        EXPECT_EQ(put("mod/app.bin", "code", M2MB_O_WRONLY | M2MB_O_CREAT), 4);
        EXPECT_EQ(m2mb_fs_unlink("mod"), -1);
        EXPECT_EQ(m2mb_fs_get_errno_value(), 21u);
        EXPECT_EQ(m2mb_fs_truncate("mod", 0), -1);
        // app.bin is no part of a large file, so the directory is refused; taken for one, it would
        // get a header and a sector among the module's files.
        EXPECT_EQ(m2mb_fs_open("mod", M2MB_O_RDWR | kNew), -1);
        M2MB_FS_STAT_T status;
        EXPECT_EQ(m2mb_fs_stat("mod", &status), 0);
        EXPECT_TRUE(status.is_directory());
        EXPECT_EQ(names("mod"), (Names{".", "..", "app.bin"}));

        EXPECT_EQ(m2mb_fs_mkdir("empty", 0770), 0);
        EXPECT_EQ(put("empty", "now large"), 9);
        EXPECT_EQ(content("empty"), "now large");
    });
}

TEST(LargeFile, TrustsNothingThatAModuleCanWrite) {
    const Folder folder;
    run([] {
        constexpr std::uint32_t kPlain = M2MB_O_WRONLY | M2MB_O_CREAT;
        EXPECT_EQ(put("/safe_key", "key", kPlain), 3);
        // The root now holds a file with the header's name. The safe_key beside it has to keep the
        // root from passing for a large file, which truncate, unlink and the open would otherwise
        // start to empty.
        EXPECT_EQ(put(kHeader, "", kPlain), 0);
        EXPECT_EQ(m2mb_fs_truncate("/", 0), -1);
        EXPECT_EQ(m2mb_fs_unlink("/"), -1);
        EXPECT_EQ(m2mb_fs_open("/", M2MB_O_RDWR | M2MB_O_TRUNC | kNew, 0660), -1);
        EXPECT_EQ(size("/safe_key"), 3);

        // 64 sectors, and the last one too long.
        EXPECT_EQ(m2mb_fs_mkdir("big", 0770), 0);
        const std::string header = std::string("big/") + kHeader;
        EXPECT_EQ(put(header.c_str(), std::string("\x40\0\0\0\0\0\0\0\0\0", 10), kPlain), 10);
        // 63 full sectors and 32769 bytes make 0x200001, one more than the largest file. With such
        // a size the subtraction kLargest - position in the write would wrap round, so it has to
        // count as an error.
        EXPECT_EQ(put("big/63.0", letters(32'769), kPlain), 32'769);
        EXPECT_EQ(put("big", "x", M2MB_O_WRONLY | M2MB_O_APPEND | M2MB_O_LARGEFILE), -1);
        EXPECT_EQ(size("big"), -1);
        // The delete goes by names and needs no size, so a file that cannot be measured can still
        // be removed.
        EXPECT_EQ(m2mb_fs_unlink("big"), 0);
    });
}

// Each write is committed whole, wherever the power goes.
TEST(LargeFile, SurvivesPowerCuts) {
    const std::string before = letters(40'000);
    std::string after = before;
    // The 5000 bytes cross the border at 32768: 2768 go into sector 0 and 2232 into sector 1, so
    // two new sector copies have to become valid at once.
    after.replace(30'000, 5'000, std::string(5'000, '!'));
    const Folder folder;
    ASSERT_EQ(folder.start([&] { run([&] { put("big", before); }); }), 0);
    const auto write = [&] {
        run([&] {
            const int file = m2mb_fs_open("big", M2MB_O_WRONLY | M2MB_O_LARGEFILE);
            m2mb_fs_lseek(file, 30'000, M2MB_SEEK_SET);
            EXPECT_EQ(m2mb_fs_write(file, after.data() + 30'000, 5'000), 5'000);
        });
    };
    std::list<Folder> cuts;
    // The copying in the middle is many writes of one kind: every 32nd cut of it is enough.
    std::size_t count = 0;
    const auto keep_cut = [&] {
        constexpr std::size_t kAllKept = 12;  // at either end
        // Before the 25th copy is added, the twelfth from the end, number 13, goes; the first
        // twelve stay for good. When the count is a multiple of 32 nothing goes, so at 32 number
        // 20 is kept for good as well. The last twelve are there in any case.
        if (++count > 2 * kAllKept && count % 32 != 0) cuts.erase(std::prev(cuts.end(), kAllKept));
        std::filesystem::copy(folder.path(), cuts.emplace_back().path(),
                              std::filesystem::copy_options::recursive);
    };
    EXPECT_EQ(folder.start_with_cuts(write, keep_cut), 0);

    std::size_t changed = 0;
    run([&] {
        for (const Folder& cut : cuts) {
            hw::flash_folder(cut.path());
            const std::string now = content("big");
            EXPECT_TRUE(now == before || now == after);
            // What is left over does no harm.
            const std::string again(before.size(), '?');
            // The cut may have left a sector copy that the header does not name; writing the whole
            // file anew has to get past it.
            EXPECT_EQ(put("big", again), 40'000);
            EXPECT_EQ(content("big"), again);
            EXPECT_EQ(m2mb_fs_unlink("big"), 0);
            changed += now == after;
        }
    });
    // Both states have to turn up: if no cut showed the new text, or all did, the cuts would have
    // missed the moment when the header is saved.
    EXPECT_GT(changed, 0u);
    EXPECT_GT(cuts.size(), changed);
}

TEST(LargeFile, CanBeDeletedWhereverThePowerHasGone) {
    const Folder folder;
    const auto make_and_delete = [] {
        run([] {
            EXPECT_EQ(put("big", letters(100)), 100);
            EXPECT_EQ(m2mb_fs_unlink("big"), 0);
        });
    };
    std::list<Folder> cuts;
    const auto keep_cut = [&] { testing_flash::copy(folder, cuts.emplace_back()); };
    EXPECT_EQ(folder.start_with_cuts(make_and_delete, keep_cut), 0);
    run([&] {
        int deleted = 0;
        for (const Folder& cut : cuts) {
            hw::flash_folder(cut.path());
            // This cut came before the file was begun or after it was gone. The count at the end
            // makes sure that not all cuts are passed over.
            if (!is_there("big")) continue;
            EXPECT_EQ(m2mb_fs_unlink("big"), 0);
            EXPECT_FALSE(is_there("big"));
            ++deleted;
        }
        EXPECT_GT(deleted, 0);
    });
}

TEST(Folder, StaysWhenAllThatItListsIsDeleted) {
    const Folder folder;
    run([] {
        EXPECT_EQ(m2mb_fs_mkdir("songs", 0770), 0);
        EXPECT_EQ(put("songs/1", "la", M2MB_O_WRONLY | M2MB_O_CREAT), 2);
        // The names include the folder's own dot entries. In the second week the folder is empty,
        // so unlink's second try, with efs_rmdir, would delete songs itself if it took the path
        // "songs/.".
        for (int week = 0; week < 2; ++week) {
            for (const std::string& name : names("songs"))
                m2mb_fs_unlink(("songs/" + name).c_str());
            EXPECT_EQ(names("songs"), (Names{".", ".."}));
        }
    });
}

TEST(ProtectedAreas, AreClosedToModules) {
    const Folder folder;
    run([] {
        EXPECT_EQ(m2mb_fs_mkdir("nv", 0770), 0);
        EXPECT_EQ(m2mb_fs_mkdir("mod", 0770), 0);
        EXPECT_EQ(put("nv/x", "secret", M2MB_O_WRONLY | M2MB_O_CREAT), 6);
        EXPECT_EQ(put("mod/x", "own", M2MB_O_WRONLY | M2MB_O_CREAT), 3);
        // Several spellings of one place are refused, and so is a name at the root that merely
        // begins like an area, such as /nvx. No query is registered yet, so /SDA counts as
        // protected.
        for (const char* path :
             {"/nv/x", "nv/x", "//nv/x", "./nv/x", "mod/../nv/x", "/nvx", "/datatx", "datatxyz",
              "/SDA/k", "ril", "/safe", "/.efs_private"}) {
            *efs_errno_ptr() = 0;
            EXPECT_EQ(_m2mb_fs_open_checked(path, M2MB_O_RDWR | M2MB_O_CREAT, 0660, 0), -1) << path;
            EXPECT_EQ(m2mb_fs_get_errno_value(), 13u) << path;
        }
        EXPECT_EQ(_m2mb_fs_unlink_checked("nv/x", 0), -1);
        EXPECT_EQ(_m2mb_fs_fopen_checked("nv/x", "r", 0), nullptr);
        EXPECT_EQ(_m2mb_fs_opendir_checked("nv", 0), nullptr);
        EXPECT_EQ(_m2mb_fs_rename_checked("mod/x", "/nv/y", 0), -1);
        EXPECT_EQ(_m2mb_fs_rename_checked("nv/x", "mod/y", 0), -1);
        // The name nv is refused at the root; inside mod it is free.
        EXPECT_EQ(_m2mb_fs_rename_checked("mod/x", "mod/nv", 0), 0);
        EXPECT_EQ(_m2mb_fs_unlink_checked("nv/x", 1), 0);

        m2mb_fs_register_sda_query([](bool* is_protected) {
            *is_protected = false;
            return true;
        });
        EXPECT_EQ(_m2mb_fs_mkdir_checked("/SDA", 0770, 0), 0);
        // A query that cannot tell leaves /SDA protected, though the one before it has said the
        // contrary.
        m2mb_fs_register_sda_query([](bool*) { return false; });
        EXPECT_EQ(_m2mb_fs_rmdir_checked("/SDA", 0), -1);
    });
}

TEST(ProtectedAreas, HaveFilesThatModulesOnlyRead) {
    const Folder folder;
    run([] {
        constexpr char kImage[] = "/firmware/image/own.mbn";
        for (const char* path : {"/firmware", "/firmware/image"}) m2mb_fs_mkdir(path, 0770);
        EXPECT_EQ(put(kImage, "own", M2MB_O_WRONLY | M2MB_O_CREAT), 3);
        fs_firmware_file_register(kImage);
        const int file = _m2mb_fs_open_checked(kImage, M2MB_O_RDONLY, 0, 0);
        EXPECT_EQ(m2mb_fs_close(file), 0);
        M2MB_FS_FILE_T* stream = _m2mb_fs_fopen_checked(kImage, "rb", 0);
        EXPECT_EQ(m2mb_fs_fclose(stream), 0);
        for (const char* mode : {"r+", "w", "a"}) {
            EXPECT_EQ(_m2mb_fs_fopen_checked(kImage, mode, 0), nullptr) << mode;
        }
        EXPECT_EQ(_m2mb_fs_open_checked(kImage, M2MB_O_RDWR, 0, 0), -1);
        EXPECT_EQ(_m2mb_fs_truncate_checked(kImage, 0, 0), -1);
        EXPECT_EQ(_m2mb_fs_remove_checked(kImage, 0), -1);
        EXPECT_EQ(_m2mb_fs_unlink_checked(kImage, 0), -1);
        EXPECT_EQ(m2mb_fs_get_errno_value(), 13u);
        // Moving the directory above would take the image along, so that is refused too. Other
        // names in /firmware stay free, as the mkdir below shows.
        EXPECT_EQ(_m2mb_fs_rename_checked("/firmware", "/away", 0), -1);
        EXPECT_EQ(size(kImage), 3);
        EXPECT_EQ(_m2mb_fs_mkdir_checked("/firmware/mine", 0770, 0), 0);
        EXPECT_EQ(_m2mb_fs_rmdir_checked("/firmware/mine", 0), 0);
    });
}

// The file requests of modules ask the registry.
TEST(ProtectedAreas, AreClosedToEveryRoadOfModules) {
    m2mb_fs_protect_areas();
    for (const char* path : {"nv/x", "mod/../datatx/oem_app_path.ini", "/SDA"}) {
        // 1013 is EFS's own number, the module's 13 with 1000 added. Diagnostics get 0 for the
        // same paths: the areas are closed to modules, not to all callers.
        EXPECT_EQ(fs_protected_paths_check(path, FsCaller::kModule), 1013) << path;
        EXPECT_EQ(fs_protected_paths_check(path, FsCaller::kDiagnostics), 0) << path;
    }
    EXPECT_EQ(fs_protected_paths_check("mod/nv", FsCaller::kModule), 0);
}

TEST(Streams, MoveLines) {
    const Folder folder;
    run([] {
        M2MB_FS_FILE_T* file = m2mb_fs_fopen("lines", "w+");
        EXPECT_EQ(m2mb_fs_fputs("one\ntwo three\nlast", file), 0);
        // As a signed char 0xFF would be -1, the sign of failure, so the answer has to be 255.
        EXPECT_EQ(m2mb_fs_fputc(0xFF, file), 0xFF);
        EXPECT_EQ(m2mb_fs_fseek(file, 0, M2MB_SEEK_SET), 0);
        char line[8];
        EXPECT_STREQ(m2mb_fs_fgets(line, sizeof line, file), "one\n");
        EXPECT_STREQ(m2mb_fs_fgets(line, 1, file), "");
        // Eight bytes take seven characters and the ending zero, so the second line comes in two
        // pieces, and the line feed with the latter.
        EXPECT_STREQ(m2mb_fs_fgets(line, sizeof line, file), "two thr");
        EXPECT_STREQ(m2mb_fs_fgets(line, sizeof line, file), "ee\n");
        EXPECT_STREQ(m2mb_fs_fgets(line, sizeof line, file), "last\xFF");
        EXPECT_EQ(m2mb_fs_fgets(line, sizeof line, file), nullptr);
        EXPECT_EQ(m2mb_fs_fgetc(file), -1);
        EXPECT_EQ(m2mb_fs_fclose(file), 0);

        file = m2mb_fs_fopen("lines", "r");
        EXPECT_EQ(m2mb_fs_fputs("x", file), -1);
        m2mb_fs_fclose(file);
        EXPECT_EQ(m2mb_fs_fileno(file), -1);
        EXPECT_EQ(m2mb_fs_get_errno_value(), 9u);
        *efs_errno_ptr() = 305;
        EXPECT_EQ(m2mb_fs_get_errno_value(), 5u);

        file = m2mb_fs_fopen("lines", "w");
        std::string text;
        EXPECT_TRUE(testing_flash::fills_up(1, [&] {
            while (m2mb_fs_fputs("a line\n", file) == 0) text += "a line\n";
        }));
        // `text` holds the lines that were accepted. Once there is room again the same stream goes
        // on, and the content shows that the refused line left no part behind.
        EXPECT_EQ(m2mb_fs_fputs("there is room\n", file), 0);
        EXPECT_EQ(m2mb_fs_fclose(file), 0);
        EXPECT_EQ(testing_efs::content("lines"), text + "there is room\n");
    });
}

}  // namespace
