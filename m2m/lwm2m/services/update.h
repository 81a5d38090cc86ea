// Firmware updates, and the files that tell an agent's next start of an update or a factory reset.
#pragma once

#include <cstdint>

#include "m2m/fota/api/fota.h"
#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

// In the root: who has begun an update, and that it has succeeded.
inline constexpr char kOwnUpdateMarker[] = "FOTA_LWM2M_BRN";
inline constexpr char kCarrierUpdateMarker[] = "FOTA_LWM2M_CAR";
inline constexpr char kUpdateSuccessMarker[] = "FOTA_SUCCESS";
inline constexpr char kFactoryResetMarker[] = "factoryReset";  // in an agent's directory

enum UpdateKind : int {
    kOwnUpdate = 0,  // by the module maker's servers
    kCarrierUpdate = 1,
    kAnyUpdate = 2,  // only to remove
};

enum CleanUp : int {
    kAfterUpdate = 0,
    kAfterFactoryReset = 1,
};

}  // namespace lwm2m

// The callback's user data is the slot's word: `brant_lwm2m_task_of_handle_data` tells the task.
int brant_lwm2m_utils_fota_init(M2MB_FOTA_CALLBACK callback);
int brant_lwm2m_utils_fota_deinit();

// These three answer 1 or 0, as the calls of `m2m/fota/api` do.
int brant_lwm2m_utils_fota_package_download(lwm2m::Task task, std::uint8_t type,
                                            const void* parameters);
int brant_lwm2m_utils_fota_package_check_setup(lwm2m::Task task);
int brant_lwm2m_utils_fota_update_start();

// After a check that has failed: there was none, since somebody else uses the service, or the task
// has not opened it.
bool brant_lwm2m_utils_fota_was_refused(lwm2m::Task task);

// ---- Markers

// Whether an update of this `UpdateKind` was begun, and has succeeded.
int brant_lwm2m_utils_fota_success_check(bool* has_succeeded, int kind);
// While an update waits to be installed, the markers stay: they tell the next start who has begun
// it. `kAnyUpdate` removes them all the same, for an update that takes its place.
int brant_lwm2m_utils_fota_success_remove(int kind);

// At the start, before an agent loads its files: cleans up the named agent and BRN, if there has
// been an update or they have been reset. `root_mode` is that of `base/files.h`.
void brant_lwm2m_utils_check_fw_updated(bool root_mode, const char* agent_name);
// Leaves the agent its default tree, and after an update the server that the host has chosen.
// `reason` is a `CleanUp`.
int brant_lwm2m_utils_factory_reset_files(bool root_mode, const char* agent_name, int reason);
// CUR/ and BST/ of a directory such as "lwm2m/ATT/".
int brant_lwm2m_utils_delete_new_dirs(const char* directory);
int brant_lwm2m_utils_remove_dir_and_log(const char* path);
