// The commands of listener 0x7000.
#include <algorithm>
#include <array>
#include <cstdio>

#include "core/securemsm/listeners/services.h"
#include "core/services/msg/msg.h"
#include "core/storage/dxi_fs/dxi_fs.h"

namespace listeners {
namespace {

enum Command : std::uint32_t { kRead = 0, kWrite = 1, kRemove = 2, kRename = 3 };

constexpr std::uint32_t kCapacity = 8192;
constexpr std::uint32_t kChunkSize = 4096;
constexpr std::uint32_t kWriteFlags = 0x1042;  // read, write and create
constexpr std::uint32_t kOwnerMayAll = 7;

struct Transfer {
    explicit Transfer(ByteReader& in)
        : path(take_text(in)),
          offset(in.le32()),
          count(std::min(in.le32(), kCapacity)),
          backup(in.le32() != 0) {}

    const char* path;
    std::uint32_t offset, count;
    bool backup;
};

// Closes the file at the end of a scope.
struct File {
    ~File() {
        if (descriptor >= 0) dxi_FS_Close(descriptor);
    }
    int open(const char* path, std::uint32_t flags) {
        return dxi_FS_Open_With_Mode(path, flags, kOwnerMayAll, &descriptor);
    }

    std::int32_t descriptor = -1;
};

int make_backup(const char* path, const File& file) {
    dxi_fs_stat status;
    if (const int failed = dxi_FS_Stat_With_Handle(file.descriptor, &status)) return failed;
    if (status.size == 0) return 0;

    char name[kPathSize + sizeof ".bak"];
    std::snprintf(name, sizeof name, "%s.bak", path);
    File copy;
    if (const int failed = copy.open(name, kDxiReadWrite | kDxiCreate | kDxiTruncate)) {
        MSG_ERROR("gpfile_rw_helper: open backup failed errno=%d", posix_error(failed));
        return failed;
    }
    std::array<std::uint8_t, kChunkSize> chunk;
    for (std::uint32_t got = kChunkSize, put; got == kChunkSize;) {
        if (const int failed = read_all(file.descriptor, chunk, &got)) {
            MSG_ERROR("gpfile_rw_helper: rw backup failed errno=%d", posix_error(failed));
            return failed;
        }
        if (const int failed = write_all(copy.descriptor, std::span(chunk).first(got), &put)) {
            MSG_ERROR("gpfile_rw_helper: write backup failed errno=%d", posix_error(failed));
            return failed;
        }
    }
    return 0;
}

// Opens the file at the offset and lets `move` work on it; the file service's result.
template <typename Move>
int gpfile_readwrite_helper(Command command, const Transfer& transfer, const Move& move) {
    File file;
    if (const int failed =
            file.open(transfer.path, command == kWrite ? dxi_flags(kWriteFlags) : 0)) {
        return failed;
    }
    if (command == kWrite && transfer.backup) {
        if (const int failed = make_backup(transfer.path, file)) return failed;
    }
    std::int64_t position = -1;
    const int sought = dxi_FS_Seek(file.descriptor, transfer.offset, kDxiFromStart, &position);
    if (position != transfer.offset) {
        MSG_ERROR("gpfile_rw_helper: lseek failed errno=%d", posix_error(sought));
        return sought != 0 ? sought : kFailed;
    }
    return move(file.descriptor);
}

// The data is read into its place first; error and count go in front of it afterwards.
void gpfile_read(ByteReader& in, ByteWriter& out) {
    const Transfer transfer(in);
    const std::size_t start = out.size();
    out.fill(0, out.left());
    const auto fields = out.written().subspan(start);
    const auto data = fields.subspan(2 * sizeof(std::uint32_t), transfer.count);
    std::uint32_t done = 0;
    const auto read = [&](std::int32_t file) { return read_all(file, data, &done); };
    ByteWriter head(fields);
    head.le32(transfer.path ? posix_error(gpfile_readwrite_helper(kRead, transfer, read))
                            : kFailed);
    head.le32(done);
}

void gpfile_write(ByteReader& in, ByteWriter& out) {
    const Transfer transfer(in);
    const auto data = in.bytes(transfer.count);
    std::uint32_t done = 0;
    const auto write = [&](std::int32_t file) { return write_all(file, data, &done); };
    out.le32(transfer.path && gpfile_readwrite_helper(kWrite, transfer, write) == 0 ? 0 : kFailed);
    out.le32(done);
}

void gpfile_remove(ByteReader& in, ByteWriter& out) {
    const char* path = take_text(in);
    out.le32(path != nullptr ? posix_error(dxi_FS_Unlink(path)) : kFailed);
}

void gpfile_rename(ByteReader& in, ByteWriter& out) {
    const char* from = take_text(in);
    const char* to = take_text(in);
    out.le32(from != nullptr && to != nullptr ? posix_error(dxi_FS_Rename(from, to)) : kFailed);
}

void gpfile_error(ByteReader&, ByteWriter& out) { out.le32(kFailed); }

// In the order of `Command`.
constexpr void (*kCommands[])(ByteReader&, ByteWriter&) = {gpfile_read, gpfile_write, gpfile_remove,
                                                           gpfile_rename};

}  // namespace

bool serve_gp_command(std::uint32_t command, ByteReader& in, ByteWriter& out) {
    (command < std::size(kCommands) ? kCommands[command] : gpfile_error)(in, out);
    return true;
}

}  // namespace listeners
