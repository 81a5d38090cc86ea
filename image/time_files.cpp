/*
 * Gives the time services their file access: time_files_install points two hooks of time_outlet at
 * get and put, which move whole files through EFS and return 0 or the EFS error number.
 */
#include "image/time_files.h"

#include "core/services/time/time.h"
#include "core/storage/efs/efs.h"

namespace {

int get(const char* path, void* data, std::uint32_t size) {
    const auto length = static_cast<std::int32_t>(size);
    return efs_get(path, data, length) == length ? 0 : *efs_errno_ptr();
}

int put(const char* path, const void* data, std::uint32_t size) {
    constexpr std::uint32_t kFlags = kEfsWrite | kEfsCreate | kEfsTruncate | kEfsDirectories;
    return efs_put(path, data, static_cast<std::int32_t>(size), kFlags, 0777) == 0
               ? 0
               : *efs_errno_ptr();
}

}  // namespace

void time_files_install() {
    time_outlet.get_file = get;
    time_outlet.put_file = put;
}
