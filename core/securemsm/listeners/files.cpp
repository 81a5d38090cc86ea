// The commands of listener 10.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string_view>

#include "core/securemsm/listeners/services.h"
#include "core/services/msg/msg.h"
#include "core/storage/dxi_fs/dxi_fs.h"

namespace listeners {
namespace {

constexpr std::uint32_t kEndCommand = 541;

constexpr std::uint32_t kCreateFlag = 0x40;
constexpr std::uint32_t kOwnerMayAll = 7;
constexpr std::uint32_t kDataSize = 8000;
constexpr std::uint32_t kTestedPathSize = 128;
constexpr std::size_t kLongestPartitionName = 253;
constexpr std::uint32_t kDeepestLevel = 64;
constexpr std::uint32_t kOrigins[] = {kDxiFromStart, kDxiFromCurrent, kDxiFromEnd};

// Results of the commands on directory handles.
constexpr int kNoHandle = -2;
constexpr int kNoDirectory = -3;
constexpr int kPathTooLong = -4;

std::int32_t g_last_error;

// The error number of a result, which is kept when it is one.
std::int32_t noted(int result) { return result == 0 ? 0 : g_last_error = posix_error(result); }

std::int32_t or_failed(int result, std::int32_t value = 0) {
    return noted(result) == 0 ? value : kFailed;
}

// Runs `call` on the next path; one without an end fails like a wrong argument.
template <typename Call>
int with_path(ByteReader& in, const Call& call) {
    const char* path = take_text(in);
    return path != nullptr ? call(path) : kDxiBadParameter;
}

// ---- Descriptors

int file_preopen(const char* path) {
    const char* slash = std::strrchr(path, '/');
    if (slash == nullptr || slash == path) return 0;
    char parent[kPathSize] = {};
    std::copy(path, slash, parent);
    return mkdir_h(parent);
}

void file_open(ByteReader& in, ByteWriter& out) {
    std::int32_t file = kFailed;
    const int result = with_path(in, [&](const char* path) {
        const std::uint32_t flags = in.le32();
        const int failed = (flags & kCreateFlag) != 0 ? file_preopen(path) : 0;
        return failed ? failed : dxi_FS_Open_With_Mode(path, dxi_flags(flags), kOwnerMayAll, &file);
    });
    out.le32(or_failed(result, file));
}

void file_creat(ByteReader& in, ByteWriter& out) {
    std::int32_t file = kFailed;
    const int result = with_path(in, [&](const char* path) {
        return dxi_FS_Open_With_Mode(path, kDxiWrite | kDxiCreate | kDxiTruncate,
                                     dxi_permissions(in.le32()), &file);
    });
    out.le32(or_failed(result, file));
}

void file_read(ByteReader& in, ByteWriter& out) {
    const std::int32_t file = in.le32();
    const std::uint32_t count = std::min(in.le32(), kDataSize);
    out.fill(0, kDataSize);
    std::uint32_t done;
    const int result = read_all(file, out.written().last(kDataSize).first(count), &done);
    out.le32(or_failed(result, done));
}

void file_write(ByteReader& in, ByteWriter& out) {
    const std::int32_t file = in.le32();
    const auto data = in.bytes(kDataSize);
    std::uint32_t done;
    const int result = write_all(file, data.first(std::min(in.le32(), kDataSize)), &done);
    out.le32(or_failed(result, done));
}

void file_close(ByteReader& in, ByteWriter& out) { out.le32(noted(dxi_FS_Close(in.le32()))); }

void file_lseek(ByteReader& in, ByteWriter& out) {
    const std::int32_t file = in.le32();
    const std::int32_t offset = in.le32();
    const std::uint32_t whence = in.le32();
    std::int64_t position = 0;
    const int result = whence < std::size(kOrigins)
                           ? dxi_FS_Seek(file, offset, kOrigins[whence], &position)
                           : kDxiBadParameter;
    out.le32(result == 0 ? position : noted(result));
}

// Times are not passed.
void write_status(int result, const dxi_fs_stat& status, ByteWriter& out) {
    out.le32(status.device);
    out.fill(0, 12);
    out.le32(status.mode);
    out.le32(status.links);
    out.le32(status.owner);
    out.le32(status.group);
    out.le32(status.special_device);
    out.fill(0, 8);
    out.le64(status.size);
    out.le32(status.block_size);
    out.le32(status.blocks);
    out.fill(0, 28);
    out.le64(status.inode);
    out.le32(or_failed(result));
}

void file_fstat(ByteReader& in, ByteWriter& out) {
    dxi_fs_stat status{};
    const int result = dxi_FS_Stat_With_Handle(in.le32(), &status);
    write_status(result, status, out);
}

void file_lstat(ByteReader& in, ByteWriter& out) {
    dxi_fs_stat status{};
    const int result = with_path(in, [&](const char* path) {
        std::int32_t file;
        if (const int failed = dxi_FS_Open(path, 0, &file)) return failed;
        const int got = dxi_FS_Stat_With_Handle(file, &status);
        dxi_FS_Close(file);
        return got;
    });
    write_status(result, status, out);
}

// ---- Names

void file_rmdir(ByteReader& in, ByteWriter& out) { out.le32(or_failed(with_path(in, rmdir_h))); }

void file_mkdir(ByteReader& in, ByteWriter& out) { out.le32(or_failed(with_path(in, mkdir_h))); }

void file_testdir(ByteReader& in, ByteWriter& out) {
    const char* path = take_text(in, kTestedPathSize);
    out.le32(path != nullptr && is_directory(path) ? 0 : kFailed);
}

void file_remove(ByteReader& in, ByteWriter& out) {
    out.le32(or_failed(with_path(in, [](const char* path) {
        if (*path == '\0') return kDxiBadParameter;
        return is_directory(path) ? rmdir_h(path) : dxi_FS_Unlink(path);
    })));
}

void file_rename(ByteReader& in, ByteWriter& out) {
    out.le32(or_failed(with_path(in, [&](const char* from) {
        return with_path(in, [=](const char* to) { return dxi_FS_Rename(from, to); });
    })));
}

void file_get_partition_free_size(ByteReader& in, ByteWriter& out) {
    dxi_fs_statvfs status{};
    noted(with_path(in, [&](const char* name) {
        if (std::strlen(name) > kLongestPartitionName) return kDxiBadParameter;
        char path[kPathSize] = "/";
        return dxi_FS_Statvfs(std::strcat(path, name), &status);
    }));
    const std::uint32_t free_bytes = status.block_size * status.free_blocks;
    MSG(kMsgLow, "free size of the partition: %u KB", free_bytes / 1024);
    out.le32(free_bytes);
    out.fill(0, 8);
}

// ---- Owner and mode

// A field of 256 bytes, then its length. Empty when that length is wrong.
std::string_view take_counted_text(ByteReader& in) {
    const char* text = take_text(in);
    const std::uint32_t length = in.le32();
    if (text == nullptr || length > kPathSize) return {};
    return std::string_view(text).substr(0, length);
}

std::optional<int> number_in(std::string_view text, int base, unsigned highest) {
    unsigned value;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), value, base);
    if (error != std::errc() || end != text.end() || value > highest) return std::nullopt;
    return value;
}

