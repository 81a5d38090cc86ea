// The platform's file service.
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/storage/dxi_fs/requests.h"
#include "m2m/sdk/library/module.h"

int dxi_FS_Open_With_Mode(const char* path, std::uint32_t flags, std::uint32_t permissions,
                          std::int32_t* descriptor) {
    return module::request(kDxiFsOpenWithMode, path, flags, permissions, descriptor);
}

int dxi_FS_Open(const char* path, std::uint32_t flags, std::int32_t* descriptor) {
    return module::request(kDxiFsOpen, path, flags, descriptor);
}

int dxi_FS_Read(std::int32_t descriptor, void* buffer, std::uint32_t count, std::uint32_t* done) {
    return module::request(kDxiFsRead, descriptor, buffer, count, done);
}

int dxi_FS_Write(std::int32_t descriptor, const void* data, std::uint32_t count,
                 std::uint32_t* done) {
    return module::request(kDxiFsWrite, descriptor, data, count, done);
}

int dxi_FS_Close(std::int32_t descriptor) { return module::request(kDxiFsClose, descriptor); }

int dxi_FS_Seek(std::int32_t descriptor, std::int64_t offset, std::uint32_t origin,
                std::int64_t* position) {
    return module::request(kDxiFsSeek, descriptor, offset, origin, position);
}

int dxi_FS_Stat(const char* path, dxi_fs_stat* out) {
    return module::request(kDxiFsStat, path, out);
}

int dxi_FS_Stat_With_Handle(std::int32_t descriptor, dxi_fs_stat* out) {
    return module::request(kDxiFsStatWithHandle, descriptor, out);
}

int dxi_FS_Statvfs(const char* path, dxi_fs_statvfs* out) {
    return module::request(kDxiFsStatvfs, path, out);
}

int dxi_FS_Mk_Dir(const char* path, std::uint32_t permissions) {
    return module::request(kDxiFsMkDir, path, permissions);
}

int dxi_FS_Rm_Dir(const char* path) { return module::request(kDxiFsRmDir, path); }

int dxi_FS_Unlink(const char* path) { return module::request(kDxiFsUnlink, path); }

int dxi_FS_Rename(const char* from, const char* to) {
    return module::request(kDxiFsRename, from, to);
}

int dxi_FS_Iter_Open(const char* path, std::uint32_t* iterator) {
    return module::request(kDxiFsIterOpen, path, iterator);
}

int dxi_FS_Iter_Next(std::uint32_t iterator, dxi_fs_entry* entry) {
    return module::request(kDxiFsIterNext, iterator, entry);
}

int dxi_FS_Iter_Close(std::uint32_t iterator) { return module::request(kDxiFsIterClose, iterator); }
