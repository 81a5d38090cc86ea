// Files of the module layer: descriptors, streams and directories.
//
// Calls answer -1, or null, on failure; `m2mb_fs_get_errno_value` tells why. Paths "x", "./x" and
// "/x" are one file.
//
// A file that is opened with M2MB_O_LARGEFILE holds at most 2 MB, and each write to it is committed
// whole: it copies the 32 KB around, for which there must be room, so it is not for counters. Such
// a file is a directory of its own kind: only these calls read it, and from then on `stat`,
// `truncate` and `unlink` take it for a file. Its size and content may not be changed by two tasks
// at once. The open makes a missing one, also for reading. A rename replaces none, so the old one
// is deleted first.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr std::uint32_t M2MB_O_RDONLY = 0;
inline constexpr std::uint32_t M2MB_O_WRONLY = 1;
inline constexpr std::uint32_t M2MB_O_RDWR = 2;
inline constexpr std::uint32_t M2MB_O_LARGEFILE = 0x08;
inline constexpr std::uint32_t M2MB_O_CREAT = 0x40;
inline constexpr std::uint32_t M2MB_O_EXCL = 0x80;
inline constexpr std::uint32_t M2MB_O_TRUNC = 0x200;
inline constexpr std::uint32_t M2MB_O_APPEND = 0x400;

inline constexpr std::uint32_t M2MB_SEEK_SET = 0;
inline constexpr std::uint32_t M2MB_SEEK_CUR = 1;
inline constexpr std::uint32_t M2MB_SEEK_END = 2;  // of a large file: the offset is subtracted

struct M2MB_FS_STAT_T {
    std::uint32_t device;
    std::uint32_t inode;
    std::uint16_t mode;  // 0x4000 marks a directory
    std::uint8_t links;
    std::uint32_t size;
    std::uint16_t user, group;
    std::uint32_t special_device;
    std::uint32_t accessed, modified, changed;  // seconds since 1970
    bool is_directory() const { return (mode & 0x4000) != 0; }
};
static_assert(sizeof(M2MB_FS_STAT_T) == 36 && offsetof(M2MB_FS_STAT_T, size) == 12);

struct M2MB_FS_STATVFS_T {
    std::uint32_t block_size;
    std::uint32_t fragment_size;  // the same
    std::uint32_t blocks, free_blocks, available_blocks;
};
static_assert(sizeof(M2MB_FS_STATVFS_T) == 20);

// ---- Open files

// `mode` counts when the file is created.
int m2mb_fs_open(const char* path, std::uint32_t flags, std::uint32_t mode = 0);
int m2mb_fs_read(int descriptor, void* buffer, std::uint32_t size);
// The bytes written before an error, or -1 when there are none.
int m2mb_fs_write(int descriptor, const void* data, std::uint32_t size);
int m2mb_fs_close(int descriptor);
int m2mb_fs_lseek(int descriptor, std::int32_t offset, std::uint32_t origin);
int m2mb_fs_fstat(int descriptor, M2MB_FS_STAT_T* out);

// ---- Names

int m2mb_fs_stat(const char* path, M2MB_FS_STAT_T* out);
int m2mb_fs_truncate(const char* path, std::int32_t length);
int m2mb_fs_unlink(const char* path);  // a file, or an empty directory
int m2mb_fs_remove(const char* path);  // the same
// Replaces a file of that name, whole or not at all.
int m2mb_fs_rename(const char* from, const char* to);
int m2mb_fs_mkdir(const char* path, std::uint32_t mode);
int m2mb_fs_rmdir(const char* path);  // an empty one
int m2mb_fs_statvfs(const char* path, M2MB_FS_STATVFS_T* out);

// ---- Streams: at most 32 at a time, 19 of them for one customer module. Up to 1 KB of what one
// was given waits in memory for a flush, a seek or the close: a power cut loses it.

struct M2MB_FS_FILE_T;

