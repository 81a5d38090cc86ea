#include "m2m/m2mb/fs/sectors.h"

#include <cstdio>

#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::size_t kHeaderSize = 10;
constexpr int kMode = 0660;

}  // namespace

bool header_load(int descriptor, LargeFileHeader* header) {
    std::uint8_t bytes[kHeaderSize];
    if (efs_lseek(descriptor, 0, 0) < 0) return false;
    const int size = efs_read(descriptor, bytes, sizeof bytes);
    if (size < 0) return false;
    *header = {};
    if (size == 0) return true;
    ByteReader in(bytes, size);
    header->sectors = in.le16();
    header->copies = in.le64();
    if (in.ok() && header->sectors <= kMostSectors) return true;
    *efs_errno_ptr() = fs_error::kHostFault;
    return false;
}

bool header_save(int descriptor, const LargeFileHeader& header) {
    std::uint8_t bytes[kHeaderSize];
    ByteWriter out(bytes, sizeof bytes);
    out.le16(header.sectors);
    out.le64(header.copies);
    return efs_lseek(descriptor, 0, 0) == 0 &&
           efs_write(descriptor, bytes, sizeof bytes) == kHeaderSize;
}

LargeFilePath::LargeFilePath(const char* path, const char* name) {
    std::snprintf(text, sizeof text, "%s/%s", path, name);
}

LargeFilePath::LargeFilePath(const char* path, std::uint32_t sector, std::uint32_t copy) {
    std::snprintf(text, sizeof text, "%s/%u.%u", path, unsigned(sector), unsigned(copy));
}

SectorBuffer sector_buffer() {
    SectorBuffer buffer(static_cast<std::uint8_t*>(m2mb_os_malloc(kSectorSize)));
    if (buffer == nullptr) *efs_errno_ptr() = fs_error::kNoMemory;
    return buffer;
}

int sector_read(const char* path, const LargeFileHeader& header, std::uint32_t sector,
                std::uint32_t offset, void* buffer, std::uint32_t size) {
    if (sector >= header.sectors) return 0;
    const LargeFilePath name(path, sector, header.copy(sector));
    const int file = efs_open(name.text, kEfsRead);
    if (file < 0) return -1;
    const int done = efs_lseek(file, offset, 0) < 0 ? -1 : efs_read(file, buffer, size);
    efs_close(file);
    return done;
}

bool sector_replace(const char* path, LargeFileHeader* header, std::uint32_t sector,
                    const void* data, std::uint32_t size) {
    const LargeFilePath name(path, sector, 1 - header->copy(sector));
    if (efs_put(name.text, data, size, kEfsCreate, kMode) != 0) return false;
    header->copies ^= std::uint64_t{1} << sector;
    if (sector >= header->sectors) header->sectors = sector + 1;
    return true;
}

void sectors_discard(const char* path, const LargeFileHeader& old, const LargeFileHeader& now) {
    for (std::uint32_t sector = 0; sector < old.sectors; ++sector) {
        const bool counts = sector < now.sectors && old.copy(sector) == now.copy(sector);
        if (!counts) efs_unlink(LargeFilePath(path, sector, old.copy(sector)).text);
    }
}

int file_size(const char* path, const LargeFileHeader& header) {
    if (header.sectors == 0) return 0;
    const std::uint32_t last = header.sectors - 1;
    efs_stat_buf status;
    if (efs_stat(LargeFilePath(path, last, header.copy(last)).text, &status) != 0) return -1;
    return last * kSectorSize + status.size;
}
