#include <cstring>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"

struct M2MB_FS_DIR_T {
    efs_dir* directory;
    M2MB_FS_DIRENT_T entry;
};

M2MB_FS_DIR_T* m2mb_fs_opendir(const char* path) {
    auto opened = m2mb::make<M2MB_FS_DIR_T>();
    if (opened == nullptr) {
        *efs_errno_ptr() = fs_error::kNoMemory;
        return nullptr;
    }
    opened->directory = efs_opendir(path);
    return opened->directory != nullptr ? opened.release() : nullptr;
}

const M2MB_FS_DIRENT_T* m2mb_fs_readdir(M2MB_FS_DIR_T* directory) {
    if (directory == nullptr) return nullptr;
    const efs_dirent* found = efs_readdir(directory->directory);
    if (found == nullptr) return nullptr;
    std::strncpy(directory->entry.name, found->name, sizeof directory->entry.name);
    return &directory->entry;
}

int m2mb_fs_closedir(M2MB_FS_DIR_T* directory) {
    if (directory == nullptr) return -1;
    const int closed = efs_closedir(directory->directory);
    m2mb_os_free(directory);
    return closed;
}
