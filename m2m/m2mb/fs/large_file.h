// Large files: a directory that holds a header file and sectors of 32 KB, each in one of two
// copies. The header says which copies count. A write makes new copies, then one write of the
// header commits them all, then the old copies go: after a power cut the file is as it was before
// the write or after it. What a cut leaves behind is overwritten or deleted by later calls.
#pragma once

#include <cstdint>

#include "core/storage/efs/efs.h"

// Results are those of fs.h.

bool large_file_exists(const char* path);  // leaves the error number alone
int large_file_open(const char* path, std::uint32_t flags, std::uint32_t mode);
int large_file_stat(const char* path, efs_stat_buf* out);
int large_file_truncate(const char* path, std::int32_t length);
int large_file_unlink(const char* path);

// An open one. Its descriptor is that of its header file.
struct LargeFile {
    int header;
    std::uint32_t flags;
    std::uint32_t position;
    char path[1024];
};
LargeFile* large_file_find(int descriptor);  // null: a plain file

int large_file_read(LargeFile& file, void* buffer, std::uint32_t size);
int large_file_write(LargeFile& file, const void* data, std::uint32_t size);
int large_file_seek(LargeFile& file, std::int32_t offset, std::uint32_t origin);
int large_file_fstat(const LargeFile& file, efs_stat_buf* out);
int large_file_close(LargeFile& file);
