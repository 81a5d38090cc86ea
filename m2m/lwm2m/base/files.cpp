#include "m2m/lwm2m/base/files.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "core/storage/efs/efs.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/fs/fs.h"

TRACE_SOURCE("lwm2m_utils_files", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kDirectoryLimit = 31;  // characters, for making one

bool g_is_under_lwm2m;

struct DeleteScan {
    void operator()(ListHead* list) const { brant_lwm2m_utils_files_deleteScanInfo(list); }
};
using Scan = std::unique_ptr<ListHead, DeleteScan>;

bool is_given(const char* path) { return path != nullptr && path[0] != '\0'; }

bool is_dots(std::string_view name) { return name == "." || name == ".."; }

bool status_of(const char* path, M2MB_FS_STAT_T* status) {
    return is_given(path) && m2mb_fs_stat(path, status) == 0;
}

// The path of a file in a directory.
class Joined {
  public:
    Joined(std::string_view directory, const char* name, const char* prefix = "") {
        const std::size_t length =
            std::snprintf(text_, sizeof text_, "%.*s%s%s%s", int(directory.size()),
                          directory.data(), directory.ends_with('/') ? "" : "/", prefix, name);
        if (length >= sizeof text_) text_[0] = '\0';  // names no file, where a cut one might
    }
    operator const char*() const { return text_; }

  private:
    char text_[2 * kPathSize];
};

bool add_entry(ListHead& list, std::string_view path) {
    if (path.size() >= kPathSize) return true;
    auto entry = m2mb::make<ScanEntry>();
    if (entry == nullptr) return false;
    path.copy(entry->path, path.size());
    ListHead_AddTail(entry.release(), &list);
    return true;
}

bool read_into(const char* path, void* out, std::size_t size) {
    const int file = m2mb_fs_open(path, M2MB_O_RDONLY);
    if (file < 0) return false;
    const bool is_read = read_all(file, static_cast<char*>(out), size);
    m2mb_fs_close(file);
    return is_read;
}

bool is_copy(const ScanEntry& entry) {
    return std::string_view(entry.path).starts_with(kCopyPrefix);
}

bool make_copy(const char* directory, const char* name) {
    const FileContent content = read_whole_file(Joined(directory, name));
    if (!content) return false;
    return content.size == 0 ||
           replace_file(Joined(directory, name, kCopyPrefix), content.data.get(), content.size);
}

}  // namespace

bool lwm2m::read_all(int file, char* out, std::size_t size) {
    for (std::size_t done = 0; done < size;) {
        const int count = m2mb_fs_read(file, out + done, size - done);
        if (count <= 0) return false;
        done += count;
    }
    return true;
}

FileContent lwm2m::read_whole_file(const char* path) {
    const int size = brant_lwm2m_utils_file_size(path);
    if (size < 0) return {};
    m2mb::Ptr<char[]> data(reinterpret_cast<char*>(copy_bytes(nullptr, size)));
    if (data == nullptr || !read_into(path, data.get(), size)) return {};
    return {std::move(data), static_cast<std::size_t>(size)};
}

bool lwm2m::replace_file(const char* path, const void* data, std::size_t size, std::uint32_t mode) {
    return is_given(path) && efs_put(path, size != 0 ? data : "", size, kEfsCreate, mode) == 0;
}

void brant_lwm2m_utils_set_root_mode(bool is_under_lwm2m) { g_is_under_lwm2m = is_under_lwm2m; }

bool brant_lwm2m_utils_get_root_mode() { return g_is_under_lwm2m; }

int brant_lwm2m_utils_file_exists(const char* path) {
    M2MB_FS_STAT_T status;
    return status_of(path, &status) ? 0 : kFailed;
}

int brant_lwm2m_utils_is_file(const char* path) {
    return brant_lwm2m_utils_file_size(path) >= 0 ? 0 : kFailed;
}

int brant_lwm2m_utils_is_dir(const char* path) {
    M2MB_FS_STAT_T status;
    return status_of(path, &status) && status.is_directory() ? 0 : kFailed;
}

int brant_lwm2m_utils_mkdirs(const char* path) {
    if (!is_given(path) || std::strlen(path) > kDirectoryLimit) return kFailed;
    char prefix[kDirectoryLimit + 1] = "";
    for (std::size_t at = 0; path[at] != '\0'; ++at) {
        prefix[at] = path[at];
        if (path[at] != '/' || brant_lwm2m_utils_is_dir(prefix) == 0) continue;
        // Another agent may have made it meanwhile.
        if (m2mb_fs_mkdir(prefix, kFileMode) != 0 && brant_lwm2m_utils_is_dir(prefix) != 0) {
            AGENT_TRACE(ERROR, "Directory %s cannot be created. ", prefix);
            return kFailed;
        }
        AGENT_TRACE(LOG, "Directory %s created. ", prefix);
    }
    return 0;
}

int brant_lwm2m_utils_create_file(const char* path) {
    SplitPath split;
    if (brant_lwm2m_utils_split_path(path, &split) != 0) return kFailed;
    if (is_given(split.directory) && brant_lwm2m_utils_is_dir(split.directory) != 0) {
        AGENT_TRACE(LOG, "Creating directory %s", split.directory);
        brant_lwm2m_utils_mkdirs(split.directory);
    }
    if (brant_lwm2m_utils_is_file(path) == 0) {
        AGENT_TRACE(LOG, "File not created - Already exist");
        return 0;
    }
    if (!replace_file(path, nullptr, 0)) {
        AGENT_TRACE(ERROR, "Error!!! File not created!!!");
        return kFailed;
    }
    AGENT_TRACE(LOG, "File created");
    return 0;
}

