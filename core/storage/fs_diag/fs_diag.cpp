#include "core/storage/fs_diag/fs_diag.h"

#include <algorithm>

#include "core/storage/efs/guard.h"
#include "core/storage/efs/listing.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint32_t kLargestRead = 1024;
constexpr int kDirectoryMode = 0777;

// A tool may end unseen, with its files and directories open. The next one opens as many again, and
// the oldest ones give way.
constexpr std::uint32_t kMostFiles = 16;
constexpr std::uint32_t kMostDirectories = 5;

FsGuard g_files(FsCaller::kDiagnostics);
FsGuard g_directories(FsCaller::kDiagnostics);
EfsListings<kMostDirectories + 1> g_listings;
bool (*g_is_locked)() = [] { return false; };

// What an efs call answered, as an error number.
int error_of(int answer) { return answer < 0 ? *efs_errno_ptr() : 0; }

int close_file(std::uint32_t file) {
    g_files.closed(file);
    return error_of(efs_close(file));
}

void close_listing(std::uint32_t handle) {
    g_directories.closed(handle);
    g_listings.close(handle);
}

struct PathText {
    char text[flash::kLongestPath + 2];  // one too long is seen as that
};

// The rest of a request, if it may be used as a path: 0 or the error number.
int take_path(ByteReader& in, PathText* path) {
    const auto rest = in.rest();
    if (!in.ok()) return fs_error::kBadArgument;
    const std::size_t size = std::min(rest.size(), sizeof path->text - 1);
    std::copy_n(rest.begin(), size, path->text);
    path->text[size] = '\0';
    return g_files.check(path->text);
}

// A descriptor that the tool opened, at the offset that follows it.
int take_position(ByteReader& in, std::uint32_t* file) {
    *file = in.le32();
    const std::uint32_t offset = in.le32();
    if (!in.ok()) return fs_error::kBadArgument;
    const int error = g_files.check_handle(*file);
    return error != 0 ? error : error_of(efs_lseek(*file, offset, 0));
}

int open(ByteReader& in, ByteWriter& out) {
    constexpr std::uint32_t kChanges = kEfsWrite | kEfsReadWrite | kEfsTruncate;
    const std::uint32_t flags = in.le32();
    const std::uint32_t mode = in.le32();
    PathText path;
    int error = take_path(in, &path);
    if (error == 0 && (flags & kChanges) != 0) error = fs_repair_check(path.text);
    if (error != 0) return error;
    if (efs_free_descriptors() <= kEfsKeptDescriptors) return fs_error::kTooManyOpen;
    const int file = efs_open(path.text, flags, mode);
    if (file < 0) return error_of(file);
    g_files.opened(file, path.text);
    if (const auto oldest = g_files.oldest_beyond(kMostFiles)) close_file(oldest);
    out.le32(file);
    return 0;
}

int close(ByteReader& in, ByteWriter&) {
    const std::uint32_t file = in.le32();
    const int error = in.ok() ? g_files.check_handle(file) : fs_error::kBadArgument;
    return error != 0 ? error : close_file(file);
}

int read(ByteReader& in, ByteWriter& out) {
    std::uint32_t file;
    if (const int error = take_position(in, &file); error != 0) return error;
    const std::uint32_t count = in.le32();
    if (!in.ok() || count > kLargestRead) return fs_error::kBadArgument;
    std::uint8_t data[kLargestRead];
    const int got = efs_read(file, data, count);
    if (got > 0) out.bytes(data, got);
    return error_of(got);
}

int write(ByteReader& in, ByteWriter& out) {
    std::uint32_t file;
    if (const int error = take_position(in, &file); error != 0) return error;
    const auto data = in.rest();
    const int written = efs_write(file, data.data(), data.size());
    if (written >= 0) out.le32(written);
    return error_of(written);
}

template <int (*Change)(const char* path)>
int change(ByteReader& in, ByteWriter&) {
    PathText path;
    const int error = take_path(in, &path);
    return error != 0 ? error : error_of(Change(path.text));
}

