// What all handles share, and the frame around each of their operations.
//
//     context.cpp         handles, and downloads as far as they concern them
//     operations.cpp      the status block and the package area
//     check.cpp           the package check
//     stored_package.cpp  headers, digests and copies
//     payload.cpp         raw and packed payloads, block by block
//     awake.cpp           the module's power saving meanwhile
//     breaks.cpp          the other tasks' turn in long loops
//     report.cpp          "#OTAUP" and "[OTA]" lines
#pragma once

#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/os/static_mutex.h"

struct m2mb_fota_ctx {
    m2mb::StaticMutex mutex;
    bool checked = false;
    const M2MB_FOTA_T* starter = nullptr;  // who alone may install what was checked; null: all may
    bool is_started = false;               // the package is installed at the next start
    M2MB_FOTA_RESULT result = M2MB_FOTA_SUCCESS;
    bool busy = false;              // a download or a check runs, without the mutex
    std::uint32_t area_writes = 0;  // tells a check that the package has changed under it
};

namespace fota {

extern m2mb_fota_ctx context;

// With the mutex held. False: the handle is unknown or the context busy, which is reported.
[[nodiscard]] bool admit(const M2MB_FOTA_T* handle);
// Whether somebody else's package lies where the handle had fetched one.
bool is_replaced(const M2MB_FOTA_T* handle);
void forget_fetched(M2MB_FOTA_T* handle);  // it takes any package then
// Stores the result, reports a failure, and gives 1 or 0.
int conclude(M2MB_FOTA_RESULT result);

int operate(const M2MB_FOTA_T* handle, const auto& operation) {
    const Lock lock(context.mutex);
    return admit(handle) ? conclude(operation()) : m2mb::kFailed;
}

// Before each write: what was checked is not there any more, and what was to be installed must not
// be. False: that cannot be taken back, so nothing may be written.
[[nodiscard]] bool note_area_write();

M2MB_FOTA_RESULT back_up(std::uint8_t action);

}  // namespace fota
