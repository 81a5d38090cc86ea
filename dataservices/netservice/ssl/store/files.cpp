/*
 * Maps a credential's name and type to a path in the directory of that type, and stores, lists,
 * checks and deletes what lies there. SSL_cert_get_abs_path builds these paths and turns away
 * names that could leave the directory or overflow the buffer. Sessions lie beside the credentials
 * and are told apart by name alone, so listing skips them, and a change of a credential removes
 * its own. Deletions go through ssl_store_delete_efs_file, which keeps the cache in step with the
 * flash. ssl_store_init has to run first, as it makes the directories.
 */
#include <cstdio>
#include <cstring>
#include <string>

#include "core/storage/efs/efs.h"
#include "core/storage/efs/protected_paths.h"
#include "dataservices/netservice/ssl/store/inner.h"

using namespace ssl;

namespace {

constexpr unsigned kLongestListedName = 328;
constexpr const char* kGuarded[] = {"/datatx/private/"};
// The keys that a product came with, secure storage with its lock, and one of its items on the way
// to the modem.
constexpr const char* kGuardedFromTools[] = {"/safe/", "/SDA/", "/secr_data"};
// Indexed by type. Slot 0 is kSessionFile, which has no directory of its own, so directory_of
// answers null for it as for a type of 5 or more.
constexpr const char* kByType[] = {
    nullptr,
    "/datatx/private/ssl/certs/",
    "/datatx/private/ssl/ca_lists/",
    "/datatx/private/ssl/psk_table/",
    "/datatx/private/ssl/di_certs/",
};

struct Directory {
    const char* path;
    void (*complain)(int error);
};
#define COMPLAINT(format) [](int error) { MSG(kMsgError, format, error); }
// Parents stand before their children, since ssl_store_init goes through the table in order and
// stops at the first failure.
constexpr Directory kDirectories[] = {
    {"/datatx/", COMPLAINT("Unable to create /datatx/ folder. efs_errno: %d")},
    {"/datatx/private/", COMPLAINT("Unable to create /datatx/private/ folder. efs_errno %d")},
    {"/datatx/private/ssl/",
     COMPLAINT("Unable to create /datatx/private/ssl/ folder. efs_errno %d")},
    {kByType[kCertificate], COMPLAINT("Unable to create private certs folder. efs_errno %d")},
    {kByType[kCaList], COMPLAINT("Unable to create private ca_lists folder. efs_errno %d")},
    {kByType[kDeviceIdentity], COMPLAINT("Unable to create private di_certs folder. efs_errno %d")},
    {kByType[kPskTable], COMPLAINT("Unable to create private psk_table folder. efs_errno %d")},
    {"/datatx/private/ssl/keyblob/", COMPLAINT("Unable to create keyblob folder. efs_errno %d")},
};

const char* directory_of(std::uint8_t type) {
    return type < std::size(kByType) ? kByType[type] : nullptr;
}

// The underscore parts the credential from the rest: "a_10.session" is a session, while
// "a.session" counts as a credential and is listed.
bool is_session(std::string_view file) {
    return file.find('_') != file.npos && file.ends_with(".session");
}

// What follows the credential must begin with the underscore, so for "c" the file "c_srv.session"
// matches, but "cc_x.session", whose rest is "c_x.session", does not.
bool is_session_of(std::string_view file, std::string_view credential) {
    if (!file.starts_with(credential)) return false;
    file.remove_prefix(credential.size());
    return file.starts_with('_') && is_session(file);
}

void delete_sessions(const char* credential, std::uint8_t type) {
    efs_dir* directory = efs_opendir(directory_of(type));
    if (directory == nullptr) return;
    while (const efs_dirent* entry = efs_readdir(directory)) {
        Path path;
        // Session names may be longer than the 63 characters of a credential, hence long_names. An
        // entry whose path cannot be built is passed over.
        if (is_session_of(entry->name, credential) &&
            SSL_cert_get_abs_path(entry->name, type, path, sizeof path, true) == kOk) {
            ssl_store_delete_efs_file(path);
        }
    }
    efs_closedir(directory);
}

// Every host leaves a session, and few are met again.
void delete_oldest_sessions(const std::string& directory, std::string_view written) {
    constexpr unsigned kMostSessions = 16;
    // Each round reads the directory afresh and deletes the oldest session, until fewer than 16
    // are left beside the one just written. With 16 others the oldest goes and 15 stay, which
    // makes 16 with the new one.
    for (;;) {
        efs_dir* open = efs_opendir(directory.c_str());
        if (open == nullptr) return;
        unsigned count = 0;
        std::uint32_t oldest_time = UINT32_MAX;
        std::string oldest;
        while (const efs_dirent* entry = efs_readdir(open)) {
            // The new file is kept by name, because its time may be no later than that of the
            // others.
            if (!is_session(entry->name) || entry->name == written) continue;
            ++count;
            if (entry->status.modified >= oldest_time) continue;
            oldest_time = entry->status.modified;
            oldest = entry->name;
        }
        efs_closedir(open);
        if (count < kMostSessions || oldest.empty()) return;
        // Giving up after a failed deletion keeps the loop from choosing the same file for ever.
        if (ssl_store_delete_efs_file((directory + oldest).c_str()) != kOk) return;
    }
}

int list_files(efs_dir* directory, std::uint8_t type, ssl_name_list& list) {
    int count = 0;
    while (count < std::ssize(list.names)) {
        const efs_dirent* entry = efs_readdir(directory);
        if (entry == nullptr) break;
        if (entry->is_directory() || is_session(entry->name)) continue;
        Path path;
        if (SSL_cert_get_abs_path(entry->name, type, path, sizeof path, true) != kOk) {
            return SSL_STORE_FAIL(kBadArgument, "SSL_cert_load DXI_ERR_INVALID_PARAM ");
        }
        std::snprintf(list.names[count++], kLongestName + 1, "%.*s", int{kLongestName},
                      entry->name);
        MSG_TEXT(kMsgLow, "SSL_cert_load filepath %s num_files%d", path, count);
    }
    return count;
}

}  // namespace

