// Calls that name a file: whole files, and what happens to names.
#include "core/storage/efs/results.h"

using flash::Path;
using fs_error::Number;

namespace {

// Calls `use` with the clean path and the other arguments, unless the path makes no sense.
template <typename... Parameters>
int with_path(const char* text, Number (*use)(const Path&, Parameters...),
              std::type_identity_t<Parameters>... arguments) {
    // A path that can't be parsed is reported without calling `use`. The argument types are taken
    // from `use` alone, so a caller's int converts to whatever that function declares.
    Path path;
    const Number error = Path::parse(text, &path);
    return efs_result(error != fs_error::kNone ? error : use(path, arguments...));
}

}  // namespace

// Only the create, exclusive and directories bits count here. Access and truncate bits change
// nothing, as the content is replaced as a whole anyway.
int efs_put(const char* path, const void* data, std::int32_t size, std::uint32_t flags, int mode) {
    if (!efs_is_buffer(data, size)) return efs_fail(fs_error::kBadArgument);
    const flash::Create create{
        .missing = (flags & kEfsCreate) != 0,
        .exclusive = (flags & kEfsExclusive) != 0,
        .directories = (flags & kEfsDirectories) != 0,
        .permissions = static_cast<std::uint16_t>(mode),
    };
    return with_path(path, flash::replace, data, size, create);
}

int efs_get(const char* path, void* buffer, std::int32_t size) {
    if (!efs_is_buffer(buffer, size)) return efs_fail(fs_error::kBadArgument);
    // Works also when all descriptors are in use.
    Path name;
    flash::FilePtr file;
    flash::Status status;
    std::uint32_t done = 0;
    Number error = Path::parse(path, &name);
    // The empty options don't ask for creation, so a missing file is an error and is not made.
    if (error == fs_error::kNone) error = flash::open(name, {}, &file);
    if (error == fs_error::kNone) error = flash::status(*file, &status);
    // Compared before reading, so a mismatch leaves the buffer untouched and a longer file can't
    // overrun it. A file of 1 byte fails for a size of 2 and for 0.
    if (error == fs_error::kNone && status.size != static_cast<std::uint32_t>(size)) {
        error = fs_error::kSizeMismatch;
    }
    if (error == fs_error::kNone) error = flash::read(*file, 0, buffer, size, &done);
    return error != fs_error::kNone ? efs_fail(error) : static_cast<int>(done);
}

int efs_truncate(const char* path, std::int32_t length) {
    // Must come before the conversion to unsigned, which would turn -1 into 4294967295.
    if (length < 0) return efs_fail(fs_error::kBadArgument);
    return with_path<std::uint32_t>(path, flash::truncate, length);
}

int efs_unlink(const char* path) { return with_path(path, flash::remove_file); }

int efs_rename(const char* from, const char* to) {
    Path target;
    // The target is parsed first, so if both paths are bad, its error is the one reported.
    if (const Number error = Path::parse(to, &target); error != fs_error::kNone) {
        return efs_fail(error);
    }
    return with_path<const Path&>(from, flash::rename, target);
}

int efs_mkdir(const char* path, int mode) { return with_path(path, flash::make_directory, mode); }

int efs_rmdir(const char* path) {
    // Looks at the text as given, because parsing drops the dots: "datatx/." would become "datatx"
    // and be removed. Null is left to the parser to refuse.
    if (path != nullptr && flash::ends_in_dots(path)) return efs_fail(fs_error::kBadArgument);
    return with_path(path, flash::remove_directory);
}

int efs_chmod(const char* path, int mode) { return with_path(path, flash::change_mode, mode); }

int efs_chown(const char* path, int owner, int group) {
    return with_path(path, flash::change_owner, owner, group);
}

int efs_stat(const char* path, efs_stat_buf* out) {
    if (out == nullptr) return efs_fail(fs_error::kBadArgument);
    flash::Status status;
    // The error number is set by then, so only -1 is passed on.
    if (with_path<flash::Status*>(path, flash::status, &status) != 0) return -1;
    *out = efs_to_stat_buf(status);
    return 0;
}

int efs_statfs(const char* path, efs_statfs_buf* out) {
    efs_stat_buf status;
    if (out == nullptr) return efs_fail(fs_error::kBadArgument);
    // The path only has to exist; its status is not used further. The figures are those of the
    // whole store, whichever path is named.
    if (efs_stat(path, &status) != 0) return -1;
    const flash::Usage usage = flash::usage();
    *out = {
        .block_size = flash::kFileBlock,
        .blocks = usage.blocks,
        .free_blocks = usage.free_blocks,
        .available_blocks = usage.free_blocks,
        .files = usage.files,
        .free_files = usage.free_files,
        .longest_name = flash::kLongestName,
        .largest_write = usage.blocks * flash::kFileBlock,
    };
    return 0;
}
