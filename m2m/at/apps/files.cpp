// A small shell on the module's file system.
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "m2m/at/apps/apps.h"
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

Path current_directory(const Command& command) {
    return g_directories[command.instance].value_or(Path(kAppFolder));
}

std::string_view only_name(const Command& command) {  // empty: there is none, or more
    return command.count() == 1 ? delete_quote_from_file(command.text(0)) : "";
}

std::optional<Path> path_to_delete(const Command& command) {
    const std::string_view name = only_name(command);
    return flash::ends_in_dots(name) ? std::nullopt : resolve(command, name);
}

bool is_listed(const char* name) {
    M2MB_APP_INI_ENTRY_T entry;
    return ini_app_load() == 1 && ini_app_get(name, &entry) == 1;
}

bool check_delete_app_from_ini(const char* name) {
    M2MB_APPMNG_HANDLE_T* application = m2mb_appMng_getHandleByName(name);
    if (application != nullptr) stop_if_running(application);  // nobody could, once it is off
    const bool is_gone = application != nullptr
                             ? m2mb_appMng_del(application) == M2MB_APPMNG_SUCCESS
                             : ini_app_del(name) == 1;
    if (!is_gone) TRACE(ERROR, "check_delete_app_from_ini file %s ERROR", name);
    return is_gone || !is_listed(name);
}

bool list_entry(const Command& command, const Path& directory, const char* name) {
    const std::string_view text = name;
    if (text.size() > kLongestListedName) return false;
    if (text == "." || text == "..")
        return directory.is_root() || command.say("#M2MLIST: <%s>", name);
    M2MB_FS_STAT_T status;
    if (m2mb_fs_stat((directory / text).c_str(), &status) != 0) return true;  // deleted meanwhile
    return status.is_directory() ? command.say("#M2MLIST: <%s>", name)
                                 : command.say("#M2MLIST: \"%s\",%d", name, int(status.size));
}

// Without DTR, a host that has restarted shows only by asking again and again.
bool is_asked_for(const Command& command) {
    constexpr int kMostTypedAhead = 64;
    return m2mb_atp_rx(command.parser, command.instance, nullptr, -1) > kMostTypedAhead;
}

bool send_content(const Command& command, int file) {
    constexpr std::uint32_t kPauseMs = 20;
    M2MB_FS_STAT_T status;
    if (m2mb_fs_fstat(file, &status) != 0) return false;
    std::optional<std::uint32_t> hang_ups;
    for (std::uint32_t sent = 0; sent < status.size;) {
        char piece[127];
        const std::uint32_t wanted = std::min(status.size - sent, std::uint32_t{sizeof piece});
        const int count = m2mb_fs_read(file, piece, wanted);
        if (count <= 0 || !command.say_bytes({piece, std::size_t(count)})) return false;
        sent += count;
        sleep_ms(kPauseMs);
        // A program may open the port once more for the answer, but not in its middle.
        const std::uint32_t now = m2mb_atp_hang_ups(command.instance);
        if (hang_ups.value_or(now) != now || is_asked_for(command)) return false;
        hang_ups = now;
    }
    return true;
}

}  // namespace

char* delete_quote_from_file(char* name) {
    *std::remove(name, name + std::strlen(name), '"') = '\0';
    return name;
}

std::optional<Path> resolve(const Command& command, std::string_view name) {
    if (name.empty() || name.size() > kLongestPath) return {};
    std::string whole(name.starts_with('/') ? "" : current_directory(command).text());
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

bool holds_secrets(const Path& path) {
    constexpr std::string_view kPlaces[] = {"/SDA", "/safe", "/.efs_private", "/datatx/private"};
    return std::ranges::any_of(kPlaces, [text = path.text()](std::string_view place) {
        return text.starts_with(place) &&
               (text.size() == place.size() || text[place.size()] == '/');
    });
}

Answer change_directory(const Command& command) {
    const std::string_view name = only_name(command);
    const bool goes_up = name == "..";
    if (name == ".") return true;
    if (goes_up && current_directory(command).is_root()) return false;
    const auto path = resolve(command, name);
    if (!path || !(goes_up || is_directory(*path))) return false;
    g_directories[command.instance] = path;
    return true;
}

Answer tell_directory(const Command& command) {
    return command.say("#M2MCHDIR: \"%s\"", current_directory(command).c_str());
}

Answer delete_file(const Command& command) {
    const auto path = path_to_delete(command);
    if (!path) return false;
    const std::string name = path->name();
    const bool is_image = is_among_applications(*path) && name.find(".bin") != name.npos;
    const bool is_off_list = !is_image || check_delete_app_from_ini(name.c_str());
    if (_m2mb_fs_unlink_checked(path->c_str(), 0) != 0) return false;
    // In a full file system, the list can be written only now.
    return is_off_list || check_delete_app_from_ini(name.c_str());
}

Answer make_directory(const Command& command) {
    const auto path = resolve(command, only_name(command));
    return path && m2mb_fs_mkdir(path->c_str(), 0660) == 0;
}

Answer remove_directory(const Command& command) {
    const auto path = path_to_delete(command);
    return path && m2mb_fs_rmdir(path->c_str()) == 0;
}

Answer list_directory(const Command& command) {
    const auto path = resolve(command, command.count() == 0 ? "." : only_name(command));
    if (!path) return false;
    const std::unique_ptr<M2MB_FS_DIR_T, decltype(&m2mb_fs_closedir)> directory(
        m2mb_fs_opendir(path->c_str()), m2mb_fs_closedir);
    if (directory == nullptr) return false;
    while (const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(directory.get())) {
        if (!list_entry(command, *path, entry->name)) return false;
    }
    M2MB_FS_STATVFS_T space;
    return m2mb_fs_statvfs("/", &space) == 0 &&
           command.say("#M2MLIST: free bytes: %d", int(space.free_blocks * space.block_size));
}

Answer read_file(const Command& command) {
    const auto path = resolve(command, only_name(command));
    if (!path || holds_secrets(*path) || is_directory(*path)) return false;
    const int file = m2mb_fs_open(path->c_str(), M2MB_O_RDONLY);
    if (file < 0) return false;
    const bool is_sent = send_content(command, file);
    m2mb_fs_close(file);
    return is_sent;
}

Answer tell_memory(const Command& command) {
    std::uint32_t total = 0, available = 0;
    return m2mb_os_getRamInfo(&total, &available) == M2MB_OS_SUCCESS &&
           command.say("#M2MRAM: %d,%d", int(total), int(available));
}

}  // namespace at_apps
