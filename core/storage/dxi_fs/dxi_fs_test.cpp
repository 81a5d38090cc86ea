/*
 * Tests the file calls in two ways: the first three tests call them directly, as firmware does,
 * and the DxiFsRequests tests send numbered requests through dxi_fs_request, as a module does.
 * Each test makes its own Folder first. Flags, request ids and results are mostly written as plain
 * numbers, so a changed constant in the headers fails here. The last test installs its own module
 * access, with a chosen caller and memory range, and plays the end of a module by hand.
 */
#include "core/storage/dxi_fs/dxi_fs.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "core/storage/dxi_fs/requests.h"
#include "core/storage/efs/protected_paths.h"
#include "platform/flash/testing.h"

namespace {

using testing_flash::Folder;

// Returns void because ASSERT_EQ needs that. A failed assertion leaves only this function, and the
// test goes on.
void put(const char* path, const std::string& text) {
    ASSERT_EQ(efs_put(path, text.data(), text.size(), 0x80042, 0777), 0);
}

// Reads at most 100 bytes and cuts the text to what was read. A file that can't be opened gives a
// text that no test writes, so a comparison fails with a readable message.
std::string content(const char* path) {
    std::string text(100, '\0');
    std::int32_t file;
    std::uint32_t done = 0;
    if (dxi_FS_Open(path, 1, &file) != 0) return "(none)";
    EXPECT_EQ(dxi_FS_Read(file, text.data(), text.size(), &done), 0);
    EXPECT_EQ(dxi_FS_Close(file), 0);
    return text.substr(0, done);
}

TEST(DxiFs, TranslatesFlagsAndPermissions) {
    const Folder folder;
    std::int32_t file;
    std::uint32_t done;
    std::int64_t position;
    // 0x2A is write, create and truncate. The permissions are everything for the owner and reading
    // for others, seen below as 0704.
    EXPECT_EQ(dxi_FS_Open_With_Mode("f", 0x2A, 7 | 0x40, &file), 0);
    EXPECT_EQ(dxi_FS_Write(file, "0123", 4, &done), 0);
    // The file is open for writing only: error 1009, which has the result -150002.
    EXPECT_EQ(dxi_FS_Read(file, &done, 1, &done), -150002);
    dxi_fs_stat status;
    EXPECT_EQ(dxi_FS_Stat_With_Handle(file, &status), 0);
    EXPECT_EQ(status.mode, 0x8000 | 0704);
    EXPECT_EQ(status.size, 4u);
    EXPECT_EQ(dxi_FS_Close(file), 0);

    // 0x44 is read-write and append.
    EXPECT_EQ(dxi_FS_Open("f", 0x44, &file), 0);
    // One before the end of four bytes is 3.
    EXPECT_EQ(dxi_FS_Seek(file, -1, 4, &position), 0);
    EXPECT_EQ(position, 3);
    // Origin 0 is none of the three, and in the next call the offset doesn't fit in 32 bits.
    EXPECT_EQ(dxi_FS_Seek(file, 0, 0, &position), -2);
    EXPECT_EQ(dxi_FS_Seek(file, std::int64_t{1} << 32, 1, &position), -2);
    // The position is 3, yet the byte lands after the four others because the file is open for
    // appending.
    EXPECT_EQ(dxi_FS_Write(file, "4", 1, &done), 0);
    EXPECT_EQ(content("f"), "01234");
    // 0x1A is write, create and exclusive, which fails because the file exists.
    EXPECT_EQ(dxi_FS_Open("f", 0x1A, &file), -12);
}

TEST(DxiFs, ErrorsHaveTheirResults) {
    const Folder folder;
    const struct {
        int error, result;
    } kCases[] = {{5, -2},      {6, -3},         {1016, -6},      {1002, -7},      {1110, -9},
                  {1006, -12},  {1001, -150001}, {1009, -150002}, {1013, -150003}, {1040, -150014},
                  {4, -150015}, {1122, -150017}, {305, -150018},  {1005, -150018}};
    // 305 and 1005 have no row and share the result for unknown errors.
    for (const auto& c : kCases) EXPECT_EQ(dxi_fs_failure(c.error), c.result) << c.error;
    EXPECT_EQ(dxi_FS_Rm_Dir("none"), -7);
    // The loop above left 1005 in both places, so 1002 can only come from the failed removal.
    EXPECT_EQ(errno, 1002);
    EXPECT_EQ(*efs_errno_ptr(), 1002);
}

TEST(DxiFs, IteratorsGoDeeperThanDirectories) {
    const Folder folder;
    put("d/b", "1");
    EXPECT_EQ(dxi_FS_Mk_Dir("d/a", 0774), 0);
    std::uint32_t iterator, last = 0;
    EXPECT_EQ(dxi_FS_Iter_Open("d", &iterator), 0);
    dxi_fs_entry entry;
    std::string names;
    while (dxi_FS_Iter_Next(iterator, &entry) == 0 && entry.kind != 0) {
        names += std::string(entry.name) + std::to_string(entry.kind) + " ";
    }
    // The digit after each name is its kind. "a" comes before "b" although it was made later.
    EXPECT_EQ(names, ".2 ..2 a2 b1 ");
    const dxi_fs_entry nothing{};
    EXPECT_EQ(std::memcmp(&entry, &nothing, sizeof entry), 0);

    // The first iterator has reached its end but is still open, so 63 more fill the table of 64
    // and the next one is refused.
    for (int i = 1; i < 64; ++i) EXPECT_EQ(dxi_FS_Iter_Open("d", &last), 0);
    EXPECT_EQ(dxi_FS_Iter_Open("d", &last), -150008);
    EXPECT_EQ(dxi_FS_Iter_Close(iterator), 0);
    EXPECT_EQ(dxi_FS_Iter_Close(iterator), -2);
    EXPECT_EQ(dxi_FS_Iter_Next(0, &entry), -2);
}

// ---- Requests of modules

template <typename... Words>
std::int32_t request(std::uint32_t id, Words... words) {
    // Words not given are 0, up to the twelve that a handler takes. The cast also takes pointers,
    // so this needs addresses of 32 bits.
    std::uint32_t all[12] = {(std::uint32_t)words...};
    return dxi_fs_request(id, all[0], all[1], all[2], all[3], all[4], all[5], all[6], all[7],
                          all[8], all[9], all[10], all[11]);
}

// Gives 0 for a module and 1 for other callers. 0 is the refusal: below, modules are turned away
// while content() can still read the file.
int refuse(const char*, FsCaller caller) { return caller != FsCaller::kModule; }

TEST(DxiFsRequests, ReachEveryCall) {
    const Folder folder;
    std::int32_t file = 0;
    std::uint32_t done = 0, iterator = 0;
    std::int64_t position = 0;
    dxi_fs_stat status;
    dxi_fs_statvfs space;
    dxi_fs_entry entry;
    char text[10] = {};
    // The ids run from 65836 to 65851 in the order of the enum in requests.h.
    EXPECT_EQ(request(65845, "mod", 7), 0);
    EXPECT_EQ(request(65836, "mod/a", 0x2A, 7, &file), 0);
    EXPECT_EQ(request(65839, file, "0123456789", 10, &done), 0);
    EXPECT_EQ(request(65840, file), 0);
    EXPECT_EQ(request(65837, "mod/a", 1, &file), 0);
    // A 64-bit offset takes two words, the low one first: -2 and -1 together are -2. Two before
    // the end of ten bytes is 8.
    EXPECT_EQ(request(65841, file, -2, -1, 4, &position), 0);
    EXPECT_EQ(position, 8);
    // Ten bytes are asked for and two are left. The zeros in text end the string.
    EXPECT_EQ(request(65838, file, text, 10, &done), 0);
    EXPECT_STREQ(text, "89");
    EXPECT_EQ(request(65843, file, &status), 0);
    EXPECT_EQ(request(65842, "mod/a", &status), 0);
    EXPECT_EQ(status.size, 10u);
    EXPECT_EQ(request(65844, "/", &space), 0);
    EXPECT_EQ(space.block_size, 2048u);
    // Moves the file out of "mod", so that the folder is empty when it is removed below.
    EXPECT_EQ(request(65848, "mod/a", "b"), 0);
    EXPECT_EQ(request(65849, "mod", &iterator), 0);
    EXPECT_EQ(request(65850, iterator, &entry), 0);
    EXPECT_STREQ(entry.name, ".");
    EXPECT_EQ(request(65851, iterator), 0);
    EXPECT_EQ(request(65846, "mod"), 0);
    EXPECT_EQ(request(65847, "b"), 0);
    // Ids without a row are answered with -1, not with a file result.
    EXPECT_EQ(request(65852), -1);
    EXPECT_EQ(request(65935), -1);
}

TEST(DxiFsRequests, ReachNothingThatIsProtected) {
    const Folder folder;
    static const char* const kPaths[] = {"/datatx/private/"};
    put("datatx/private/key", "secret");
    const int opened_by_firmware = efs_open("datatx/private/key", 0);
    std::int32_t file, late;
    std::uint32_t word;
    char text[10];
    // Opened before the path is protected. The read through it below is refused all the same, so
    // protection is checked at each use and not just on opening.
    EXPECT_EQ(request(65837, "/datatx/private/key", 1, &late), 0);
    ASSERT_TRUE(fs_protected_paths_register(kPaths, 1, refuse));

    EXPECT_EQ(request(65837, "/datatx/private/key", 1, &file), -150003);
    EXPECT_EQ(request(65838, late, text, 10, &word), -150003);
    // A valid descriptor, but not one the module opened, so it counts as a bad descriptor.
    EXPECT_EQ(request(65838, opened_by_firmware, text, 10, &word), -150002);
    EXPECT_EQ(request(65840, opened_by_firmware), -150002);
    EXPECT_EQ(request(65849, "datatx/private", &word), -150003);
    // Moving a folder above a protected path would take the protected files along. The next
    // request shows that the new name is checked too.
    EXPECT_EQ(request(65848, "datatx", "mod"), -150003);
    EXPECT_EQ(request(65848, "mod", "datatx/private/x"), -150003);
    EXPECT_EQ(content("datatx/private/key"), "secret");
}

// The access functions below are lambdas without captures, so what they look at has to be global.
std::uint32_t g_begin, g_end;
std::uint32_t g_caller = 1;
TEST(DxiFsRequests, LeaveDescriptorsToTheFirmware) {
    const Folder folder;
    put("f", "1");
    std::int32_t file = 0, result = 0;
    while (result == 0) result = request(65837, "f", 1, &file);
    EXPECT_EQ(result, -150008);
    // The module is stopped by a limit, not by a full table: 64 descriptors are still free.
    EXPECT_EQ(efs_free_descriptors(), 32 + 32) << "for the firmware, and for other modules";
    int iterators = 0;
    for (std::uint32_t iterator; request(65849, "/", &iterator) == 0;) ++iterators;
    // The most that kIterators lets one module hold.
    EXPECT_EQ(iterators, 16);
}

TEST(DxiFsRequests, ReadButDoNotChangeWhatTheFirmwareHasBrought) {
    const Folder folder;
    put("firmware/image/own.mbn", "own");
    put("firmware/image/theirs", "theirs");
    fs_firmware_file_register("/firmware/image/own.mbn");
    std::int32_t file = 0;
    EXPECT_EQ(request(65837, "firmware/image/own.mbn", 1, &file), 0);
    EXPECT_EQ(request(65840, file), 0);
    constexpr std::int32_t kRefused = -150003;
    EXPECT_EQ(request(65837, "firmware/image/own.mbn", 2, &file), kRefused);
    EXPECT_EQ(request(65847, "firmware/image/own.mbn"), kRefused);
    // Renaming a folder above the file would move it as well, however the path is written.
    for (const char* path : {"firmware/image/own.mbn", "firmware/image", "/firmware/"}) {
        EXPECT_EQ(request(65848, path, "away"), kRefused) << path;
    }
    // A rename may not replace the file either, while the unregistered neighbour in the same
    // folder can be moved and deleted.
    EXPECT_EQ(request(65848, "firmware/image/theirs", "firmware/image/own.mbn"), kRefused);
    EXPECT_EQ(request(65848, "firmware/image/theirs", "firmware/image/new"), 0);
    EXPECT_EQ(request(65847, "firmware/image/new"), 0);
    EXPECT_EQ(content("firmware/image/own.mbn"), "own");
}

// Kept from on_end, so that the test can end a module when it wants to.
void (*g_ended)(std::uint32_t module);

TEST(DxiFsRequests, LeaveForeignMemoryAlone) {
    const Folder folder;
    put("f", "0123456789");
    struct {
        char path[2];
        std::int32_t file;
        std::uint32_t done;
        char text[8];
        char foreign[8];
    } module = {{'f', '\0'}, 0, 0, {}, {}};
    g_begin = reinterpret_cast<std::uint32_t>(&module);
    // The module's memory stops where foreign begins, directly after the eight bytes of text.
    g_end = reinterpret_cast<std::uint32_t>(module.foreign);
    dxi_set_module_access({
        .caller = [] { return g_caller; },
        .may_use =
            [](std::uint32_t address, std::uint32_t size, bool) {
                // Subtracts rather than adds, since address + size could wrap around for a size of
                // -1. The test of address against g_end comes first and keeps the difference from
                // going below 0. For text the difference is 8, so 8 bytes pass and 9 don't.
                return address >= g_begin && address <= g_end && size <= g_end - address;
            },
        .on_end = [](void (*ended)(std::uint32_t)) { g_ended = ended; },
    });
    EXPECT_EQ(request(65837, module.path, 1, &module.file), 0);
    EXPECT_EQ(request(65838, module.file, module.text, 9, &module.done), -2);
    EXPECT_EQ(request(65838, module.file, module.text, -1, &module.done), -2);
    EXPECT_EQ(request(65838, module.file, module.text, 8, module.foreign), -2);
    EXPECT_EQ(request(65838, module.file, 0, 1, &module.done), -2);
    // The literal lies outside the struct and is therefore foreign, though the same path in
    // module.path was accepted.
    EXPECT_EQ(request(65837, "f", 1, &module.file), -2);
    EXPECT_EQ(request(65837, 0, 1, &module.file), -2);
    // A path that ends where the module does.
    std::memset(module.text, 'f', sizeof module.text);
    // No terminator comes before g_end. The zeros in foreign would supply one, so a check that
    // read too far would let this path through.
    EXPECT_EQ(request(65847, module.text), -2);
    EXPECT_EQ(request(65838, module.file, module.text, 8, &module.done), 0);
    EXPECT_EQ(std::string(module.text, 8), "01234567");

    // Another module has nothing of it, and its end closes the file.
    g_caller = 2;
    EXPECT_EQ(request(65840, module.file), -150002);
    // The end of module 2 must leave the file of module 1 open. The request after it proves that:
    // it fails for its memory, with -2, and not for its descriptor.
    g_ended(2);
    g_caller = 1;
    EXPECT_EQ(request(65843, module.file, module.text), -2) << "open, but 44 bytes are too many";
    g_ended(1);
    EXPECT_EQ(request(65840, module.file), -150002);
    // Asks efs directly: the descriptor was really closed and not just taken from the module.
    EXPECT_EQ(efs_close(module.file), -1);
}

}  // namespace
