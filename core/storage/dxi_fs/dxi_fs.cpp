/*
 * Lays the platform's file calls over the efs_* calls. On the way in, flags, permission bits and
 * seek origins are turned into what efs takes; on the way out, a negative answer becomes a result
 * from kResults. Failed calls and bad arguments both end in dxi_fs_failure, which stores the error
 * number before it looks up the result. result_of reads that number from efs, so nothing that
 * could change it may come between the efs call and result_of. Open iterators live in one table
 * here, shared by direct callers and module requests.
 */
#include "core/storage/dxi_fs/dxi_fs.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>

#include "core/storage/efs/listing.h"
#include "core/storage/efs/results.h"

namespace {

// Bits 0 and 1, which to_mode turns into 0400 | 0200 = 0600.
constexpr std::uint32_t kOwnerReadsAndWrites = 3;
// For error numbers without a row. It lies one below the lowest result in the table, so it can't
// be mistaken for a known error.
constexpr int kUnknownError = -150018;

// Callers turn these back into error numbers: a row is never changed.
constexpr struct {
    int error;
    int result;
} kResults[] = {
    {5, kDxiBadParameter}, {6, kDxiNoMemory},  {1016, kDxiBusy}, {1002, kDxiNotFound},
    {1110, kDxiTimeout},   {1006, kDxiExists}, {1001, -150001},  {1009, -150002},
    {1013, -150003},       {1018, -150004},    {1019, -150005},  {1020, -150006},
    {1021, -150007},       {1024, -150008},    {1026, -150009},  {1028, -150010},
    {1029, -150011},       {1036, -150012},    {1039, -150013},  {1040, -150014},
    {4, -150015},          {1116, -150016},    {1122, -150017},
};

EfsListings<64> g_iterators;

// 0 for a call that worked.
int result_of(int answer) { return answer >= 0 ? 0 : dxi_fs_failure(*efs_errno_ptr()); }

int bad_parameter() { return dxi_fs_failure(fs_error::kBadArgument); }

// Read and write together mean the same as kDxiReadWrite, and no access bit at all means reading.
// 0x2A is 2 + 8 + 0x20: write only, create, truncate. Unknown bits are dropped.
std::uint32_t to_efs_flags(std::uint32_t flags) {
    const bool reads = (flags & (kDxiRead | kDxiReadWrite)) != 0;
    const bool writes = (flags & (kDxiWrite | kDxiReadWrite)) != 0;
    return (!writes ? kEfsRead
            : reads ? kEfsReadWrite
                    : kEfsWrite) |
           ((flags & kDxiCreate) != 0 ? kEfsCreate : 0) |
           ((flags & kDxiExclusive) != 0 ? kEfsExclusive : 0) |
           ((flags & kDxiTruncate) != 0 ? kEfsTruncate : 0) |
           ((flags & kDxiAppend) != 0 ? kEfsAppend : 0);
}

// Bit 0 is the owner's right to read, where modes have 0400, and so on down.
int to_mode(std::uint32_t permissions) {
    int mode = 0;
    for (int bit = 0; bit < 9; ++bit) {
        // For 7 | 0x40, bits 0 to 2 give 0700 and bit 6 gives 0400 >> 6 = 04, together 0704. Bits
        // above 8 are ignored.
        if ((permissions & 1u << bit) != 0) mode |= 0400 >> bit;
    }
    return mode;
}

// Reads and writes answer with an int whose negative values mean failure, so a larger count could
// not be told from an error.
bool is_count(std::uint32_t count) { return count <= std::numeric_limits<std::int32_t>::max(); }

}  // namespace

int dxi_fs_failure(int error) {
    *efs_errno_ptr() = error;
    errno = error;
    // The rows are in no numeric order, so this has to be a linear search.
    const auto* row = std::find_if(std::begin(kResults), std::end(kResults),
                                   [&](const auto& one) { return one.error == error; });
    return row == std::end(kResults) ? kUnknownError : row->result;
}

