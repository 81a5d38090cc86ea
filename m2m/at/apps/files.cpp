// A small shell on the module's file system.
#include <array>
#include <memory>

#include "m2m/at/apps/commands.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("atp_chdir", TC_ATI);

namespace at_apps {
namespace {

using flash::Path;

constexpr std::size_t kLongestPath = 127;
constexpr std::size_t kLongestListedName = 63;

std::array<std::optional<Path>, kAtpInstances> g_directories;  // none: it was never changed

Path current_directory(const Call& call) {
    return g_directories[call.instance].value_or(Path(kAppFolder));
}

std::string_view only_name(const Call& call) {  // empty: there is none, or more
    return call.parameters.size() == 1 ? delete_quote_from_file(call.parameters[0]) : "";
}

bool is_listed(const char* name) {
    M2MB_APP_INI_ENTRY_T entry;
    return ini_app_load() == 1 && ini_app_get(name, &entry) == 1;
}

bool check_delete_app_from_ini(const char* name) {
    M2MB_APPMNG_HANDLE_T* application = m2mb_appMng_getHandleByName(name);
    const bool is_gone = application != nullptr
                             ? m2mb_appMng_del(application) == M2MB_APPMNG_SUCCESS
                             : ini_app_del(name) == 1;
    if (!is_gone) TRACE(ERROR, "check_delete_app_from_ini file %s ERROR", name);
    return is_gone || !is_listed(name);
}

bool list_entry(const Call& call, const Path& directory, const char* name) {
    const std::string_view text = name;
    if (text.size() > kLongestListedName) return false;
    if (text == "." || text == "..")
        return directory.is_root() || say(call, "#M2MLIST: <%s>", name);
    M2MB_FS_STAT_T status;
    if (m2mb_fs_stat((directory / text).c_str(), &status) != 0) return true;  // deleted meanwhile
    return status.is_directory() ? say(call, "#M2MLIST: <%s>", name)
                                 : say(call, "#M2MLIST: \"%s\",%d", name, int(status.size));
}

bool send_content(const Call& call, int file) {
    constexpr std::uint32_t kPauseMs = 20;
    M2MB_FS_STAT_T status;
    if (m2mb_fs_fstat(file, &status) != 0) return false;
    for (std::uint32_t sent = 0; sent < status.size;) {
        char piece[127];
        const int count = m2mb_fs_read(file, piece, sizeof piece);
        if (count <= 0 || !send_line(call, {piece, std::size_t(count)})) return false;
        sent += count;
        sleep_ms(kPauseMs);
    }
    return true;
}

}  // namespace

std::optional<Path> resolve(const Call& call, std::string_view name) {
    if (name.empty() || name.size() > kLongestPath) return {};
    std::string whole(name.starts_with('/') ? "" : current_directory(call).text());
    const Path path(whole.append("/").append(name));
    if (path.text().size() > kLongestPath) return {};
    return path;
}

bool is_directory(const Path& path) {
    M2MB_FS_STAT_T status;
    return m2mb_fs_stat(path.c_str(), &status) == 0 && status.is_directory();
}

bool is_among_applications(const Path& path) {
    return path.parent().text() == Path(kAppFolder).text();
}

bool change_directory(const Call& call) {
    const std::string_view name = only_name(call);
    const bool goes_up = name == "..";
    if (name == ".") return true;
    if (goes_up && current_directory(call).is_root()) return false;
    const auto path = resolve(call, name);
    if (!path || !(goes_up || is_directory(*path))) return false;
    g_directories[call.instance] = path;
    return true;
}

bool tell_directory(const Call& call) {
    return say(call, "#M2MCHDIR: \"%s\"", current_directory(call).c_str());
}

bool delete_file(const Call& call) {
    const auto path = resolve(call, only_name(call));
    if (!path) return false;
    enter_received_image();
    const std::string name = path->name();
    const bool is_image = is_among_applications(*path) && name.find(".bin") != name.npos;
    const bool is_off_list = !is_image || check_delete_app_from_ini(name.c_str());
    if (_m2mb_fs_unlink_checked(path->c_str(), 0) != 0) return false;
    // In a full file system, the list can be written only now.
    return is_off_list || check_delete_app_from_ini(name.c_str());
}

bool make_directory(const Call& call) {
    const auto path = resolve(call, only_name(call));
    return path && m2mb_fs_mkdir(path->c_str(), 0660) == 0;
}

bool remove_directory(const Call& call) {
    const auto path = resolve(call, only_name(call));
    return path && m2mb_fs_rmdir(path->c_str()) == 0;
}

bool list_directory(const Call& call) {
    const auto path = resolve(call, call.parameters.empty() ? "." : only_name(call));
    if (!path) return false;
    const std::unique_ptr<M2MB_FS_DIR_T, decltype(&m2mb_fs_closedir)> directory(
        m2mb_fs_opendir(path->c_str()), m2mb_fs_closedir);
    if (directory == nullptr) return false;
    while (const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(directory.get())) {
        if (!list_entry(call, *path, entry->name)) return false;
    }
    M2MB_FS_STATVFS_T space;
    return m2mb_fs_statvfs("/", &space) == 0 &&
           say(call, "#M2MLIST: free bytes: %d", int(space.free_blocks * space.block_size));
}

bool read_file(const Call& call) {
    const auto path = resolve(call, only_name(call));
    if (!path || is_directory(*path)) return false;
    const int file = m2mb_fs_open(path->c_str(), M2MB_O_RDONLY);
    if (file < 0) return false;
    const bool is_sent = send_content(call, file);
    m2mb_fs_close(file);
    return is_sent;
}

bool tell_memory(const Call& call) {
    std::uint32_t total = 0, available = 0;
    return m2mb_os_getRamInfo(&total, &available) == M2MB_OS_SUCCESS &&
           say(call, "#M2MRAM: %d,%d", int(total), int(available));
}

}  // namespace at_apps
