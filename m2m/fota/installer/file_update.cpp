#include "m2m/fota/installer/file_update.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/file_engine.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/signature.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr std::uint32_t kRamNeedSize = 2;
constexpr std::uint32_t kInstallPiece = 8192;

std::uint32_t file_signature(Bytes bytes, std::uint32_t seed) {
    kv_crc_select(is_set(kCastagnoli));
    seed = kv_signature(bytes, seed);
    kv_crc_select(0);
    return seed;
}

bool has_size(const File& file, const char* path, std::uint64_t expected) {
    std::uint64_t size;
    if (KV_GetFileSize(file, &size) != kOk) return false;
    if (size != expected) {
        trace("Kivra: Size mismatch in file %s - expected 0x%llx, received 0x%llx\n", path,
              expected, size);
    }
    return size == expected;
}

bool read_file_delta(const FileTask& task, FileDelta* delta) {
    std::uint8_t bytes[kRamNeedSize + sizeof(kv_delta_header)];
    if (task.length < sizeof bytes) return fail(kBadFormat);
    if (!check(KV_ReadDeltaFile(task.position, bytes))) return false;
    ByteReader in(bytes + kRamNeedSize, sizeof(kv_delta_header));
    kv_delta_header::Words words;
    for (std::uint32_t& word : words) word = in.le32();
    *delta = {std::bit_cast<kv_delta_header>(words),
              {task.position + sizeof bytes, task.length - sizeof bytes},
              task.source_sig,
              task.sig};
    return true;
}

bool kv_file_delta_run(const FileTask& task, FilePair files, std::uint32_t operation) {
    FileDelta delta;
    if (!read_file_delta(task, &delta)) return false;
    files.source_size = task.source_size;
    files.target_size = task.size;
    std::uint64_t free = 0, taken = 0;
    if (files.temporary == kNoFile) {
        delta.header.runtype_flags |= kNoBackups;
    } else if ((delta.header.runtype_flags & kNoBackups) != 0) {
        return fail(kFailure);  // its writer has not planned for that
    } else if (!check(KV_GetAvailableFreeSpace(task.temporary_path, &free)) ||
               !check(KV_GetFileSize(files.temporary, &taken))) {
        return false;
    }
    return kv_update_engine(files, delta, operation,
                            (free + taken) / std::max(delta.header.sector_size, 1u));
}

bool is_there(const FileTask& task, const char* path, std::uint64_t size, std::uint32_t operation) {
    File file;
    if (!ok() || file.open(path, Access::kRead) != kOk || !has_size(file, path, size)) return false;
    if (kv_file_delta_run(task, {file, file}, operation)) return true;
    if (vcmG.last_error == kNotOldImage || vcmG.last_error == kNotNewImage) take_error();
    return false;
}

bool check_room(const FileTask& task, const char* complaint) {
    std::uint64_t free;
    return check(KV_GetAvailableFreeSpace(task.target_path, &free)) &&
           (task.size <= free || fail(kNoRoom, "%s", complaint));
}

bool build_beside(const FileTask& task, const char* beside) {
    File source, target;
    return (task.source_size == 0 || check(source.open(task.source_path, Access::kRead))) &&
           check(target.open(beside, Access::kReadWrite)) &&
           kv_file_delta_run(task, {source, target}, kUpdate) &&
           kv_file_delta_run(task, {target, target}, kVerifyNew) && check(target.close());
}

bool update_beside(const FileTask& task) {
    const Path beside(task.target_path, "", kBesideSuffix);
    KV_DeleteFile(beside);
    if (check_room(task, "Kivra: Not enough space on target path to update file\n") &&
        build_beside(task, beside) && check(KV_MoveFile(beside, task.target_path))) {
        return true;
    }
    KV_DeleteFile(beside);
    return false;
}

bool update_in_place(const FileTask& task) {
    if (task.source_size == 0) {
        return fail(kFailure,
                    "Kivra: Error: file with zero source size cannot be updated inplace\n");
    }
    File file, temporary;
    if (!check(file.open(task.target_path, Access::kRead)) || !check(file.close()) ||  // not made
        !check(file.open(task.target_path, Access::kReadWrite)) ||
        !check(temporary.open(task.temporary_path, Access::kReadWrite))) {
        return false;
    }
    return kv_file_delta_run(task, {file, file, temporary}, kUpdate) &&
           (task.size >= task.source_size || check(KV_ResizeFile(file, task.size))) &&
           kv_file_delta_run(task, {file, file}, kVerifyNew) && check(file.close()) &&
           check(temporary.close()) && check(KV_DeleteFile(task.temporary_path));
}

