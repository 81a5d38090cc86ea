#include "m2m/fota/installer/files.h"

#include <cstring>

#include "m2m/fota/installer/signature.h"

namespace installer {
namespace {

std::uint32_t traced_signature(std::span<const std::uint8_t> bytes) {
    return is_set(kTraceFiles) ? kv_crc(bytes) : 0;
}

}  // namespace

FileDevice& file_device() {
    static FileDevice none;
    return vcmG.device.files != nullptr ? *vcmG.device.files : none;
}

Result KV_OpenFile(const char* path, Access access, FileHandle* file) {
    const Result result = file_device().open(path, access, file);
    if (result != kOk) *file = kNoFile;
    trace_if(kTraceFiles, "Kivra: KV_OpenFile path %s, wFlag 0x%08x, handle 0x%08x ret value %d\n",
             path, static_cast<std::uint32_t>(access), *file, result);
    return result;
}

Result KV_CloseFile(FileHandle file, Access access) {
    const Result synced = access == Access::kRead ? kOk : KV_SyncFile(file);
    trace_if(kTraceFiles, "Kivra: KV_CloseFile handle 0x%08x\n", file);
    const Result closed = file_device().close(file);
    return synced != kOk ? synced : closed;
}

Result KV_SyncFile(FileHandle file) {
    trace_if(kTraceFiles, "Kivra: KV_SyncFile handle 0x%08x\n", file);
    return file_device().sync(file);
}

Result KV_ReadFile(FileHandle file, std::uint64_t position, Bytes out) {
    if (out.empty()) return kOk;
    const Result result = file_device().read(file, position, out.data(), out.size());
    trace_if(kTraceFiles,
             "Kivra: KV_ReadFile handle 0x%08x, position 0x%llx, dwSize 0x%08x, ret 0x%08x, "
             "signature 0x%08x\n",
             file, position, out.size(), result, traced_signature(out));
    return result;
}

Result KV_WriteFile(FileHandle file, std::uint64_t position, std::span<const std::uint8_t> data) {
    const Result result = file_device().write(file, position, data.data(), data.size());
    trace_if(kTraceFiles,
             "Kivra: KV_WriteFile handle 0x%08x, pos 0x%llx, dwSize 0x%08x ret 0x%08x signature "
             "0x%08x\n",
             file, position, data.size(), result, traced_signature(data));
    return result;
}

Result KV_WriteFileSync(FileHandle file, std::uint32_t position,
                        std::span<const std::uint8_t> data) {
    trace_if(kTraceFiles,
             "Kivra: KV_WriteFile (sync) handle 0x%08x, pos 0x%08x, dwSize 0x%08x signature "
             "0x%08x\n",
             file, position, data.size(), traced_signature(data));
    const Result result = file_device().write(file, position, data.data(), data.size());
    return result != kOk ? result : file_device().sync(file);
}

Result KV_ResizeFile(FileHandle file, std::uint64_t size) {
    trace_if(kTraceFiles, "Kivra: KV_ResizeFile handle 0x%08x, size 0x%llx\n", file, size);
    return file_device().resize(file, size);
}

Result KV_GetFileSize(FileHandle file, std::uint64_t* size) {
    *size = 0;
    const Result result = file_device().size(file, size);
    trace_if(kTraceFiles, "Kivra: KV_GetFileSize handle 0x%08x, size 0x%llx\n", file, *size);
    return result;
}

Result KV_CopyFile(const char* from, const char* to) {
    trace_if(kTraceFiles, "Kivra: KV_CopyFile from %s to %s\n", from, to);
    return file_device().copy(from, to);
}

Result KV_MoveFile(const char* from, const char* to) {
    trace_if(kTraceFiles, "Kivra: KV_MoveFile from %s to %s\n", from, to);
    return file_device().move(from, to);
}

Result KV_DeleteFile(const char* path) {
    FileHandle file;
    if (const Result failed = KV_OpenFile(path, Access::kRead, &file)) return failed;
    KV_CloseFile(file, Access::kRead);
    trace_if(kTraceFiles, "Kivra: KV_DeleteFile %s\n", path);
    return file_device().remove(path);
}

Result KV_Unlink(const char* path) {
    trace_if(kTraceFiles, "Kivra: KV_Unlink %s\n", path);
    return file_device().unlink(path);
}

Result KV_Link(const char* path, const char* target) {
    trace_if(kTraceFiles, "Kivra: KV_Link link %s reference %s\n", path, target);
    return file_device().link(path, target);
}

Result KV_CreateFolder(const char* path) {
    trace_if(kTraceFiles, "Kivra: KV_CreateFolder %s\n", path);
    return file_device().make_folder(path);
}

Result KV_DeleteFolder(const char* path) {
    trace_if(kTraceFiles, "Kivra: KV_DeleteFolder %s\n", path);
    return file_device().remove_folder(path);
}

Result KV_SetFileAttributes(const char* path, std::uint8_t kind, const char* text) {
    trace_if(kTraceFiles, "Kivra: KV_SetFileAttributes %s size 0x%08x\n", path, std::strlen(text));
    return file_device().set_attributes(path, kind, text);
}

Result KV_GetAvailableFreeSpace(const char* partition, std::uint64_t* bytes) {
    *bytes = 0;
    const Result result = file_device().free_space(partition, bytes);
    trace_if(kTraceFiles,
             "Kivra: KV_GetAvailableFreeSpace partition_name %s, available_flash_size 0x%llx\n",
             partition, *bytes);
    return result;
}

Result KV_SyncAll(const char* path) {
    trace_if(kTraceFiles, "Kivra: KV_SyncAll for %s\n", path);
    return file_device().sync_all(path);
}

Result KV_ReadDeltaFile(std::uint64_t offset, Bytes out) {
    if (!read_delta(offset, out)) return vcmG.last_error;
    trace_if(kTraceFiles, "Kivra: KV_ReadDeltaFile offset 0x%llx, dwSize 0x%08x signature 0x%08x\n",
             offset, out.size(), traced_signature(out));
    return kOk;
}

}  // namespace installer
