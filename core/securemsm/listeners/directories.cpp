// Operations on whole trees.
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/securemsm/listeners/services.h"
#include "core/services/msg/msg.h"
#include "core/storage/dxi_fs/dxi_fs.h"

namespace listeners {
namespace {

constexpr std::uint32_t kDirectoryPermissions = 0774;  // as bits of the file service
constexpr std::uint32_t kTreePathSize = 512;
constexpr std::uint16_t kDirectoryMode = 0x4000;

// Shows the path of each entry, until `visit` fails.
template <typename Visit>
int for_each_entry(const char* directory, const Visit& visit) {
    std::uint32_t iterator;
    int result = dxi_FS_Iter_Open(directory, &iterator);
    if (result != 0) return result;
    const char* slash = std::string_view(directory).ends_with('/') ? "" : "/";
    dxi_fs_entry entry;
    while (result == 0 && (result = dxi_FS_Iter_Next(iterator, &entry)) == 0 && entry.kind != 0) {
        const std::string_view name = entry.name;
        if (name == "." || name == "..") continue;
        char path[kTreePathSize];
        const int length = std::snprintf(path, sizeof path, "%s%s%s", directory, slash, entry.name);
        result =
            length < int{sizeof path} ? visit(path, entry.kind == kDxiDirectory) : kDxiBadParameter;
    }
    dxi_FS_Iter_Close(iterator);
    return result;
}

}  // namespace

int mkdir_h(const char* path) {
    const std::size_t length = std::strlen(path);
    if (length == 0 || length >= kPathSize) {
        MSG_ERROR("input dir length is too big. return -1");
        return kDxiBadParameter;
    }
    char level[kPathSize] = {};
    for (std::size_t i = 0; i < length; ++i) {
        level[i] = path[i];
        const bool name_ends = path[i] != '/' && (path[i + 1] == '/' || path[i + 1] == '\0');
        if (!name_ends || is_directory(level)) continue;
        if (const int failed = dxi_FS_Mk_Dir(level, kDirectoryPermissions)) return failed;
    }
    return 0;
}

// What cannot be removed does not save the rest; it shows when the directory itself stays.
int rmdir_h(const char* path) {
    for_each_entry(path, [](const char* entry, bool directory) {
        directory ? rmdir_h(entry) : dxi_FS_Unlink(entry);
        return 0;
    });
    return dxi_FS_Rm_Dir(path);
}

bool is_directory(const char* path) {
    dxi_fs_stat status;
    return dxi_FS_Stat(path, &status) == 0 && (status.mode & kDirectoryMode) != 0;
}

int change_ownership(const char* path, std::uint32_t depth, const Ownership& wanted) {
    if (depth == 0) {
        const bool changed =
            efs_chown(path, wanted.user, wanted.group) == 0 && efs_chmod(path, wanted.mode) == 0;
        return changed ? 0 : dxi_fs_failure(*efs_errno_ptr());
    }
    if (!is_directory(path)) return 0;
    return for_each_entry(
        path, [&](const char* entry, bool) { return change_ownership(entry, depth - 1, wanted); });
}

}  // namespace listeners