M2MB_FS_FILE_T* m2mb_fs_fopen(const char* path, const char* mode);
std::uint32_t m2mb_fs_fread(void* buffer, std::uint32_t size, std::uint32_t count,
                            M2MB_FS_FILE_T* stream);  // whole items
// All of them or, where there is no room, none: they can be written again. Nor does a power cut
// leave a part. The same holds for the text of `m2mb_fs_fputs`.
std::uint32_t m2mb_fs_fwrite(const void* data, std::uint32_t size, std::uint32_t count,
                             M2MB_FS_FILE_T* stream);
// The stream ends in any case. -1: its last data found no room; `m2mb_fs_fflush` tells it before.
int m2mb_fs_fclose(M2MB_FS_FILE_T* stream);
int m2mb_fs_fseek(M2MB_FS_FILE_T* stream, std::int32_t offset, std::uint32_t origin);
int m2mb_fs_ftell(M2MB_FS_FILE_T* stream);
int m2mb_fs_fflush(M2MB_FS_FILE_T* stream);  // null: all of them
int m2mb_fs_fileno(M2MB_FS_FILE_T* stream);
int m2mb_fs_fgetc(M2MB_FS_FILE_T* stream);  // -1 also at the end
// The line with its line feed, at most `size` - 1 characters. Null when there is none.
char* m2mb_fs_fgets(char* buffer, std::int32_t size, M2MB_FS_FILE_T* stream);
int m2mb_fs_fputc(int character, M2MB_FS_FILE_T* stream);  // the character
int m2mb_fs_fputs(const char* text, M2MB_FS_FILE_T* stream);

// ---- Directories: at most 16 open at a time, 14 of them by customer modules, and ten by one

struct M2MB_FS_DIR_T;

struct M2MB_FS_DIRENT_T {
    char name[1024];
};

M2MB_FS_DIR_T* m2mb_fs_opendir(const char* path);
// "." and ".." too. Null at the end; the entry is good until the next call for the directory.
const M2MB_FS_DIRENT_T* m2mb_fs_readdir(M2MB_FS_DIR_T* directory);
int m2mb_fs_closedir(M2MB_FS_DIR_T* directory);

// The calling task's last error as modules know it: 0, or the usual number (2: no such file).
std::uint32_t m2mb_fs_get_errno_value();

// ---- For callers that act for a customer module: with `trusted` 0 the system's own areas are
// refused.

int _m2mb_fs_open_checked(const char* path, std::uint32_t flags, std::uint32_t mode,
                          std::uint32_t trusted);
int _m2mb_fs_unlink_checked(const char* path, std::uint32_t trusted);
int _m2mb_fs_truncate_checked(const char* path, std::int32_t length, std::uint32_t trusted);
int _m2mb_fs_stat_checked(const char* path, M2MB_FS_STAT_T* out, std::uint32_t trusted);
int _m2mb_fs_mkdir_checked(const char* path, std::uint32_t mode, std::uint32_t trusted);
int _m2mb_fs_rmdir_checked(const char* path, std::uint32_t trusted);
int _m2mb_fs_statvfs_checked(const char* path, M2MB_FS_STATVFS_T* out, std::uint32_t trusted);
int _m2mb_fs_remove_checked(const char* path, std::uint32_t trusted);
int _m2mb_fs_rename_checked(const char* from, const char* to, std::uint32_t trusted);
M2MB_FS_FILE_T* _m2mb_fs_fopen_checked(const char* path, const char* mode, std::uint32_t trusted);
M2MB_FS_DIR_T* _m2mb_fs_opendir_checked(const char* path, std::uint32_t trusted);

// Secure storage says whether its area "/SDA" is protected. While nobody answers, it is.
using m2mb_fs_sda_query = bool (*)(bool* is_protected);  // false: it cannot tell
void m2mb_fs_register_sda_query(m2mb_fs_sda_query query);

// Closes the areas to the modules' other road to the files, too. Before the first module runs.
void m2mb_fs_protect_areas();
