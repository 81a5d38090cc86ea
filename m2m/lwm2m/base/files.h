// The agent's files. Paths count from the root of the file system. Whatever writes a file replaces
// it in one step, so a power cut leaves the old content or the new.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/m2mb/os/owned.h"

namespace lwm2m {

inline constexpr std::size_t kPathSize = 113;     // with the terminator
inline constexpr std::uint32_t kFileMode = 0666;  // of directories, too
inline constexpr char kCopyPrefix[] = "cp_";

struct SplitPath {
    char directory[33];  // with its last "/"
    char name[80];
};

struct ScanEntry : ListHead {
    char path[kPathSize];
};

// For files beyond the size of a `Buffer`. A zero follows the bytes.
struct FileContent {
    m2mb::Ptr<char[]> data;  // null: the file could not be read, or does not fit the heap
    std::size_t size = 0;
    explicit operator bool() const { return data != nullptr; }
    std::string_view text() const { return {data.get(), size}; }
};
FileContent read_whole_file(const char* path);
[[nodiscard]] bool read_all(int file, char* out, std::size_t size);  // from an open one
// The directory must be there.
[[nodiscard]] bool replace_file(const char* path, const void* data, std::size_t size,
                                std::uint32_t mode = kFileMode);

}  // namespace lwm2m

// Whether the agents' directories lie under "lwm2m/". The start of the agents sets it.
void brant_lwm2m_utils_set_root_mode(bool is_under_lwm2m);
bool brant_lwm2m_utils_get_root_mode();

// 0 for yes, -1 for no.
int brant_lwm2m_utils_file_exists(const char* path);
int brant_lwm2m_utils_is_file(const char* path);
int brant_lwm2m_utils_is_dir(const char* path);

// Each beginning of the path that ends in "/". At most 31 characters.
int brant_lwm2m_utils_mkdirs(const char* path);
// Empty, with its directories. A file that is there stays as it is.
int brant_lwm2m_utils_create_file(const char* path);
int brant_lwm2m_utils_split_path(const char* path, lwm2m::SplitPath* out);

int brant_lwm2m_utils_file_size(const char* path);  // -1: no such file
int brant_lwm2m_utils_read_file(const char* path, lwm2m::Buffer* out);
int brant_lwm2m_utils_write_file(const char* path, const lwm2m::Buffer* buffer);

// A list of `ScanEntry` with the directory's files; a path that does not fit is left out. Null: no
// such directory, or no memory.
ListHead* brant_lwm2m_utils_files_scan(const char* directory, bool names_only);
void brant_lwm2m_utils_files_deleteScanInfo(ListHead* list);

// Each file that is not empty, nor itself a copy, is copied to "cp_" and its name.
int brant_lwm2m_utils_files_copy_dir(const char* directory);
int brant_lwm2m_utils_files_remove_copies(const char* directory);
int brant_lwm2m_utils_files_removeFileFromEfs(const char* path);  // 0: it is not there any more
// With its files; fails when it holds a directory.
int brant_lwm2m_utils_files_removeDirFromEfs(const char* directory);
