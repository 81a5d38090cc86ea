/*
 * Keeps a file as a directory of sector files beside a header file, which tells how many sectors
 * count and which copy of each is the good one. The open answers the header file's own descriptor
 * and puts a LargeFile into g_open, where large_file_find meets it again for later calls. A write,
 * or a cut to a length above 0, makes new copies of the sectors concerned, then saves the header,
 * then drops the copies that no longer count, so the saved header decides which state holds. Read,
 * write, seek and fstat load the header anew, as the file may have changed by its name.
 */
#include "m2m/m2mb/fs/large_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/fs/sectors.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fs", TC_FS);

namespace {

constexpr std::uint32_t kAccess = 3;
constexpr std::uint32_t kLargest = kMostSectors * kSectorSize;

int compare(const void* a, const void* b) {
    const int one = static_cast<const LargeFile*>(a)->header;
    const int other = static_cast<const LargeFile*>(b)->header;
    return (one > other) - (one < other);
}

M2MB_LIST_T* g_open;
M2MB_LIST_OPS_T g_by_descriptor = {compare, nullptr};

int fail(fs_error::Number error) {
    *efs_errno_ptr() = error;
    return -1;
}

// The header file's descriptor.
class Header {
  public:
    Header(const char* path, std::uint32_t flags, int mode = 0)
        : descriptor_(efs_open(LargeFilePath(path, kLargeFileHeader).text, flags, mode)) {}
    ~Header() {
        if (is_open()) efs_close(descriptor_);
    }
    Header(const Header&) = delete;
    Header& operator=(const Header&) = delete;

    bool is_open() const { return descriptor_ >= 0; }
    int get() const { return descriptor_; }
    int release() { return std::exchange(descriptor_, -1); }

  private:
    int descriptor_;
};

bool is_dots(const char* name) {
    return std::strcmp(name, ".") == 0 || std::strcmp(name, "..") == 0;
}

// Calls `use(name)` for each entry until one answers false, and answers false then.
template <typename Use>
bool for_each_entry(const char* path, Use use) {
    efs_dir* directory = efs_opendir(path);
    if (directory == nullptr) return false;
    const efs_dirent* entry;
    bool done = true;
    while (done && (entry = efs_readdir(directory)) != nullptr) done = use(entry->name);
    efs_closedir(directory);
    return done;
}

// The header comes first: after a power cut it names no sector that is gone. One that names none
// stays as it is: on a full disk it may have found no room yet.
bool delete_sectors(const char* path, int header) {
    LargeFileHeader content;
    const bool is_empty = header_load(header, &content) && content.sectors == 0;
    return (is_empty || header_save(header, {})) && for_each_entry(path, [&](const char* name) {
               if (is_dots(name)) {
                   TRACE(LOG, "delete_fragments, no .. and no . name=%s", name);
                   return true;
               }
               // The header file is passed over too: truncate and M2MB_O_TRUNC go on using it, and
               // unlink deletes it afterwards.
               return !is_sector_name(name) || efs_unlink(LargeFilePath(path, name).text) == 0;
           });
}

// A directory to open as a large file: there already, or made now.
int find_directory(const char* path, std::uint32_t flags, std::uint32_t mode) {
    efs_stat_buf status;
    const bool exists = efs_stat(path, &status) == 0 && (status.mode & 0x4000) != 0;
    if (!exists) return efs_mkdir(path, static_cast<int>(mode));
    const std::uint32_t must_be_new = M2MB_O_CREAT | M2MB_O_EXCL;
    if ((flags & must_be_new) == must_be_new) return fail(fs_error::kExists);
    // An empty directory is let through: a power cut between the mkdir and the making of the
    // header leaves just that. One with other files is refused, since a header and sectors would
    // mix with them.
    const bool fits = large_file_exists(path) || for_each_entry(path, is_dots);
    return fits ? 0 : fail(fs_error::kIsDirectory);
}

// From `position` on, in new copies of the sectors concerned.
bool write_sectors(const char* path, LargeFileHeader* header, std::uint32_t position,
                   const std::uint8_t* data, std::uint32_t size) {
    // At position 32760, 20 bytes go as 8 into sector 0 from offset 32760 and 12 into sector 1
    // from offset 0. Just the header in memory learns of the new copies; after a failure the
    // caller's commit drops those already made.
    while (size > 0) {
        const std::uint32_t sector = position / kSectorSize;
        const std::uint32_t offset = position % kSectorSize;
        const std::uint32_t part = std::min(size, kSectorSize - offset);
        if (!sector_replace(path, header, sector, offset, {data, part}, Rest::kKept)) return false;
        position += part;
        data += part;
        size -= part;
    }
    return true;
}

// Makes `now` the file's state, or leaves it as `before` says.
int commit(const char* path, int descriptor, const LargeFileHeader& before,
           const LargeFileHeader& now, bool is_complete) {
    const bool saved = is_complete && header_save(descriptor, now);
    const int error = *efs_errno_ptr();
    if (saved) {
        // If sector 0 has moved from copy 0.1 to 0.0 and sector 1 was not written, success drops
        // 0.1 and failure 0.0. The copy of sector 1 belongs to both headers and stays.
        sectors_discard(path, before, now);
    } else {
        sectors_discard(path, now, before);
    }
    *efs_errno_ptr() = error;
    return saved ? 0 : -1;
}

// Somebody may have deleted or renamed the file since it was opened: its path then names none, or
// another one.
bool load(const LargeFile& file, LargeFileHeader* header) {
    efs_stat_buf open, named;
    if (efs_fstat(file.header, &open) != 0) return false;
    // The header file's inode tells the files apart, as the path cannot. Without this test the
    // callers would use this file's header with another file's sectors, which are found by path.
    if (efs_stat(LargeFilePath(file.path, kLargeFileHeader).text, &named) != 0 ||
        named.inode != open.inode) {
        *efs_errno_ptr() = fs_error::kStale;
        return false;
    }
    return header_load(file.header, header);
}

}  // namespace

