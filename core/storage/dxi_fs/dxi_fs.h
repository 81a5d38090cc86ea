// The platform API's file service. Firmware code calls it directly; customer modules reach the same
// calls through requests.h.
//
// Calls return 0 or a negative result, and leave the file system's error number in `errno` as well.
#pragma once

#include <cstdint>

#include "core/storage/efs/efs.h"

// Open flags
inline constexpr std::uint32_t kDxiRead = 1;  // 0 too
inline constexpr std::uint32_t kDxiWrite = 2;
inline constexpr std::uint32_t kDxiReadWrite = 4;
inline constexpr std::uint32_t kDxiCreate = 8;
inline constexpr std::uint32_t kDxiExclusive = 0x10;
inline constexpr std::uint32_t kDxiTruncate = 0x20;
inline constexpr std::uint32_t kDxiAppend = 0x40;

// Origins of a seek
inline constexpr std::uint32_t kDxiFromStart = 1;
inline constexpr std::uint32_t kDxiFromCurrent = 2;
inline constexpr std::uint32_t kDxiFromEnd = 4;

inline constexpr int kDxiBadParameter = -2;
inline constexpr int kDxiNoMemory = -3;
inline constexpr int kDxiBusy = -6;
inline constexpr int kDxiNotFound = -7;
inline constexpr int kDxiTimeout = -9;
inline constexpr int kDxiExists = -12;

using dxi_fs_stat = efs_stat_buf;
using dxi_fs_statvfs = efs_statfs_buf;

inline constexpr std::uint8_t kDxiFile = 1;
inline constexpr std::uint8_t kDxiDirectory = 2;

struct dxi_fs_entry {
    char name[768];
    std::uint8_t kind;  // 0 after the last entry
    std::uint8_t padding[3];
    dxi_fs_stat status;
    std::uint32_t zero;
};
static_assert(sizeof(dxi_fs_entry) == 820);

// Permission bits: 1 read, 2 write, 4 execute for the owner, 8 to 0x20 for the group, 0x40 to 0x100
// for all others.
int dxi_FS_Open_With_Mode(const char* path, std::uint32_t flags, std::uint32_t permissions,
                          std::int32_t* descriptor);
int dxi_FS_Open(const char* path, std::uint32_t flags, std::int32_t* descriptor);
int dxi_FS_Read(std::int32_t descriptor, void* buffer, std::uint32_t count, std::uint32_t* done);
int dxi_FS_Write(std::int32_t descriptor, const void* data, std::uint32_t count,
                 std::uint32_t* done);
int dxi_FS_Close(std::int32_t descriptor);
int dxi_FS_Seek(std::int32_t descriptor, std::int64_t offset, std::uint32_t origin,
                std::int64_t* position);
int dxi_FS_Stat(const char* path, dxi_fs_stat* out);
int dxi_FS_Stat_With_Handle(std::int32_t descriptor, dxi_fs_stat* out);
int dxi_FS_Statvfs(const char* path, dxi_fs_statvfs* out);
int dxi_FS_Mk_Dir(const char* path, std::uint32_t permissions);
int dxi_FS_Rm_Dir(const char* path);
int dxi_FS_Unlink(const char* path);
int dxi_FS_Rename(const char* from, const char* to);

// At most 64 iterators at a time; 0 is none of them. An all-zero entry follows the last one.
int dxi_FS_Iter_Open(const char* path, std::uint32_t* iterator);
int dxi_FS_Iter_Next(std::uint32_t iterator, dxi_fs_entry* entry);
int dxi_FS_Iter_Close(std::uint32_t iterator);

// For services that answer for these calls: keeps the error number, and gives its result.
int dxi_fs_failure(int error);
