// The files in the directory of a large file.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/owned.h"

inline constexpr std::uint32_t kSectorSize = 32768;
inline constexpr std::uint32_t kMostSectors = 64;

struct LargeFileHeader {
    std::uint32_t sectors = 0;
    std::uint64_t copies = 0;  // bit n: the copy of sector n that counts

    std::uint32_t copy(std::uint32_t sector) const { return copies >> sector & 1; }
};

// The descriptor is that of the header file. A new file reads as no sectors.
bool header_load(int descriptor, LargeFileHeader* header);
bool header_save(int descriptor, const LargeFileHeader& header);

inline constexpr char kLargeFileHeader[] = "m2mb_fs_posix_large_files.sector0";

struct LargeFilePath {
    LargeFilePath(const char* path, const char* name);
    LargeFilePath(const char* path, std::uint32_t sector, std::uint32_t copy);

    char text[1024 + 256];
};

using SectorBuffer = m2mb::Ptr<std::uint8_t[]>;
SectorBuffer sector_buffer();  // empty, with the error number set, when there is no memory

// The bytes that the sector holds, 0 for one beyond the end, or -1.
int sector_read(const char* path, const LargeFileHeader& header, std::uint32_t sector,
                std::uint32_t offset, void* buffer, std::uint32_t size);
// Writes the other copy and makes it the one that counts in `header`.
bool sector_replace(const char* path, LargeFileHeader* header, std::uint32_t sector,
                    const void* data, std::uint32_t size);
// Deletes the copies that counted in `old` and no longer do.
void sectors_discard(const char* path, const LargeFileHeader& old, const LargeFileHeader& now);

int file_size(const char* path, const LargeFileHeader& header);  // or -1
