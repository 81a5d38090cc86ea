// The file system as firmware code uses it. Calls answer -1 (or null) on failure and leave the
// reason in the calling task's error number. They never wait for another task.
//
// Paths: "x", "./x" and "/x" are one file; names have at most 255 characters, paths 1023.
#pragma once

#include <cstdint>

#include "platform/flash/fs_error.h"

// The calling task's last error, `fs_error::Number`. A call that succeeds leaves it as it is.
int* efs_errno_ptr();

// Flags. All other bits are ignored, but for kEfsDirectories in `efs_put`.
inline constexpr std::uint32_t kEfsRead = 0;
inline constexpr std::uint32_t kEfsWrite = 1;
inline constexpr std::uint32_t kEfsReadWrite = 2;
inline constexpr std::uint32_t kEfsCreate = 0x40;
inline constexpr std::uint32_t kEfsExclusive = 0x80;
inline constexpr std::uint32_t kEfsTruncate = 0x200;
inline constexpr std::uint32_t kEfsAppend = 0x400;
inline constexpr std::uint32_t kEfsDirectories = 0x80000;  // make the missing ones

// ---- Whole files

// Replaces the file in one step, whatever it held; 0 on success.
int efs_put(const char* path, const void* data, std::int32_t size, std::uint32_t flags, int mode);
// The file must be exactly `size` bytes long, else error 305. Returns `size`.
int efs_get(const char* path, void* buffer, std::int32_t size);

// ---- Open files. Descriptors are greater than 0.

int efs_open(const char* path, std::uint32_t flags, int mode = 0);
int efs_free_descriptors();  // how many more files can be open
// Tools and customer modules leave as many to the firmware.
inline constexpr int kEfsKeptDescriptors = 32, kEfsKeptDirectories = 2;
int efs_close(int descriptor);
int efs_read(int descriptor, void* buffer, std::int32_t count);
int efs_write(int descriptor, const void* data, std::int32_t count);  // all of it, or -1
int efs_lseek(int descriptor, std::int32_t offset, int whence);       // 0 start, 1 current, 2 end

// ---- Names

int efs_truncate(const char* path, std::int32_t length);
int efs_unlink(const char* path);  // not a directory
int efs_rename(const char* from, const char* to);
int efs_mkdir(const char* path, int mode);
int efs_rmdir(const char* path);
int efs_chmod(const char* path, int mode);
int efs_chown(const char* path, int owner, int group);  // -1: as it is

// ---- Status

struct efs_stat_buf {
    std::uint16_t device;
    std::uint32_t inode;
    std::uint16_t mode;  // 0x4000 a directory, 0x8000 a file, and the permissions
    std::uint8_t links;
    std::uint32_t size;
    std::uint32_t block_size;
    std::uint32_t blocks;
    std::uint32_t accessed, modified, changed;  // seconds since 1970
    std::uint32_t special_device;
    std::uint16_t owner, group;
};
static_assert(sizeof(efs_stat_buf) == 44);

int efs_stat(const char* path, efs_stat_buf* out);
int efs_fstat(int descriptor, efs_stat_buf* out);

struct efs_statfs_buf {
    std::uint32_t block_size;
    std::uint32_t blocks, free_blocks, available_blocks;
    std::uint32_t files, free_files;
    std::uint32_t longest_name;
    std::uint32_t largest_write;
};

int efs_statfs(const char* path, efs_statfs_buf* out);
int efs_fstatfs(int descriptor, efs_statfs_buf* out);

// ---- Directories: at most 16 open at a time

struct efs_dir;

struct efs_dirent {
    efs_stat_buf status;
    char name[256];
    bool is_directory() const { return (status.mode & 0x4000) != 0; }
};

efs_dir* efs_opendir(const char* path);
int efs_free_directories();
// "." and ".." first, then the names in order. Null at the end; the entry is good until the next
// call for the same directory.
efs_dirent* efs_readdir(efs_dir* directory);
int efs_closedir(efs_dir* directory);