// Without a file the data are only proved.
bool unpack(const FileTask& task, FileHandle file) {
    const ArenaScope scope;
    if (task.length < kRamNeedSize) return fail(kBadFormat);
    const std::uint32_t stored = task.length - kRamNeedSize;
    Stream in;
    Bytes buffer;
    if (!allocate(&buffer, kInstallPiece) ||
        !in.open({task.position + kRamNeedSize, stored,
                  stored == task.size ? StreamPlace::kStored : StreamPlace::kLzma})) {
        return false;
    }
    if (in.size() != task.size) return fail(kBadFormat);
    std::uint32_t sig = 0;
    while (in.left() != 0) {
        const std::uint32_t at = in.position();
        const Bytes piece = buffer.first(std::min(in.left(), kInstallPiece));
        if (!in.read(piece) || (file != kNoFile && !check(KV_WriteFile(file, at, piece)))) {
            return false;
        }
        sig = file_signature(piece, sig);
    }
    return sig == task.sig || fail(kNotNewImage);
}

}  // namespace

Path::Path(const char* folder, const char* name, const char* suffix) {
    while (name[0] == '/') ++name;
    const std::size_t length = std::strlen(folder);
    const bool needs_slash = name[0] != '\0' && (length == 0 || folder[length - 1] != '/');
    const std::size_t size =
        std::snprintf(text, sizeof text, "%s%s%s%s", folder, needs_slash ? "/" : "", name, suffix);
    if (size >= sizeof text) text[0] = '\0';
}

int kv_file_verify(const char* path, Bytes buffer, std::uint64_t size, std::uint32_t expected) {
    if (buffer.empty()) buffer = file_device().memory(kRamUnit);
    File file;
    if (buffer.empty() || file.open(path, Access::kRead) != kOk || !has_size(file, path, size)) {
        return 0;
    }
    std::uint32_t sig = 0;
    for (std::uint64_t at = 0; at < size; at += buffer.size()) {
        const Bytes piece = buffer.first(std::min<std::uint64_t>(buffer.size(), size - at));
        if (KV_ReadFile(file, at, piece) != kOk) return 0;
        sig = file_signature(piece, sig);
    }
    if (sig == expected) return 1;
    trace_if(kTraceFiles,
             "Kivra: signature mismatch in file %s, expected signature 0x%08x calculated signature "
             "0x%08x\n",
             path, expected, sig);
    return 0;
}

bool is_source_there(const FileTask& task) {
    return task.source_size == 0 || is_there(task, task.source_path, task.source_size, kVerifyOld);
}

bool is_target_there(const FileTask& task) {
    return is_there(task, task.target_path, task.size, kVerifyNew);
}

bool read_ram_need(const FileTask& task, std::uint64_t* bytes) {
    std::uint8_t word[kRamNeedSize] = {};
    if (task.kind != task.kCopyFile && !check(KV_ReadDeltaFile(task.position, word))) return false;
    *bytes = (ByteReader(word, sizeof word).le16() + 1ull) * kRamUnit;
    return true;
}

bool kv_file_update(const FileTask& task, bool fail_safe) {
    if (update_beside(task)) return true;
    // A delta that is wrong would be so in place too, and cost the old file.
    const bool may_try =
        std::strcmp(task.source_path, task.target_path) == 0 &&
        (vcmG.last_error == kNotOldImage ||
         (!fail_safe && (vcmG.last_error == kNoRoom || vcmG.last_error == kFailure)));
    if (may_try) {
        if (take_error() == kNoRoom) {
            trace_if(kTraceFiles, "File %s forced to update in_place\n", task.target_path);
        }
        trace("Kivra: Failed updating file %s not in place. Trying in place update...\n",
              task.target_path);
        if (update_in_place(task)) return true;
    }
    trace("Kivra: Failed updating file %s\n", task.target_path);
    return false;
}

bool kv_file_install(const FileTask& task, bool fail_safe) {
    const Path path(task.target_path, "", fail_safe ? kBesideSuffix : "");
    KV_DeleteFile(path);  // what a cut has left takes room
    File file;
    return check_room(task, "Kivra: Not enough space on target path to install file\n") &&
           check(file.open(path, Access::kWrite)) && unpack(task, file) &&
           check(KV_ResizeFile(file, task.size)) && check(file.close()) &&
           (!fail_safe || check(KV_MoveFile(path, task.target_path)));
}

bool move_file(const FileTask& task, Bytes buffer) {
    if (std::strcmp(task.source_path, task.target_path) == 0) return true;
    const Result result = KV_MoveFile(task.source_path, task.target_path);
    return (result == kNoSuchFile &&
            kv_file_verify(task.target_path, buffer, task.size, task.sig)) ||
           check(result);
}

bool rehearse(const FileTask& task, Bytes buffer) {
    if (task.kind == task.kInsertFile) return unpack(task, kNoFile);
    if (task.kind == task.kCopyFile) {
        return kv_file_verify(task.source_path, buffer, task.size, task.sig) || fail(kNotOldImage);
    }
    return (is_source_there(task) || fail(kNotOldImage)) && kv_file_delta_run(task, {}, kDump);
}

bool set_attributes(const char* path, const char* attribute) {
    return attribute == nullptr || check(KV_SetFileAttributes(path, attribute[0], attribute + 1));
}

void kv_temp_files_remove(const FileTask& task) {
    KV_DeleteFile(Path(task.target_path, "", kBesideSuffix));
    KV_DeleteFile(task.temporary_path);
}

}  // namespace installer
