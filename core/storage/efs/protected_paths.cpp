#include "core/storage/efs/protected_paths.h"

#include <algorithm>
#include <vector>

#include "platform/flash/path.h"

using flash::is_below;
using flash::Path;

namespace {

struct Registration {
    fs_path_checker checker;  // null: free
    const char* const* prefixes;
    unsigned count;
};

Registration g_registrations[15];

struct FirmwareFile {
    Path path;
    bool (*is_whole)(const char* path);
};

std::vector<FirmwareFile>& firmware_files() {
    static auto& all = *new std::vector<FirmwareFile>;
    return all;
}

bool allows(const Registration& who, const Path& path, FsCaller caller, FsAccess access) {
    const auto ask = [&](const Path& about) { return who.checker(about.c_str(), caller) != 0; };
    if (who.count == 0) return ask(path);
    return std::all_of(who.prefixes, who.prefixes + who.count, [&](const char* text) {
        Path prefix;
        if (Path::parse(text, &prefix) != fs_error::kNone) return true;
        if (is_below(path.text(), prefix.text())) return ask(path);
        const bool moves_it = access == FsAccess::kTree && is_below(prefix.text(), path.text());
        return !moves_it || ask(prefix);
    });
}

}  // namespace

bool fs_protected_paths_register(const char* const* prefixes, unsigned count,
                                 fs_path_checker checker) {
    if (checker == nullptr) return true;
    const auto place = [&](fs_path_checker wanted) {
        return std::find_if(std::begin(g_registrations), std::end(g_registrations),
                            [&](const Registration& one) { return one.checker == wanted; });
    };
    auto found = place(checker);
    if (found == std::end(g_registrations)) found = place(nullptr);
    if (found == std::end(g_registrations)) return false;
    *found = {checker, prefixes, prefixes == nullptr ? 0 : count};
    return true;
}

int fs_protected_paths_check(const char* text, FsCaller caller, FsAccess access) {
    Path path;
    if (const int error = Path::parse(text, &path); error != fs_error::kNone) return error;
    const bool allowed =
        std::all_of(std::begin(g_registrations), std::end(g_registrations), [&](const auto& one) {
            return one.checker == nullptr || allows(one, path, caller, access);
        });
    return allowed ? fs_error::kNone : fs_error::kRefused;
}

void fs_firmware_file_register(const char* path, bool (*is_whole)(const char* path)) {
    firmware_files().push_back({Path(path), is_whole});
}

int fs_change_check(const char* text) {
    Path path;
    if (Path::parse(text, &path) != fs_error::kNone) return fs_error::kNone;  // it fails by itself
    const bool is_kept = std::ranges::any_of(firmware_files(), [&](const FirmwareFile& file) {
        return is_below(file.path.text(), path.text());
    });
    return is_kept ? fs_error::kRefused : fs_error::kNone;
}

int fs_repair_check(const char* text) {
    Path path;
    if (Path::parse(text, &path) != fs_error::kNone) return fs_error::kNone;
    const bool is_kept = std::ranges::any_of(firmware_files(), [&](const FirmwareFile& file) {
        return file.path.text() == path.text() &&
               (file.is_whole == nullptr || file.is_whole(path.c_str()));
    });
    return is_kept ? fs_error::kRefused : fs_error::kNone;
}