int remove_file(ByteReader& in, ByteWriter&) {
    PathText path;
    int error = take_path(in, &path);
    if (error == 0) error = fs_repair_check(path.text);
    return error != 0 ? error : error_of(efs_unlink(path.text));
}

int make_directory(const char* path) { return efs_mkdir(path, kDirectoryMode); }

int status(ByteReader& in, ByteWriter& out) {
    PathText path;
    efs_stat_buf found;
    int error = take_path(in, &path);
    if (error == 0) error = error_of(efs_stat(path.text, &found));
    if (error == 0) out.bytes(&found, sizeof found);
    return error;
}

int open_directory(ByteReader& in, ByteWriter& out) {
    PathText path;
    std::uint32_t handle;
    int error = take_path(in, &path);
    if (error == 0) error = g_listings.open(path.text, &handle);
    if (error != 0) return error;
    g_directories.opened(handle, path.text);
    if (const auto oldest = g_directories.oldest_beyond(kMostDirectories)) close_listing(oldest);
    out.le32(handle);
    return 0;
}

int read_directory(ByteReader& in, ByteWriter& out) {
    const std::uint32_t handle = in.le32();
    const int error = in.ok() ? g_directories.check_handle(handle) : fs_error::kBadArgument;
    if (error != 0) return error;
    efs_dirent entry;
    if (!g_listings.get(handle)->next(&entry)) {
        out.le32(0);
        return 0;
    }
    out.le32(entry.is_directory() ? 2 : 1);
    out.text(entry.name);
    out.u8(0);
    return 0;
}

int close_directory(ByteReader& in, ByteWriter&) {
    const std::uint32_t handle = in.le32();
    const int error = in.ok() ? g_directories.check_handle(handle) : fs_error::kBadArgument;
    if (error == 0) close_listing(handle);
    return error;
}

template <int (*Serve)(ByteReader& in, ByteWriter& out)>
std::size_t answer(fs_diag_request request, std::span<std::uint8_t> to) {
    ByteReader in(request);
    ByteWriter out(to.subspan(4));
    const int error = g_is_locked() ? fs_error::kRefused : Serve(in, out);
    ByteWriter(to).le32(error);
    return 4 + (error == 0 ? out.size() : 0);
}

}  // namespace

const fs_diag_row kFsDiagRows[51] = {
    {0, answer<open>},
    {1, answer<close>},
    {2, answer<read>},
    {3, answer<write>},
    {4, answer<remove_file>},
    {5, answer<change<make_directory>>},
    {6, answer<change<efs_rmdir>>},
    {7, answer<status>},
    {8, answer<open_directory>},
    {9, answer<read_directory>},
    {10, answer<close_directory>},
    // clang-format off
    {11, nullptr}, {12, nullptr}, {13, nullptr}, {14, nullptr}, {15, nullptr}, {16, nullptr},
    {17, nullptr}, {18, nullptr}, {19, nullptr}, {20, nullptr}, {21, nullptr}, {26, nullptr},
    {27, nullptr}, {29, nullptr}, {31, nullptr}, {32, nullptr}, {33, nullptr}, {30, nullptr},
    {34, nullptr}, {35, nullptr}, {36, nullptr}, {37, nullptr}, {38, nullptr}, {39, nullptr},
    {40, nullptr}, {41, nullptr}, {42, nullptr}, {43, nullptr}, {44, nullptr}, {45, nullptr},
    {46, nullptr}, {47, nullptr}, {48, nullptr}, {49, nullptr}, {50, nullptr}, {51, nullptr},
    {52, nullptr}, {53, nullptr}, {57, nullptr}, {58, nullptr},
    // clang-format on
};

void fs_diag_close_all() {
    g_files.close_all([](std::uint32_t file) { efs_close(file); });
    g_directories.close_all([](std::uint32_t handle) { g_listings.close(handle); });
}

void fs_diag_set_lock(bool (*is_locked)()) { g_is_locked = is_locked; }
