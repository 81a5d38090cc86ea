#include "core/storage/efs/efs.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("LocFSIface");

namespace {

int logged(int result, const char* what, const char* path) {
    if (result < 0) LOC_LOG(ERROR, "%s (%s) failed, errno %d", what, path, *efs_errno_ptr());
    return result;
}

template <typename Transfer>
std::uint32_t with_file(const char* path, std::uint32_t flags, const char* what,
                        Transfer transfer) {
    const int file = logged(efs_open(path, flags, kLocFileMode), "open", path);
    if (file < 0) return 0;
    const int count = logged(transfer(file), what, path);
    efs_close(file);
    return std::max(count, 0);
}

}  // namespace

int LocFSIface::fileSize(const char* path) {
    efs_stat_buf status;
    if (efs_stat(path, &status) == 0) return static_cast<int>(status.size);
    if (*efs_errno_ptr() != fs_error::kNotFound) return logged(-1, "stat", path);
    LOC_LOG(MEDIUM, "File (%s) does not exist !", path);
    return -1;
}

std::uint32_t LocFSIface::read(void* buffer, std::uint32_t capacity, std::uint32_t count,
                               const char* path) {
    if (count > capacity) return 0;
    LOC_LOG(LOW, "Open file with O_RDONLY (%s)", path);
    return with_file(path, kEfsRead, "read",
                     [=](int file) { return efs_read(file, buffer, count); });
}

std::uint32_t LocFSIface::write(const void* data, std::uint32_t count, const char* path,
                                bool append) {
    if (append) {
        LOC_LOG(LOW, "Open file with O_WRONLY|O_CREAT|O_APPEND (%s)", path);
    } else {
        LOC_LOG(LOW, "Open file with O_WRONLY|O_CREAT (%s)", path);
    }
    return with_file(path, kEfsWrite | kEfsCreate | (append ? kEfsAppend : 0), "write",
                     [=](int file) { return efs_write(file, data, count); });
}

int LocFSIface::remove(const char* path) { return logged(efs_unlink(path), "remove", path); }

int LocFSIface::makeDirectory(const char* path, int mode) {
    return logged(efs_mkdir(path, mode), "mkdir", path);
}

int LocFSIface::changeMode(const char* path, int mode) {
    return logged(efs_chmod(path, mode), "chmod", path);
}

int LocFSIface::changeOwner(const char* path, int user, int group) {
    return logged(efs_chown(path, user, group), "chown", path);
}
