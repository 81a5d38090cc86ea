/*
 * Answers the file requests of modules from a table. Each row ties a request id to a call and
 * says, argument by argument, what must hold before the call is made: paths pass the guards, and
 * handles must belong to the calling module and still be allowed. The wrappers around open and
 * close tell the guards which path a handle came from, which later checks of that handle depend
 * on. kFiles and kIterators record who owns what and set the limits, and refuse turns a rejected
 * argument into a file result.
 */
#include "core/storage/dxi_fs/requests.h"

#include "core/kernel/dxi/block.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/storage/efs/efs.h"
#include "core/storage/efs/guard.h"

namespace {

using namespace dxi::arguments;

// One guard for each kind of handle, because a descriptor and an iterator may have the same
// number.
FsGuard g_files(FsCaller::kModule);
FsGuard g_iterators(FsCaller::kModule);

// Takes an error number, unlike the function of this name in dxi_fs.cpp, which takes an answer.
std::int32_t result_of(int error) { return error == fs_error::kNone ? 0 : dxi_fs_failure(error); }

// The word is used as a pointer just as it came, so this belongs behind text(), as in kPath.
template <FsAccess Access>
std::int32_t may_reach(std::uint32_t path) {
    return result_of(g_files.check(reinterpret_cast<const char*>(path), Access));
}

// For deleting and for both names of a rename. Opening can't use it, since whether it changes
// anything depends on the flags; may_open sees to that.
template <FsAccess Access>
std::int32_t may_change(std::uint32_t path) {
    const std::int32_t refused = may_reach<Access>(path);
    return refused != 0 ? refused : result_of(fs_change_check(reinterpret_cast<const char*>(path)));
}

// Runs at each use of a handle, so a path that becomes protected after opening is closed to the
// module from then on.
template <const FsGuard& Guard>
std::int32_t may_still_reach(std::uint32_t handle) {
    return result_of(Guard.check_handle(handle));
}

constexpr int kForNewcomers = 16;
// Declared ahead because its body needs kFiles, which in turn needs close_file.
bool holds_file();

// The last ones are for modules that have none yet, also when other services have the rest.
bool has_no_file() {
    // With 10 descriptors free beyond the kept ones, a module without files may open one, while a
    // module that has some is refused: it needs more than 16.
    return efs_free_descriptors() <= kEfsKeptDescriptors + (holds_file() ? kForNewcomers : 0);
}

int may_open(const char* path, std::uint32_t flags) {
    if (has_no_file()) return dxi_fs_failure(fs_error::kTooManyOpen);
    // Flags 0 and 1 only read. With any other bit the open counts as a change.
    return (flags & ~kDxiRead) == 0 ? 0 : result_of(fs_change_check(path));
}

int open_with_mode(const char* path, std::uint32_t flags, std::uint32_t permissions,
                   std::int32_t* file) {
    if (const int refused = may_open(path, flags)) return refused;
    const int result = dxi_FS_Open_With_Mode(path, flags, permissions, file);
    // Only after success, when *file holds a real descriptor.
    if (result == 0) g_files.opened(*file, path);
    return result;
}

int open_file(const char* path, std::uint32_t flags, std::int32_t* file) {
    if (const int refused = may_open(path, flags)) return refused;
    const int result = dxi_FS_Open(path, flags, file);
    if (result == 0) g_files.opened(*file, path);
    return result;
}

int close_file(std::int32_t file) {
    const int result = dxi_FS_Close(file);
    // If closing failed, the guard keeps the descriptor and goes on checking it.
    if (result == 0) g_files.closed(file);
    return result;
}

int open_iterator(const char* path, std::uint32_t* iterator) {
    const int result = dxi_FS_Iter_Open(path, iterator);
    if (result == 0) g_iterators.opened(*iterator, path);
    return result;
}

int close_iterator(std::uint32_t iterator) {
    // Forgotten before the close and whatever it answers, in contrast to close_file.
    g_iterators.closed(iterator);
    return dxi_FS_Iter_Close(iterator);
}

// Shares kForNewcomers with has_no_file; change the reserve in one place for both.
constexpr dxi::Owned kFiles{[](std::uint32_t file) { close_file(file); },
                            {.most = 64, .of_all = 96, .for_newcomers = kForNewcomers}};
bool holds_file() { return kFiles.newest().has_value(); }
// 56 of the 64 iterators in dxi_fs.cpp, so that modules together leave 8 to direct callers.
constexpr dxi::Owned kIterators{[](std::uint32_t iterator) { close_iterator(iterator); },
                                {.most = 16, .of_all = 56}};

constexpr auto kPath = text(flash::kLongestPath).checked(may_reach<FsAccess::kOne>);
// A renamed folder takes everything below it along, hence the check of the whole tree. Deleting
// concerns one path.
constexpr auto kTree = text(flash::kLongestPath).checked(may_change<FsAccess::kTree>);
constexpr auto kDeleted = text(flash::kLongestPath).checked(may_change<FsAccess::kOne>);
constexpr auto kFile = own(kFiles).checked(may_still_reach<g_files>);
constexpr auto kIterator = own(kIterators).checked(may_still_reach<g_iterators>);

// The descriptions stand in the order of the call's parameters. The 2 in writes(2) and reads(2) is
// the place of the byte count, counted from 0, which gives the size of the memory to check.
constexpr dxi::Row kRows[] = {
    dxi::row<open_with_mode>(kDxiFsOpenWithMode, kPath, value, value, opens(kFiles)),
    dxi::row<open_file>(kDxiFsOpen, kPath, value, opens(kFiles)),
    dxi::row<dxi_FS_Read>(kDxiFsRead, kFile, writes(2), value, out),
    dxi::row<dxi_FS_Write>(kDxiFsWrite, kFile, reads(2), value, out),
    dxi::row<close_file>(kDxiFsClose, closes(kFiles).checked(may_still_reach<g_files>)),
    dxi::row<dxi_FS_Seek>(kDxiFsSeek, kFile, value, value, out),
    dxi::row<dxi_FS_Stat>(kDxiFsStat, kPath, out),
    dxi::row<dxi_FS_Stat_With_Handle>(kDxiFsStatWithHandle, kFile, out),
    dxi::row<dxi_FS_Statvfs>(kDxiFsStatvfs, kPath, out),
    dxi::row<dxi_FS_Mk_Dir>(kDxiFsMkDir, kPath, value),
    dxi::row<dxi_FS_Rm_Dir>(kDxiFsRmDir, kPath),
    dxi::row<dxi_FS_Unlink>(kDxiFsUnlink, kDeleted),
    dxi::row<dxi_FS_Rename>(kDxiFsRename, kTree, kTree),
    dxi::row<open_iterator>(kDxiFsIterOpen, kPath, opens(kIterators)),
    dxi::row<dxi_FS_Iter_Next>(kDxiFsIterNext, kIterator, out),
    dxi::row<close_iterator>(kDxiFsIterClose,
                             closes(kIterators).checked(may_still_reach<g_iterators>)),
};

std::int32_t refuse(dxi::Refusal why) {
    switch (why) {
        case dxi::Refusal::kHandle:
            // Covers closed handles and those of other modules alike, so a module can't tell the
            // two apart.
            return dxi_fs_failure(fs_error::kBadDescriptor);
        case dxi::Refusal::kTooMany:
            return dxi_fs_failure(fs_error::kTooManyOpen);
        case dxi::Refusal::kTooLong:
            return dxi_fs_failure(fs_error::kNameTooLong);
        case dxi::Refusal::kHeapFull:
            return kDxiNoMemory;
        default:
            return dxi_fs_failure(fs_error::kBadArgument);
    }
}

// Has to be constexpr to serve as a template argument of dxi::handler.
constexpr dxi::Block kBlock{.rows = kRows, .answer = refuse};

}  // namespace

const kron_dxi_handler dxi_fs_request = dxi::handler<kBlock>;
