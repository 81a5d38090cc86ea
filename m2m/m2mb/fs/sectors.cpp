#include "m2m/m2mb/fs/sectors.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::size_t kHeaderSize = 10;
constexpr int kMode = 0660;
constexpr std::uint32_t kPieceSize = 256;

// A module can write into the directory what it likes.
bool damaged() {
    *efs_errno_ptr() = fs_error::kHostFault;
    return false;
}

class File {
  public:
    explicit File(int descriptor) : descriptor_(descriptor) {}
    ~File() {
        if (descriptor_ >= 0) efs_close(descriptor_);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    operator int() const { return descriptor_; }

  private:
    int descriptor_;
};

// Appends the bytes from `start` up to `end`, or as many as there are. How many; -1 for a failure.
int append(int to, int from, std::uint32_t start, std::uint32_t end) {
    if (start == end) return 0;
    if (efs_lseek(from, start, 0) < 0) return -1;
    std::uint32_t position = start;
    while (position < end) {
        std::uint8_t piece[kPieceSize];
        const int size = efs_read(from, piece, std::min(end - position, kPieceSize));
        if (size == 0) break;
        if (size < 0 || efs_write(to, piece, size) != size) return -1;
        position += size;
    }
    return position - start;
}

// `old` is -1 for a new sector.
bool fill(int fresh, int old, std::uint32_t offset, std::span<const std::uint8_t> data, Rest rest) {
    const int before = old >= 0 ? append(fresh, old, 0, offset) : 0;
    if (before < 0) return false;
    if (static_cast<std::uint32_t>(before) != offset) return damaged();
    const int size = static_cast<int>(data.size());
    if (size != 0 && efs_write(fresh, data.data(), size) != size) return false;
    return old < 0 || rest == Rest::kCut || append(fresh, old, offset + size, kSectorSize) >= 0;
}

bool write_copy(const char* path, const LargeFileHeader& header, std::uint32_t sector,
                std::uint32_t offset, std::span<const std::uint8_t> data, Rest rest) {
    const bool is_new = sector >= header.sectors;
    const std::uint32_t copy = header.copy(sector);
    const File old(is_new ? -1 : efs_open(LargeFilePath(path, sector, copy).text, kEfsRead));
    if (!is_new && old < 0) return false;
    const File fresh(efs_open(LargeFilePath(path, sector, 1 - copy).text,
                              kEfsWrite | kEfsCreate | kEfsTruncate, kMode));
    return fresh >= 0 && fill(fresh, old, offset, data, rest);
}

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
    return (in.ok() && header->sectors <= kMostSectors) || damaged();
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

bool is_sector_name(const char* name) {
    const std::string_view text(name);
    const std::size_t digits = text.find_first_not_of("0123456789");
    return (digits == 1 || digits == 2) &&
           (text.substr(digits) == ".0" || text.substr(digits) == ".1");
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

bool sector_create(const char* path, const LargeFileHeader& header, std::uint32_t sector) {
    const LargeFilePath name(path, sector, header.copy(sector));
    return File(efs_open(name.text, kEfsRead | kEfsCreate, kMode)) >= 0;
}

bool sector_replace(const char* path, LargeFileHeader* header, std::uint32_t sector,
                    std::uint32_t offset, std::span<const std::uint8_t> data, Rest rest) {
    if (!write_copy(path, *header, sector, offset, data, rest)) {
        const int error = *efs_errno_ptr();
        efs_unlink(LargeFilePath(path, sector, 1 - header->copy(sector)).text);
        *efs_errno_ptr() = error;
        return false;
    }
    header->copies ^= std::uint64_t{1} << sector;
    if (sector >= header->sectors) header->sectors = sector + 1;
    return true;
}

void sectors_discard(const char* path, const LargeFileHeader& old, const LargeFileHeader& now) {
    // An empty file has the first sector that its opening has made.
    for (std::uint32_t sector = 0; sector < std::max(old.sectors, 1u); ++sector) {
        const bool counts = sector < now.sectors && old.copy(sector) == now.copy(sector);
        if (!counts) efs_unlink(LargeFilePath(path, sector, old.copy(sector)).text);
    }
}

int file_size(const char* path, const LargeFileHeader& header) {
    if (header.sectors == 0) return 0;
    const std::uint32_t last = header.sectors - 1;
    efs_stat_buf status;
    if (efs_stat(LargeFilePath(path, last, header.copy(last)).text, &status) != 0) return -1;
    if (status.size <= kSectorSize) return last * kSectorSize + status.size;
    damaged();
    return -1;
}
