// Descriptors and names. Large files go their own way.
#include "m2m/m2mb/fs/fs.h"

#include <algorithm>
#include <iterator>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/fs/large_file.h"

namespace {

constexpr std::uint32_t kLargestWrite = 32768;

M2MB_FS_STAT_T from_efs(const efs_stat_buf& status) {
    return {
        .device = status.device,
        .inode = status.inode,
        .mode = status.mode,
        .links = status.links,
        .size = status.size,
        .user = status.owner,
        .group = status.group,
        .special_device = status.special_device,
        .accessed = status.accessed,
        .modified = status.modified,
        .changed = status.changed,
    };
}

// Cuts the data into parts of at most kLargestWrite: 70000 bytes go as 32768, 32768 and 4464. The
// loop tests at its end, so a size of 0 still makes one efs_write and its error reaches the
// caller.
int write_plain(int descriptor, const void* data, std::uint32_t size) {
    const auto* from = static_cast<const char*>(data);
    std::uint32_t done = 0;
    do {
        const std::uint32_t part = std::min(size - done, kLargestWrite);
        const int written = efs_write(descriptor, from + done, part);
        // An error after some parts answers the bytes done so far, 65536 if the third part of that
        // example fails.
        if (written < 0) return done > 0 ? static_cast<int>(done) : -1;
        done += written;
    } while (done < size);
    return done;
}

}  // namespace

int m2mb_fs_open(const char* path, std::uint32_t flags, std::uint32_t mode) {
    if ((flags & M2MB_O_CREAT) == 0) mode = 0;
    if ((flags & M2MB_O_LARGEFILE) != 0) return large_file_open(path, flags, mode);
    // The flags go on as they are, so the M2MB_O_ values have to agree with those of EFS.
    return efs_open(path, flags, static_cast<int>(mode));
}

int m2mb_fs_read(int descriptor, void* buffer, std::uint32_t size) {
    // A large file's descriptor is the EFS descriptor of its header file, so open files of the two
    // kinds do not share a number. The list has to be asked first: efs_read would answer the
    // header's bytes instead of the content.
    if (LargeFile* large = large_file_find(descriptor))
        return large_file_read(*large, buffer, size);
    return efs_read(descriptor, buffer, static_cast<std::int32_t>(size));
}

int m2mb_fs_write(int descriptor, const void* data, std::uint32_t size) {
    if (LargeFile* large = large_file_find(descriptor)) return large_file_write(*large, data, size);
    return write_plain(descriptor, data, size);
}

int m2mb_fs_close(int descriptor) {
    if (LargeFile* large = large_file_find(descriptor)) return large_file_close(*large);
    return efs_close(descriptor);
}

int m2mb_fs_lseek(int descriptor, std::int32_t offset, std::uint32_t origin) {
    if (LargeFile* large = large_file_find(descriptor)) {
        return large_file_seek(*large, offset, origin);
    }
    return efs_lseek(descriptor, offset, static_cast<int>(origin));
}

int m2mb_fs_fstat(int descriptor, M2MB_FS_STAT_T* out) {
    efs_stat_buf status;
    const LargeFile* large = large_file_find(descriptor);
    const int result =
        large != nullptr ? large_file_fstat(*large, &status) : efs_fstat(descriptor, &status);
    if (result == 0 && out != nullptr) *out = from_efs(status);
    return out != nullptr ? result : -1;
}

int m2mb_fs_stat(const char* path, M2MB_FS_STAT_T* out) {
    efs_stat_buf status;
    if (out == nullptr || efs_stat(path, &status) != 0) return -1;
    const bool is_directory = (status.mode & 0x4000) != 0;
    // Plain files are spared the search through a directory. For a large file the header's status
    // takes the place of the directory's, which gives the size of the content; any other directory
    // keeps its own status.
    if (is_directory && large_file_exists(path) && large_file_stat(path, &status) != 0) return -1;
    *out = from_efs(status);
    return 0;
}

int m2mb_fs_truncate(const char* path, std::int32_t length) {
    return large_file_exists(path) ? large_file_truncate(path, length) : efs_truncate(path, length);
}

int m2mb_fs_unlink(const char* path) {
    if (large_file_exists(path)) return large_file_unlink(path);
    if (efs_unlink(path) == 0) return 0;
    // An empty directory may be all that a power cut has left of a large file.
    const int error = *efs_errno_ptr();
    // efs_rmdir takes an empty directory. When it refuses, its own error would hide the first one,
    // so kIsDirectory is put back: the module reads 21 for a directory with files in it.
    if (error == fs_error::kIsDirectory && efs_rmdir(path) == 0) return 0;
    *efs_errno_ptr() = error;
    return -1;
}

int m2mb_fs_remove(const char* path) { return m2mb_fs_unlink(path); }

// A large file needs no way of its own here: it is a directory, and its header and sectors move
// with it.
int m2mb_fs_rename(const char* from, const char* to) { return efs_rename(from, to); }

int m2mb_fs_mkdir(const char* path, std::uint32_t mode) {
    return efs_mkdir(path, static_cast<int>(mode));
}

int m2mb_fs_rmdir(const char* path) { return efs_rmdir(path); }

int m2mb_fs_statvfs(const char* path, M2MB_FS_STATVFS_T* out) {
    efs_statfs_buf status;
    if (out == nullptr || efs_statfs(path, &status) != 0) return -1;
    *out = {status.block_size, status.block_size, status.blocks, status.free_blocks,
            status.available_blocks};
    return 0;
}

std::uint32_t m2mb_fs_get_errno_value() {
    constexpr std::uint32_t kOther = 5;
    constexpr struct {
        std::uint32_t error, value;
    } kOwn[] = {{0, 0}, {4, 84}, {5, 22}, {6, 12}, {1006, 17}};
    // The file system adds 1000 to these.
    constexpr std::uint32_t kUsual[] = {1,  2,  9,  13, 16, 18, 19,  20,  21, 24,
                                        26, 28, 29, 36, 39, 40, 110, 116, 122};
    const std::uint32_t error = *efs_errno_ptr();
    // The exact pairs go first: 1006 becomes 17, where the rule below would find no 6 in kUsual
    // and answer kOther.
    for (const auto& own : kOwn) {
        if (own.error == error) return own.value;
    }
    // The subtraction is unsigned: 1028 gives 28, while 305 wraps round to a huge number that is
    // not in the list and so becomes 5.
    const std::uint32_t usual = error - 1000;
    const bool known = std::find(std::begin(kUsual), std::end(kUsual), usual) != std::end(kUsual);
    return known ? usual : kOther;
}