// "uid" or "uid:gid", and an octal mode.
std::optional<Ownership> ownership_of(std::string_view owner, std::string_view mode) {
    const std::size_t colon = owner.find(':');
    const auto user = number_in(owner.substr(0, colon), 10, UINT16_MAX);
    const auto group =
        colon == owner.npos ? -1 : number_in(owner.substr(colon + 1), 10, UINT16_MAX);
    const auto bits = number_in(mode, 8, 07777);
    if (!user || !group || !bits) return std::nullopt;
    return Ownership{*user, *group, *bits};
}

int change_owner_and_mode(ByteReader& in) {
    const std::string_view path = take_counted_text(in);
    const std::string_view word = take_counted_text(in);
    const std::string_view owner = take_counted_text(in);
    const std::string_view mode = take_counted_text(in);
    const std::uint32_t level = in.le32();
    if (path.empty() || word.empty() || owner.empty() || mode.empty() || level > kDeepestLevel) {
        MSG_ERROR("Error: file_dir_chown_mod: Error: one of input too big");
        return kDxiBadParameter;
    }
    const std::size_t found = path.find(word);
    if (found == path.npos) {
        MSG_ERROR("Error: file_dir_chown_mod: word is not in path!");
        return kDxiBadParameter;
    }
    const auto wanted = ownership_of(owner, mode);
    if (!wanted) return kDxiBadParameter;

    char prefix[kPathSize] = {};
    path.copy(prefix, found + word.size());
    for (std::uint32_t depth = 0; depth <= level; ++depth) {
        if (const int failed = change_ownership(prefix, depth, *wanted)) return failed;
    }
    return 0;
}

