// What customer modules may not touch.
#include <string_view>

#include "core/storage/efs/efs.h"
#include "core/storage/efs/protected_paths.h"
#include "core/storage/efs/stdio.h"
#include "m2m/m2mb/fs/fs.h"
#include "platform/flash/path.h"

namespace {

constexpr std::string_view kSecureArea = "/SDA";
constexpr std::string_view kAreas[] = {"/.efs_private", "/safe", "/datatx",
                                       "/efs_public",   "/nv",   "/ril"};

m2mb_fs_sda_query g_sda_query;

bool secure_area_is_protected() {
    bool is_protected = true;
    return g_sda_query == nullptr || !g_sda_query(&is_protected) || is_protected;
}

// Whatever begins like an area counts to it.
bool is_protected(std::string_view path) {
    if (path.starts_with(kSecureArea)) return secure_area_is_protected();
    for (const std::string_view area : kAreas) {
        if (path.starts_with(area)) return true;
    }
    return false;
}

bool refused(const char* text, std::uint32_t trusted) {
    flash::Path path;
    // What is no path fails by itself.
    if (trusted != 0 || flash::Path::parse(text, &path) != fs_error::kNone) return false;
    if (!is_protected(path.text())) return false;
    *efs_errno_ptr() = fs_error::kRefused;
    return true;
}

bool refused_to_change(const char* path, std::uint32_t trusted) {
    if (refused(path, trusted)) return true;
    if (trusted != 0 || fs_change_check(path) == fs_error::kNone) return false;
    *efs_errno_ptr() = fs_error::kRefused;
    return true;
}

// What modules forget to close must not keep the firmware from its files.
bool is_taken(std::uint32_t trusted, int free, int kept) {
    if (trusted != 0 || free > kept) return false;
    *efs_errno_ptr() = fs_error::kTooManyOpen;
    return true;
}

bool has_no_file(std::uint32_t trusted) {
    return is_taken(trusted, efs_free_descriptors(), kEfsKeptDescriptors);
}

int allow(const char* path, FsCaller caller) {
    return caller != FsCaller::kModule || !is_protected(path);
}

}  // namespace

void m2mb_fs_protect_areas() { fs_protected_paths_register(nullptr, 0, allow); }

void m2mb_fs_register_sda_query(m2mb_fs_sda_query query) { g_sda_query = query; }

int _m2mb_fs_open_checked(const char* path, std::uint32_t flags, std::uint32_t mode,
                          std::uint32_t trusted) {
    const bool only_reads = (flags & ~M2MB_O_LARGEFILE) == M2MB_O_RDONLY;
    if ((only_reads ? refused : refused_to_change)(path, trusted) || has_no_file(trusted))
        return -1;
    return m2mb_fs_open(path, flags, mode);
}

int _m2mb_fs_unlink_checked(const char* path, std::uint32_t trusted) {
    return refused_to_change(path, trusted) ? -1 : m2mb_fs_unlink(path);
}

int _m2mb_fs_truncate_checked(const char* path, std::int32_t length, std::uint32_t trusted) {
    return refused_to_change(path, trusted) ? -1 : m2mb_fs_truncate(path, length);
}

int _m2mb_fs_stat_checked(const char* path, M2MB_FS_STAT_T* out, std::uint32_t trusted) {
    return refused(path, trusted) ? -1 : m2mb_fs_stat(path, out);
}

int _m2mb_fs_mkdir_checked(const char* path, std::uint32_t mode, std::uint32_t trusted) {
    return refused(path, trusted) ? -1 : m2mb_fs_mkdir(path, mode);
}

int _m2mb_fs_rmdir_checked(const char* path, std::uint32_t trusted) {
    return refused(path, trusted) ? -1 : m2mb_fs_rmdir(path);
}

int _m2mb_fs_statvfs_checked(const char* path, M2MB_FS_STATVFS_T* out, std::uint32_t trusted) {
    return refused(path, trusted) ? -1 : m2mb_fs_statvfs(path, out);
}

int _m2mb_fs_remove_checked(const char* path, std::uint32_t trusted) {
    return refused_to_change(path, trusted) ? -1 : m2mb_fs_remove(path);
}

int _m2mb_fs_rename_checked(const char* from, const char* to, std::uint32_t trusted) {
    if (refused_to_change(from, trusted) || refused_to_change(to, trusted)) return -1;
    return m2mb_fs_rename(from, to);
}

M2MB_FS_FILE_T* _m2mb_fs_fopen_checked(const char* path, const char* mode, std::uint32_t trusted) {
    const std::string_view how = mode != nullptr ? mode : "";
    const bool only_reads = how.starts_with('r') && how.find('+') == how.npos;
    if ((only_reads ? refused : refused_to_change)(path, trusted) || has_no_file(trusted) ||
        is_taken(trusted, efs_stdio_free(), kEfsKeptStreams)) {
        return nullptr;
    }
    return m2mb_fs_fopen(path, mode);
}

M2MB_FS_DIR_T* _m2mb_fs_opendir_checked(const char* path, std::uint32_t trusted) {
    if (refused(path, trusted) || is_taken(trusted, efs_free_directories(), kEfsKeptDirectories)) {
        return nullptr;
    }
    return m2mb_fs_opendir(path);
}