int dxi_FS_Open_With_Mode(const char* path, std::uint32_t flags, std::uint32_t permissions,
                          std::int32_t* descriptor) {
    // Checked before opening: without a place for the descriptor, nobody could close the file
    // again.
    if (descriptor == nullptr) return bad_parameter();
    *descriptor = efs_open(path, to_efs_flags(flags), to_mode(permissions));
    return result_of(*descriptor);
}

int dxi_FS_Open(const char* path, std::uint32_t flags, std::int32_t* descriptor) {
    return dxi_FS_Open_With_Mode(path, flags, kOwnerReadsAndWrites, descriptor);
}

int dxi_FS_Read(std::int32_t descriptor, void* buffer, std::uint32_t count, std::uint32_t* done) {
    if (done == nullptr || !is_count(count)) return bad_parameter();
    const int got = efs_read(descriptor, buffer, count);
    *done = std::max(got, 0);
    return result_of(got);
}

int dxi_FS_Write(std::int32_t descriptor, const void* data, std::uint32_t count,
                 std::uint32_t* done) {
    if (done == nullptr || !is_count(count)) return bad_parameter();
    const int written = efs_write(descriptor, data, count);
    *done = std::max(written, 0);
    return result_of(written);
}

int dxi_FS_Close(std::int32_t descriptor) { return result_of(efs_close(descriptor)); }

int dxi_FS_Seek(std::int32_t descriptor, std::int64_t offset, std::uint32_t origin,
                std::int64_t* position) {
    // Origins are compared whole, not as bits. 0, or 1 and 2 together, leave -1 here and are
    // refused.
    int whence = -1;
    if (origin == kDxiFromStart) whence = 0;
    if (origin == kDxiFromCurrent) whence = 1;
    if (origin == kDxiFromEnd) whence = 2;
    // 1 << 32 would become 0 in 32 bits and seek to the wrong place, so an offset must survive the
    // cast unchanged.
    const bool fits = offset == static_cast<std::int32_t>(offset);
    if (position == nullptr || whence < 0 || !fits) return bad_parameter();
    const int reached = efs_lseek(descriptor, offset, whence);
    // A failed seek leaves the caller's position as it was.
    if (reached >= 0) *position = reached;
    return result_of(reached);
}

int dxi_FS_Stat(const char* path, dxi_fs_stat* out) { return result_of(efs_stat(path, out)); }

int dxi_FS_Stat_With_Handle(std::int32_t descriptor, dxi_fs_stat* out) {
    return result_of(efs_fstat(descriptor, out));
}

int dxi_FS_Statvfs(const char* path, dxi_fs_statvfs* out) {
    return result_of(efs_statfs(path, out));
}

int dxi_FS_Mk_Dir(const char* path, std::uint32_t permissions) {
    return result_of(efs_mkdir(path, to_mode(permissions)));
}

int dxi_FS_Rm_Dir(const char* path) { return result_of(efs_rmdir(path)); }

int dxi_FS_Unlink(const char* path) { return result_of(efs_unlink(path)); }

int dxi_FS_Rename(const char* from, const char* to) { return result_of(efs_rename(from, to)); }

int dxi_FS_Iter_Open(const char* path, std::uint32_t* iterator) {
    if (iterator == nullptr) return bad_parameter();
    return result_of(efs_result(g_iterators.open(path, iterator)));
}

int dxi_FS_Iter_Next(std::uint32_t iterator, dxi_fs_entry* entry) {
    EfsListing* listing = g_iterators.get(iterator);
    if (listing == nullptr || entry == nullptr) return bad_parameter();
    *entry = {};
    efs_dirent next;
    // The end is no error: the result is 0 and the entry stays cleared, so callers have to look at
    // kind to stop.
    if (!listing->next(&next)) return 0;
    // Copies the whole array, so the name in efs_dirent must not grow beyond the 768 bytes of
    // entry->name.
    std::memcpy(entry->name, next.name, sizeof next.name);
    entry->kind = next.is_directory() ? kDxiDirectory : kDxiFile;
    entry->status = next.status;
    return 0;
}

int dxi_FS_Iter_Close(std::uint32_t iterator) {
    return g_iterators.close(iterator) ? 0 : bad_parameter();
}
