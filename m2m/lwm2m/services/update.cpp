#include "m2m/lwm2m/services/update.h"

#include <cstdio>
#include <cstring>

#include "m2m/lwm2m/core/persistence.h"
#include "m2m/lwm2m/services/handle.h"

TRACE_SOURCE("brant_lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr char kUpdatedMarker[] = "fwUpdated";  // beside the agents' directories
constexpr char kCustomValues[] = "custom/";
constexpr char kOwnAgent[] = "BRN";

constexpr ServiceHandle<M2MB_FOTA_T> kFota = {
    kFotaSlot,
    m2mb_fota_deinit,
    {
        .open = "m2mb_fota_init failed",
        .no_handle = "m2mb_fota_init failed - Not well initialized",
        .store = "brant_lwm2m_utils_fota_init failed - Not able to store handle value",
        .close = "m2mb_fota_deinit failed!",
        .clear = "brant_lwm2m_utils_fota_deinit failed - not able to reset the stored handle value",
    },
};

struct Kind {
    const char *marker, *found, *removing;
};
constexpr Kind kKinds[] = {
    {kOwnUpdateMarker, "Init FOTA_SUCCESS for BRN FW Object",
     "Removing FOTA persistency info for Brant Servers"},
    {kCarrierUpdateMarker, "Init FOTA_SUCCESS for Carrier FW Object",
     "Removing FOTA SUCCESS persistency info for Carrier Servers"},
};

// Empty when it does not fit, so that nothing else is removed in its place.
class PathText {
  public:
    static constexpr std::size_t kSize = 114;

    PathText(const char* first, const char* second, const char* third = "") {
        if (std::snprintf(text_, kSize, "%s%s%s", first, second, third) >= int{kSize}) text_[0] = 0;
    }
    operator const char*() const { return text_; }
    bool fits() const { return text_[0] != 0; }

  private:
    char text_[kSize];
};

const char* root_of(bool root_mode) { return root_mode ? "lwm2m/" : ""; }

bool exists(const char* path) { return brant_lwm2m_utils_file_exists(path) == 0; }

int remove_file(const char* path) {
    if (!exists(path) || brant_lwm2m_utils_files_removeFileFromEfs(path) == 0) return 0;
    AGENT_TRACE(ERROR, "not able to remove '%s' file", path);
    return kFailed;
}

int remove_directory(const PathText& path) {
    if (!path.fits()) return kFailed;
    if (brant_lwm2m_utils_is_dir(path) == 0) return brant_lwm2m_utils_remove_dir_and_log(path);
    AGENT_TRACE(LOG, "%s@%d: '%s' dir not present", __func__, __LINE__,
                static_cast<const char*>(path));
    return 0;
}

// The success of another kind's update stays, for the servers that have asked for that one.
int remove_markers(const Kind& kind) {
    AGENT_TRACE(LOG, "%s", kind.removing);
    if (!exists(kind.marker)) return 0;
    if (remove_file(kind.marker) != 0) return kFailed;
    AGENT_TRACE(LOG, "Removing FOTA SUCCESS persistency info");
    return remove_file(kUpdateSuccessMarker);
}

void check_factory_reset(bool root_mode, const char* agent_name) {
    const PathText directory(root_of(root_mode), agent_name, "/");
    if (!directory.fits() || !exists(PathText(directory, kFactoryResetMarker))) {
        AGENT_TRACE(LOG, "no post-Factory Reset startup for '%s' client", agent_name);
    } else if (brant_lwm2m_utils_factory_reset_files(root_mode, agent_name, kAfterFactoryReset)) {
        AGENT_TRACE(ERROR, "not able to manage properly Factory Reset for '%s' client", agent_name);
    }
}

}  // namespace

int brant_lwm2m_utils_fota_init(M2MB_FOTA_CALLBACK callback) {
    return kFota.open([=](M2MB_FOTA_T** out, void* user_data) {
        return m2mb_fota_init(out, callback, user_data);
    });
}

int brant_lwm2m_utils_fota_deinit() { return kFota.close(); }

int brant_lwm2m_utils_fota_package_download(Task task, std::uint8_t type, const void* parameters) {
    M2MB_FOTA_T* handle = kFota.of(task);
    if (handle == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_fota_package_download ERROR!");
        return m2mb::kFailed;
    }
    AGENT_TRACE(LOG, "m2mb_fota_get_delta called from lwm2m agent!");
    return m2mb_fota_get_delta(handle, type, parameters);
}

