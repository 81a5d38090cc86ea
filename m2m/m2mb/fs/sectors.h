// The files in the directory of a large file.
#pragma once

#include <cstdint>
#include <span>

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

bool is_sector_name(const char* name);

// The bytes that the sector holds, 0 for one beyond the end, or -1.
int sector_read(const char* path, const LargeFileHeader& header, std::uint32_t sector,
                std::uint32_t offset, void* buffer, std::uint32_t size);
bool sector_create(const char* path, const LargeFileHeader& header,
                   std::uint32_t sector);  // if missing
// Writes the other copy and makes it the one that counts in `header`: the old bytes up to `offset`,
// the data, and with `Rest::kKept` the old bytes behind it.
enum class Rest : bool { kCut, kKept };
bool sector_replace(const char* path, LargeFileHeader* header, std::uint32_t sector,
                    std::uint32_t offset, std::span<const std::uint8_t> data, Rest rest);
// Deletes the copies that counted in `old` and no longer do.
void sectors_discard(const char* path, const LargeFileHeader& old, const LargeFileHeader& now);

int file_size(const char* path, const LargeFileHeader& header);  // or -1