// An empty name passes, and its path is then the directory itself; Is_SSL_cert_file_exist
// therefore refuses it separately.
bool ssl::is_plain_name(std::string_view name) {
    return name.find('/') == name.npos && name != "." && name != "..";
}

int ssl_store_init() {
    MSG(kMsgHigh, "ssl init\n");
    // First, so that the files are guarded also when a step below fails.
    const auto refuse = [](const char*, FsCaller) { return 0; };
    // A handler answers 0 to refuse. Here tools are refused, while other callers get through.
    const auto refuse_tools = [](const char*, FsCaller caller) {
        return int{caller != FsCaller::kDiagnostics};
    };
    if (!fs_protected_paths_register(kGuarded, std::size(kGuarded), refuse) ||
        !fs_protected_paths_register(kGuardedFromTools, std::size(kGuardedFromTools),
                                     refuse_tools)) {
        return kFailed;
    }

    for (const Directory& directory : kDirectories) {
        if (efs_mkdir(directory.path, kFileMode) == 0 || *efs_errno_ptr() == fs_error::kExists)
            continue;
        directory.complain(*efs_errno_ptr());
        return kFailed;
    }
    MSG(kMsgHigh, "ssl init: Generating key blob\n");
    // Whoever needs the key tries again: the secure world may be busy, or the flash full.
    if (fetch_key() != kOk) MSG(kMsgError, "Cert Key genreation failed");
    return kOk;
}

int SSL_cert_get_abs_path(const char* name, std::uint8_t type, char* out, std::uint32_t out_size,
                          bool long_names) {
    if (name == nullptr || out == nullptr || !is_plain_name(name)) {
        return SSL_STORE_FAIL(kBadArgument,
                              "SSL_cert_get_abs_path: Invalid EFS file name or path ");
    }
    const char* directory = directory_of(type);
    if (directory == nullptr) {
        return SSL_STORE_FAIL(kBadArgument, "SSL_cert_get_abs_path: Invalid EFS type");
    }
    const std::size_t length = std::strlen(name);
    // The >= leaves room for the terminator. "/datatx/private/ssl/certs/" has 26 characters, so a
    // Path of 256 takes a name of up to 229 with long_names.
    if (length > (long_names ? kLongestListedName : kLongestName) ||
        std::strlen(directory) + length >= out_size) {
        return SSL_STORE_FAIL(kFailed, "Invalid EFS length");
    }
    std::snprintf(out, out_size, "%s%s", directory, name);
    return kOk;
}

