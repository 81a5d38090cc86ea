// Open files. No call here switches tasks while it works on the table, so that needs no lock.
#include <algorithm>
#include <cstdint>
#include <limits>

#include "core/storage/efs/results.h"

using fs_error::Number;

namespace {

// One slot of the table. An empty `file` is the only mark of a free slot, so the other fields mean
// something only while it is set.
struct OpenFile {
    flash::FilePtr file;  // null: free
    std::uint32_t access;
    bool appends;
    // Kept per descriptor, so two descriptors of one file move independently.
    std::uint32_t position;
};

constexpr int kMostOpen = 128;
OpenFile g_open[kMostOpen];

// Descriptor n lives in slot n - 1, so 1 to 128 are in range and 0 is none. A free slot answers
// null just as a number out of range does, and callers report both as kBadDescriptor.
OpenFile* at(int descriptor) {
    if (descriptor < 1 || descriptor > kMostOpen) return nullptr;
    OpenFile& found = g_open[descriptor - 1];
    return found.file == nullptr ? nullptr : &found;
}

}  // namespace

int efs_open(const char* text, std::uint32_t flags, int mode) {
    const std::uint32_t access = flags & 3;
    flash::Path path;
    const Number bad = flash::Path::parse(text, &path);
    if (bad != fs_error::kNone) return efs_fail(bad);
    // The mask lets 0 to 3 through, and 3 names no access.
    if (access > kEfsReadWrite) return efs_fail(fs_error::kBadArgument);
    // The slot is found before the file is touched, so that a full table neither creates nor
    // truncates anything. It is filled only after the last step that can fail.
    OpenFile* free = std::find_if(std::begin(g_open), std::end(g_open),
                                  [](const OpenFile& open) { return open.file == nullptr; });
    if (free == std::end(g_open)) return efs_fail(fs_error::kTooManyOpen);

    const flash::Create create{
        .missing = (flags & kEfsCreate) != 0,
        .exclusive = (flags & kEfsExclusive) != 0,
        .permissions = static_cast<std::uint16_t>(mode),
    };
    flash::FilePtr file;
    Number error = flash::open(path, create, &file);
    if (error == fs_error::kNone && (flags & kEfsTruncate) != 0) error = flash::truncate(*file, 0);
    if (error != fs_error::kNone) return efs_fail(error);
    *free = {std::move(file), access, (flags & kEfsAppend) != 0, 0};
    return free - g_open + 1;
}

int efs_free_descriptors() {
    return std::ranges::count_if(g_open, [](const OpenFile& open) { return open.file == nullptr; });
}

// Emptying the slot makes `file` null, so a second close of the same descriptor fails.
int efs_close(int descriptor) {
    OpenFile* open = at(descriptor);
    if (open == nullptr) return efs_fail(fs_error::kBadDescriptor);
    *open = {};
    return 0;
}

int efs_read(int descriptor, void* buffer, std::int32_t count) {
    OpenFile* open = at(descriptor);
    if (open == nullptr || open->access == kEfsWrite) return efs_fail(fs_error::kBadDescriptor);
    if (!efs_is_buffer(buffer, count)) return efs_fail(fs_error::kBadArgument);
    std::uint32_t done;
    const Number error = flash::read(*open->file, open->position, buffer, count, &done);
    if (error != fs_error::kNone) return efs_fail(error);
    // Moves by what was read, not by what was asked for: at 7 in a file of 10 bytes, a count of 10
    // reads 3, and the next call reads 0.
    open->position += done;
    return done;
}

int efs_write(int descriptor, const void* data, std::int32_t count) {
    OpenFile* open = at(descriptor);
    if (open == nullptr || open->access == kEfsRead) return efs_fail(fs_error::kBadDescriptor);
    if (!efs_is_buffer(data, count)) return efs_fail(fs_error::kBadArgument);
    // Looks for the end at each write, as another descriptor may have made the file longer since.
    // On failure efs_lseek has already set the error number.
    if (open->appends && efs_lseek(descriptor, 0, 2) < 0) return -1;
    const Number error = flash::write(*open->file, open->position, data, count);
    if (error != fs_error::kNone) return efs_fail(error);
    open->position += count;
    return count;
}

int efs_lseek(int descriptor, std::int32_t offset, int whence) {
    OpenFile* open = at(descriptor);
    if (open == nullptr) return efs_fail(fs_error::kBadDescriptor);
    // Summed in 64 bits, so that 13 + 0x7FFFFFFF is seen as too large instead of wrapping. A
    // position beyond the end is allowed; the largest is what the int result can hold.
    std::int64_t position = offset;
    if (whence == 1) position += open->position;
    if (whence == 2) {
        efs_stat_buf status;
        if (efs_fstat(descriptor, &status) != 0) return -1;
        position += status.size;
    }
    const bool is_position = position >= 0 && position <= std::numeric_limits<std::int32_t>::max();
    if (whence < 0 || whence > 2 || !is_position) return efs_fail(fs_error::kBadArgument);
    open->position = position;
    return position;
}

int efs_fstat(int descriptor, efs_stat_buf* out) {
    OpenFile* open = at(descriptor);
    if (open == nullptr) return efs_fail(fs_error::kBadDescriptor);
    if (out == nullptr) return efs_fail(fs_error::kBadArgument);
    flash::Status status;
    if (const Number error = flash::status(*open->file, &status); error != fs_error::kNone) {
        return efs_fail(error);
    }
    *out = efs_to_stat_buf(status);
    return 0;
}

int efs_fstatfs(int descriptor, efs_statfs_buf* out) {
    // The descriptor is only checked: the figures are those of the root.
    return at(descriptor) == nullptr ? efs_fail(fs_error::kBadDescriptor) : efs_statfs("/", out);
}