bool large_file_exists(const char* path) {
    if (path == nullptr) return false;
    const int error = *efs_errno_ptr();
    // The header alone proves nothing: anybody can put a file of that name beside others.
    const auto belongs = [](const char* name) {
        return is_dots(name) || is_sector_name(name) || std::strcmp(name, kLargeFileHeader) == 0;
    };
    efs_stat_buf status;
    const bool exists = efs_stat(LargeFilePath(path, kLargeFileHeader).text, &status) == 0 &&
                        for_each_entry(path, belongs);
    *efs_errno_ptr() = error;
    return exists;
}

int large_file_open(const char* path, std::uint32_t flags, std::uint32_t mode) {
    if (path == nullptr) return fail(fs_error::kBadArgument);
    // A path as long as the field is refused too: the strcpy below also needs room for the ending
    // zero.
    if (std::strlen(path) >= sizeof LargeFile::path) return fail(fs_error::kNameTooLong);
    if (find_directory(path, flags, mode) != 0) return -1;
    // Opened for both ways and made if missing, whatever the flags ask. The access that the caller
    // asked for is kept in file->flags, and the read and the write check it there.
    Header header(path, kEfsReadWrite | kEfsCreate, static_cast<int>(mode));
    if (!header.is_open()) return -1;
    if ((flags & M2MB_O_TRUNC) != 0 && !delete_sectors(path, header.get())) return -1;
    LargeFileHeader content;
    if (!header_load(header.get(), &content)) return -1;
    // M2MB_O_APPEND counts at the open alone: it puts the position at the end, and later writes go
    // on from there. A file without sectors starts at 0.
    const bool appends = (flags & M2MB_O_APPEND) != 0 && content.sectors != 0;
    if (!sector_create(path, content, appends ? content.sectors - 1 : 0)) return -1;
    const int position = appends ? file_size(path, content) : 0;
    if (position < 0) return -1;

    auto file = m2mb::make<LargeFile>();
    if (file == nullptr) return fail(fs_error::kNoMemory);
    file->header = header.get();
    file->flags = flags;
    file->position = position;
    std::strcpy(file->path, path);
    // Until the two releases below, `file` and `header` still own what they hold and clean up
    // after a failure. Then the list keeps the object, and the caller has the descriptor to close.
    if (m2mb_AddHandleIntoList(&g_open, &g_by_descriptor, file.get()) != 1) {
        return fail(fs_error::kNoMemory);
    }
    file.release();
    return header.release();
}

int large_file_stat(const char* path, efs_stat_buf* out) {
    const Header header(path, kEfsRead);
    LargeFileHeader content;
    if (!header.is_open() || !header_load(header.get(), &content)) return -1;
    const int size = file_size(path, content);
    // The status is the header file's, so callers see a file and no directory; its size is then
    // replaced by that of the content.
    if (size < 0 || efs_fstat(header.get(), out) != 0) return -1;
    out->size = size;
    return 0;
}

int large_file_truncate(const char* path, std::int32_t length) {
    const Header header(path, kEfsReadWrite);
    LargeFileHeader before;
    if (!header.is_open() || !header_load(header.get(), &before)) return -1;
    if (length == 0) return delete_sectors(path, header.get()) ? 0 : -1;
    const int size = file_size(path, before);
    if (size < 0) return -1;
    if (length < 0 || length > size) return fail(fs_error::kBadArgument);

    // The last byte kept decides: length 32768 keeps sector 0 with 32768 bytes, 32769 keeps sector
    // 1 as well, with 1 byte. Divided without the - 1, a cut on a border would leave an empty last
    // sector.
    const std::uint32_t last = (length - 1) / kSectorSize;
    LargeFileHeader now = before;
    now.sectors = last + 1;
    const std::uint32_t kept = length - last * kSectorSize;
    const bool is_complete = sector_replace(path, &now, last, kept, {}, Rest::kCut);
    return commit(path, header.get(), before, now, is_complete);
}