int brant_lwm2m_utils_fota_package_check_setup(Task task) {
    M2MB_FOTA_T* handle = kFota.of(task);
    if (handle == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_fota_package_check_setup ERROR!");
        return m2mb::kFailed;
    }
    AGENT_TRACE(LOG, "Checking package integrity!");
    return m2mb_fota_update_package_check_alone(handle);
}

bool brant_lwm2m_utils_fota_was_refused(Task task) {
    M2MB_FOTA_T* handle = kFota.of(task);
    std::uint8_t code = M2MB_FOTA_BUSY;
    return handle == nullptr || m2mb_fota_result_code_get(handle, &code) != m2mb::kDone ||
           code == M2MB_FOTA_BUSY;
}

int brant_lwm2m_utils_fota_update_start() {
    M2MB_FOTA_T* handle = kFota.of();
    if (handle == nullptr) return m2mb::kFailed;
    return m2mb_fota_start(handle);
}

int brant_lwm2m_utils_fota_success_check(bool* has_succeeded, int kind) {
    if (has_succeeded == nullptr) return kFailed;
    *has_succeeded = (kind == kOwnUpdate || kind == kCarrierUpdate) &&
                     exists(kKinds[kind].marker) && exists(kUpdateSuccessMarker);
    if (*has_succeeded) AGENT_TRACE(LOG, "%s", kKinds[kind].found);
    return 0;
}

int brant_lwm2m_utils_fota_success_remove(int kind) {
    if (kind != kAnyUpdate && m2mb_fota_update_pending()) return 0;
    int result = 0;
    for (const int one : {kOwnUpdate, kCarrierUpdate}) {
        if ((kind == one || kind == kAnyUpdate) && remove_markers(kKinds[one]) != 0) {
            result = kFailed;
        }
    }
    return result;
}

void brant_lwm2m_utils_check_fw_updated(bool root_mode, const char* agent_name) {
    if (agent_name == nullptr) {
        AGENT_TRACE(ERROR, "invalid parameter");
        return;
    }
    const PathText marker(root_of(root_mode), kUpdatedMarker);
    if (exists(marker)) {
        const int named =
            brant_lwm2m_utils_factory_reset_files(root_mode, agent_name, kAfterUpdate);
        const int own = brant_lwm2m_utils_factory_reset_files(root_mode, kOwnAgent, kAfterUpdate);
        if (named == 0 && own == 0) remove_file(marker);
        return;
    }
    AGENT_TRACE(LOG, "No 1st startup after refleshing. Checking Factory Reset condition");
    check_factory_reset(root_mode, agent_name);
    check_factory_reset(root_mode, kOwnAgent);
}

int brant_lwm2m_utils_factory_reset_files(bool root_mode, const char* agent_name, int reason) {
    if (agent_name == nullptr) {
        AGENT_TRACE(FATAL, "invalid parameter operator");
        return 0;
    }
    const PathText directory(root_of(root_mode), agent_name, "/");
    const int result = brant_lwm2m_utils_delete_new_dirs(directory);
    if (result == kBadArgument) return kFailed;
    if (reason == kAfterUpdate || std::strcmp(agent_name, kOwnAgent) == 0) {
        remove_directory({root_of(root_mode), kCustomValues});
    }
    remove_directory({directory, kCustomValues});
    // The trees are made again, but the host's choice of a server stands nowhere else.
    if (reason != kAfterUpdate) remove_file(PathText(directory, kStatusFile));
    remove_file(PathText(directory, kFactoryResetMarker));
    return result;
}

int brant_lwm2m_utils_delete_new_dirs(const char* directory) {
    if (directory == nullptr || !PathText(directory, "").fits()) {
        AGENT_TRACE(ERROR, "%s@%d: invalid parameter", __func__, __LINE__);
        return kBadArgument;
    }
    // First: the next start would go back to these.
    for (const char* copy : {"CUR.old/", "BST.old/"}) remove_directory({directory, copy});
    const int current = remove_directory({directory, "CUR/"});
    const int bootstrapped = remove_directory({directory, "BST/"});
    return current == 0 && bootstrapped == 0 ? 0 : kFailed;
}

int brant_lwm2m_utils_remove_dir_and_log(const char* path) {
    if (brant_lwm2m_utils_files_removeDirFromEfs(path) == 0) return 0;
    AGENT_TRACE(ERROR, "%s@%d: not able to remove '%s' dir", __func__, __LINE__,
                path != nullptr ? path : "");
    return kFailed;
}