void file_dir_chown_mod(ByteReader& in, ByteWriter& out) {
    out.le32(or_failed(change_owner_and_mode(in)));
}

// ---- Directory handles: the iterators of the file service

void dir_open(ByteReader& in, ByteWriter& out) {
    const char* path = take_text(in);
    std::uint32_t handle = 0;
    int result = kPathTooLong;
    if (path != nullptr) result = noted(dxi_FS_Iter_Open(path, &handle)) == 0 ? 0 : kNoDirectory;
    out.le32(result == 0 ? handle : 0);
    out.le32(result);
}

void dir_read(ByteReader& in, ByteWriter& out) {
    dxi_fs_entry entry{};
    const int error = noted(dxi_FS_Iter_Next(in.le32(), &entry));
    out.le32(entry.kind != 0);
    out.fill(0, 14);
    out.u8(entry.kind);
    out.bytes(entry.name, kPathSize - 1);
    out.u8(0);
    out.le32(error == 0 ? 0 : kNoHandle);
}

void dir_close(ByteReader& in, ByteWriter& out) {
    const int result = dxi_FS_Iter_Close(in.le32());
    const int error = noted(result);
    out.le32(result == kDxiBadParameter ? kNoHandle : error);
}

// ---- The listener itself

void file_get_errno(ByteReader&, ByteWriter& out) { out.le32(g_last_error); }
void file_end(ByteReader&, ByteWriter& out) { out.le32(0); }
void file_error(ByteReader&, ByteWriter& out) { out.le32(kFailed); }

// Not supported, and so answered like any other number: `file_openat` 515, `file_unlinkat` 516,
// `file_fcntl` 517, `file_link` 523, `file_unlink` 524, `file_telldir` 530, `file_sync` 534.
constexpr struct Row {
    std::uint32_t command;
    void (*serve)(ByteReader& in, ByteWriter& out);
} kRows[] = {
    {514, file_open},          {518, file_creat},       {519, file_read},
    {520, file_write},         {521, file_close},       {522, file_lseek},
    {525, file_rmdir},         {526, file_fstat},       {527, file_lstat},
    {528, file_mkdir},         {529, file_testdir},     {531, file_remove},
    {532, file_dir_chown_mod}, {535, file_rename},      {536, file_get_partition_free_size},
    {537, dir_open},           {538, dir_read},         {539, dir_close},
    {540, file_get_errno},     {kEndCommand, file_end},
};

}  // namespace

bool serve_file_command(std::uint32_t command, ByteReader& in, ByteWriter& out) {
    const Row* row = std::ranges::find(kRows, command, &Row::command);
    (row != std::end(kRows) ? row->serve : file_error)(in, out);
    return command != kEndCommand;
}

}  // namespace listeners