int large_file_unlink(const char* path) {
    {
        // Sectors, header and directory go in this order: what a power cut leaves is still a large
        // file or an empty directory, and m2mb_fs_unlink can delete both. The block closes the
        // header's descriptor before its name is deleted.
        const Header header(path, kEfsReadWrite);
        if (!header.is_open() || !delete_sectors(path, header.get())) return -1;
    }
    const bool is_empty = efs_unlink(LargeFilePath(path, kLargeFileHeader).text) == 0;
    return is_empty ? efs_rmdir(path) : -1;
}

LargeFile* large_file_find(int descriptor) {
    LargeFile key;
    key.header = descriptor;
    void* found = nullptr;
    m2mb_FindAndGetItemInList(g_open, &key, &found);
    return static_cast<LargeFile*>(found);
}

int large_file_read(LargeFile& file, void* buffer, std::uint32_t size) {
    if ((file.flags & kAccess) == M2MB_O_WRONLY) return fail(fs_error::kBadDescriptor);
    if (buffer == nullptr && size > 0) return fail(fs_error::kBadArgument);
    LargeFileHeader header;
    if (!load(file, &header)) return -1;
    auto* to = static_cast<std::uint8_t*>(buffer);
    std::uint32_t done = 0;
    while (done < size) {
        const std::uint32_t offset = file.position % kSectorSize;
        const int part = sector_read(file.path, header, file.position / kSectorSize, offset,
                                     to + done, std::min(size - done, kSectorSize - offset));
        // An error after the first part is held back: the bytes so far are answered, and the
        // position stands behind them for the next call.
        if (part < 0 && done == 0) return -1;
        if (part <= 0) break;
        done += part;
        file.position += part;
    }
    return done;
}

int large_file_write(LargeFile& file, const void* data, std::uint32_t size) {
    if ((file.flags & kAccess) == M2MB_O_RDONLY) return fail(fs_error::kBadDescriptor);
    if (data == nullptr && size > 0) return fail(fs_error::kBadArgument);
    if (size == 0) return 0;
    LargeFileHeader before;
    if (!load(file, &before)) return -1;
    const int end = file_size(file.path, before);
    if (end < 0) return -1;
    // Somebody may have cut the file since the last call.
    const std::uint32_t position = std::min<std::uint32_t>(file.position, end);
    // Ten bytes at two before the 2 MB mark become 2, and the caller sees the short count.
    size = std::min(size, kLargest - position);
    if (size == 0) return fail(fs_error::kNoSpace);

    LargeFileHeader now = before;
    const bool is_complete =
        write_sectors(file.path, &now, position, static_cast<const std::uint8_t*>(data), size);
    if (commit(file.path, file.header, before, now, is_complete) != 0) return -1;
    // Moved after the commit alone, so a failed write can be repeated at the same place.
    file.position = position + size;
    return size;
}

int large_file_seek(LargeFile& file, std::int32_t offset, std::uint32_t origin) {
    LargeFileHeader header;
    if (!load(file, &header)) return -1;
    const std::int64_t size = file_size(file.path, header);
    if (size < 0) return -1;
    // In 32 bits an offset near the limits could overflow before the checks below see it.
    std::int64_t position = offset;
    if (origin == M2MB_SEEK_CUR) position += file.position;
    if (origin == M2MB_SEEK_END) position = size - offset;
    if (position < 0 || origin > M2MB_SEEK_END) return fail(fs_error::kBadArgument);
    file.position = std::min(position, size);
    return file.position;
}

int large_file_fstat(const LargeFile& file, efs_stat_buf* out) {
    LargeFileHeader header;
    if (!load(file, &header)) return -1;
    const int size = file_size(file.path, header);
    if (size < 0 || efs_fstat(file.header, out) != 0) return -1;
    out->size = size;
    return 0;
}

int large_file_close(LargeFile& file) {
    // Kept aside, as `file` is not to be used once the list has dropped it. The list goes first:
    // were the descriptor closed before, EFS could give its number to another file, which
    // large_file_find would take for this one.
    const int descriptor = file.header;
    const m2mb::Lock held(g_open->mutex);  // the index stays right
    m2mb_DeleteHandleFromList(g_open, m2mb_getIndexHandleList(g_open, &file));
    return efs_close(descriptor);
}