int brant_lwm2m_utils_split_path(const char* path, SplitPath* out) {
    if (path == nullptr || out == nullptr) return kFailed;
    const std::string_view whole = path;
    const std::string_view directory = whole.substr(0, whole.rfind('/') + 1);
    const std::string_view name = whole.substr(directory.size());
    if (directory.size() >= sizeof out->directory || name.size() >= sizeof out->name) {
        return kFailed;
    }
    *out = {};
    directory.copy(out->directory, directory.size());
    name.copy(out->name, name.size());
    return 0;
}

int brant_lwm2m_utils_file_size(const char* path) {
    M2MB_FS_STAT_T status;
    if (!status_of(path, &status) || status.is_directory()) return kFailed;
    return static_cast<int>(status.size);
}

int brant_lwm2m_utils_read_file(const char* path, Buffer* out) {
    const int size = brant_lwm2m_utils_file_size(path);
    if (size < 0 || out == nullptr) return kFailed;
    if (brant_lwm2m_utils_generic_resize(out, size) != 0) {
        AGENT_TRACE(ERROR, "Failed preparing data to read value from %s", path);
        return kFailed;
    }
    if (read_into(path, out->data, size)) return 0;
    brant_lwm2m_utils_generic_free(out);
    return kFailed;
}

int brant_lwm2m_utils_write_file(const char* path, const Buffer* buffer) {
    if (path == nullptr || buffer == nullptr) return kFailed;
    if (replace_file(path, buffer->data, buffer->length)) return 0;
    AGENT_TRACE(ERROR, "Error opening '%s' ", path);
    return kFailed;
}

ListHead* brant_lwm2m_utils_files_scan(const char* directory, bool names_only) {
    M2MB_FS_DIR_T* open = is_given(directory) ? m2mb_fs_opendir(directory) : nullptr;
    if (open == nullptr) return nullptr;
    Scan list(m2mb::make<ListHead>().release());
    while (list != nullptr) {
        const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(open);
        if (entry == nullptr) break;
        const Joined path(directory, entry->name);
        if (is_dots(entry->name) || brant_lwm2m_utils_is_file(path) != 0) continue;
        if (!add_entry(*list, names_only ? entry->name : static_cast<const char*>(path)))
            list.reset();
    }
    m2mb_fs_closedir(open);
    return list.release();
}

void brant_lwm2m_utils_files_deleteScanInfo(ListHead* list) {
    if (list == nullptr) return;
    for (ScanEntry& entry : entries<ScanEntry>(*list)) m2mb_os_free(&entry);
    ListHead_Init(list);
    if (m2mb_os_free(list) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "%s@%d: Unable to delete TMP list %x. MEM LEAK", __func__, __LINE__,
                    word(list));
    }
}

int brant_lwm2m_utils_files_copy_dir(const char* directory) {
    const Scan files(brant_lwm2m_utils_files_scan(directory, true));
    if (files == nullptr) return kFailed;
    int result = 0;
    for (const ScanEntry& file : entries<ScanEntry>(*files)) {
        if (!is_copy(file) && !make_copy(directory, file.path)) result = kFailed;
    }
    return result;
}

int brant_lwm2m_utils_files_remove_copies(const char* directory) {
    const Scan files(brant_lwm2m_utils_files_scan(directory, true));
    if (files == nullptr) return kFailed;
    int result = 0;
    for (const ScanEntry& file : entries<ScanEntry>(*files)) {
        if (is_copy(file) && m2mb_fs_unlink(Joined(directory, file.path)) != 0) result = kFailed;
    }
    return result;
}

int brant_lwm2m_utils_files_removeFileFromEfs(const char* path) {
    if (!is_given(path) || is_dots(path)) return kFailed;
    if (brant_lwm2m_utils_file_exists(path) != 0) return 0;
    return m2mb_fs_unlink(path) == 0 ? 0 : kFailed;
}

int brant_lwm2m_utils_files_removeDirFromEfs(const char* directory) {
    if (!is_given(directory)) {
        AGENT_TRACE(ERROR, "%s@%d: not valid input parameter", __func__, __LINE__);
        return kFailed;
    }
    AGENT_TRACE(LOG, "%s@%d: Removing directory: %s", __func__, __LINE__, directory);
    const Scan files(brant_lwm2m_utils_files_scan(directory, true));
    if (files == nullptr) {
        AGENT_TRACE(WARNING, "%s@%d: impossible to retrieve file list. Possibly dir non exists",
                    __func__, __LINE__);
        return kFailed;
    }
    for (const ScanEntry& file : entries<ScanEntry>(*files)) {
        if (brant_lwm2m_utils_files_removeFileFromEfs(Joined(directory, file.path)) == 0) {
            AGENT_TRACE(LOG, "%s@%d: removed '%s'", __func__, __LINE__, file.path);
        } else {
            AGENT_TRACE(ERROR, "%s@%d: not able to remove '%s'", __func__, __LINE__, file.path);
        }
    }
    if (m2mb_fs_rmdir(directory) == 0) return 0;
    AGENT_TRACE(ERROR, "%s@%d: not able to remove directory '%s'", __func__, __LINE__, directory);
    return kFailed;
}
