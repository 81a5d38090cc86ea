// The file services: each is traced when the delta asks for it, and handed to the `FileDevice`.
// They answer a code and leave the last error alone.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/context.h"

namespace installer {

FileDevice& file_device();

Result KV_OpenFile(const char* path, Access access, FileHandle* file);  // else `kNoFile`
Result KV_CloseFile(FileHandle file, Access access);  // syncs one that was opened for writing
Result KV_SyncFile(FileHandle file);
Result KV_ReadFile(FileHandle file, std::uint64_t position, Bytes out);  // all of it, or a failure
Result KV_WriteFile(FileHandle file, std::uint64_t position, std::span<const std::uint8_t> data);
Result KV_WriteFileSync(FileHandle file, std::uint32_t position,
                        std::span<const std::uint8_t> data);
Result KV_ResizeFile(FileHandle file, std::uint64_t size);
Result KV_GetFileSize(FileHandle file, std::uint64_t* size);

Result KV_CopyFile(const char* from, const char* to);
Result KV_MoveFile(const char* from, const char* to);
Result KV_DeleteFile(const char* path);  // only one that can be opened
Result KV_Unlink(const char* path);
Result KV_Link(const char* path, const char* target);
Result KV_CreateFolder(const char* path);
Result KV_DeleteFolder(const char* path);
Result KV_SetFileAttributes(const char* path, std::uint8_t kind, const char* text);
Result KV_GetAvailableFreeSpace(const char* partition, std::uint64_t* bytes);
Result KV_SyncAll(const char* path);

Result KV_ReadDeltaFile(std::uint64_t offset, Bytes out);

// It closes itself; whoever has written closes it before, to hear whether that has worked.
class File {
  public:
    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() { close(); }

    Result open(const char* path, Access access) {
        return KV_OpenFile(path, access_ = access, &handle_);
    }
    Result close() {
        return handle_ == kNoFile ? kOk : KV_CloseFile(std::exchange(handle_, kNoFile), access_);
    }
    operator FileHandle() const { return handle_; }

  private:
    FileHandle handle_ = kNoFile;
    Access access_ = Access::kRead;
};

}  // namespace installer
