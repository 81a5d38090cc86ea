// What can be done with one file of a tree. A failure is left in the last error.
#pragma once

#include <cstdint>

#include "m2m/fota/installer/context.h"

namespace installer {

inline constexpr std::uint32_t kRamUnit = 0x10000;
inline constexpr char kBesideSuffix[] = ".KV~$";

struct Path {
    // With one '/' between them. A path that does not fit is empty.
    Path(const char* folder, const char* name, const char* suffix = "");
    operator const char*() const { return text; }

    char text[1024];
};

struct FileTask {
    enum Kind : std::uint32_t { kUpdateFile, kInsertFile, kCopyFile };

    Kind kind = kUpdateFile;
    const char* source_path = nullptr;
    const char* target_path = nullptr;
    const char* temporary_path = nullptr;
    const char* attribute = nullptr;  // a kind byte and a text
    std::uint64_t position = 0;       // of its data in the delta
    std::uint32_t length = 0;
    std::uint64_t source_size = 0, size = 0;
    std::uint32_t source_sig = 0, sig = 0;
};

// 1 when the file has this size and signature. Without a buffer the device is asked for one.
int kv_file_verify(const char* path, Bytes buffer, std::uint64_t size, std::uint32_t sig);
// The same for either side of an update, whose delta may leave bytes out of the signature.
bool is_source_there(const FileTask& task);
bool is_target_there(const FileTask& task);

[[nodiscard]] bool read_ram_need(const FileTask& task, std::uint64_t* bytes);

// The new file is built beside the old one and moved over it. Without room for that, or after a
// cut, it is rebuilt in place; but with `fail_safe` a file is never anything but old or new.
[[nodiscard]] bool kv_file_update(const FileTask& task, bool fail_safe);
[[nodiscard]] bool kv_file_install(const FileTask& task, bool fail_safe);
[[nodiscard]] bool move_file(const FileTask& task, Bytes buffer);  // also when it has been moved
// Changes nothing: whether the source is there, and the task's data are whole.
[[nodiscard]] bool rehearse(const FileTask& task, Bytes buffer);

[[nodiscard]] bool set_attributes(const char* path, const char* attribute);  // which may be null
void kv_temp_files_remove(const FileTask& task);

}  // namespace installer