int SSL_cert_store(const char* name, std::uint8_t type, const void* data, std::uint32_t length) {
    // Checked here too, so that a bad name answers kBadArgument; what SSL_cert_get_abs_path
    // refuses after that, such as a long name or an unknown type, becomes kFailed.
    if (name == nullptr || !is_plain_name(name)) {
        return SSL_STORE_FAIL(kBadArgument, "SSL_cert_store: Invalid EFS file name");
    }
    Path path;
    if (SSL_cert_get_abs_path(name, type, path, sizeof path, false) != kOk) {
        return SSL_STORE_FAIL(
            kFailed, "SSL_cert_store: Invalid abs path for the file name:%s type:%d", name, type);
    }
    const bool deletes = data == nullptr || length == 0;
    const int result =
        deletes ? ssl_store_delete_efs_file(path) : ssl_store_write_encrypted(path, data, length);
    // Sessions of the old credential must not outlive it. They go after a deletion even if that
    // failed, but stay when a write fails.
    if (deletes || result == kOk) delete_sessions(name, type);
    return result;
}

int SSL_cert_list(std::uint8_t type, ssl_name_list* list) {
    if (list == nullptr) return SSL_STORE_FAIL(kBadArgument, "Cert List is Null.");
    if (directory_of(type) == nullptr)
        return SSL_STORE_FAIL(kBadArgument, "Invalid Cert Type: %d", type);
    efs_dir* directory = efs_opendir(directory_of(type));
    if (directory == nullptr) return SSL_STORE_FAIL(kFailed, "Opening EFS folder failed");
    const int count = list_files(directory, type, *list);
    return efs_closedir(directory) == 0 ? count
                                        : SSL_STORE_FAIL(kFailed, "closing EFS folder failed");
}

int Is_SSL_cert_file_exist(const char* name, std::uint8_t type) {
    if (name == nullptr || !is_plain_name(name)) {
        return SSL_STORE_FAIL(kBadArgument, "Invalid file name or path ");
    }
    Path path;
    if (SSL_cert_get_abs_path(name, type, path, sizeof path, false) != kOk) {
        return SSL_STORE_FAIL(kFailed, "Is_SSL_cert_file_exist: Error reading File :%s\n", name);
    }
    efs_stat_buf status;
    if (*name == '\0' || efs_stat(path, &status) != 0) {
        return SSL_STORE_FAIL(kFailed, "Is_SSL_cert_file_exist: File :%s is not exist \n", name);
    }
    return kOk;
}

bool ssl_store_has_lost(const char* name, std::uint8_t type) {
    Path path;
    efs_stat_buf status;
    // A name that can have no path counts as lost. Otherwise only kNotFound does, since other
    // errors do not prove that the file is gone.
    return SSL_cert_get_abs_path(name, type, path, sizeof path, false) != kOk ||
           (efs_stat(path, &status) != 0 && *efs_errno_ptr() == fs_error::kNotFound);
}

int ssl_store_write_session(const char* path, const void* data, std::uint32_t length) {
    const int result = ssl_store_write_encrypted(path, data, length);
    const std::string_view whole(path);
    // The folder keeps its slash, as delete_oldest_sessions joins names to it directly:
    // "/x/a_1.session" splits into "/x/" and "a_1.session".
    const std::size_t folder = whole.rfind('/') + 1;
    delete_oldest_sessions(std::string(whole.substr(0, folder)), whole.substr(folder));
    return result;
}

// Goes on after a file that cannot be deleted and reports it at the end, but a folder that cannot
// be opened ends it at once.
bool ssl_store_delete_all() {
    bool is_done = true;
    for (const char* folder : kByType) {
        if (folder == nullptr) continue;
        efs_dir* directory = efs_opendir(folder);
        if (directory == nullptr) return false;
        while (const efs_dirent* entry = efs_readdir(directory)) {
            if (entry->is_directory()) continue;
            is_done &=
                ssl_store_delete_efs_file((std::string(folder) + entry->name).c_str()) == kOk;
        }
        efs_closedir(directory);
    }
    return is_done;
}

int ssl_store_delete_efs_file(const char* path) {
    if (path == nullptr) {
        return SSL_STORE_FAIL(kBadArgument, "ssl_store_delete_efs_file: Invalid EFS file name");
    }
    const bool is_deleted = efs_unlink(path) == 0;
    // Comes after the unlink, since in the other order a reader between the two could bring the
    // old content back into the cache. It is done also when the unlink fails.
    ssl_cache_forget(path);
    return is_deleted ? kOk : SSL_STORE_FAIL(kFailed, "Unable to delete EFS file name");
}
