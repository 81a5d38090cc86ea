#include "m2m/fota/api/context.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "core/kernel/module/serving.h"
#include "m2m/fota/api/awake.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/api/report.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

struct m2mb_fota_handle {
    M2MB_FOTA_CALLBACK callback;
    void* user_data;
    std::uint32_t module;        // whose it is; 0: the firmware's
    bool is_released;            // it goes when its download and its callbacks have ended
    std::uint8_t callbacks = 0;  // that run
    std::uint32_t fetched = 0;   // `area_writes` when its download had ended; 0: none
};
struct M2MB_FOTA_T : m2mb_fota_handle {};

namespace fota {

m2mb_fota_ctx context;

namespace {

// Not in the module layer's heap, where customer modules could read the password.
struct {
    M2MB_LIST_T* handles = nullptr;
    StartDownload start_http = nullptr, start_ftp = nullptr;
    M2MB_FOTA_T* downloader = nullptr;
    std::optional<std::uint32_t> firmware_refused;  // the firmware's last order, at these ticks
    Download download{};
    M2MB_OS_TASK_T* tasks[5] = {};  // one that has told its client may still be in the callback
} g;

bool is_known(const M2MB_FOTA_T* handle) {
    return m2mb_getIndexHandleList(g.handles, handle) >= 0 && !handle->is_released;
}

void report_error(M2MB_FOTA_RESULT result) {
    m2mb_fota_urc(kAlwaysReported, 0, "#OTAUP: error %d", result);
    TRACE(ERROR, "Error %d", result);
}

void delete_finished_tasks() {
    for (M2MB_OS_TASK_T*& task : g.tasks) {
        if (task != nullptr && m2mb_os_taskDelete(task) == M2MB_OS_SUCCESS) task = nullptr;
    }
}

void remove(M2MB_FOTA_T* handle) {
    if (context.starter == handle) context.checked = false;
    m2mb_DeleteHandleFromList(g.handles, m2mb_getIndexHandleList(g.handles, handle));
    m2mb_DestroyEmptyList(&g.handles);
    delete_finished_tasks();
}

void release(M2MB_FOTA_T* handle) {
    handle->is_released = true;
    if (handle != g.downloader && handle->callbacks == 0) remove(handle);
}

void copy_parameters(std::uint8_t type, const void* parameters, Download& copy) {
    if (type == M2MB_FOTA_FTP) {
        std::memcpy(&copy.ftp, parameters, sizeof copy.ftp);
        return;
    }
    std::memcpy(&copy.http, parameters, sizeof copy.http);
    const M2MB_FOTA_TLS_T* const given = std::exchange(copy.http.tls, nullptr);
    if (!copy.http.use_tls || given == nullptr) return;
    const std::uint8_t count = given->ciphers != nullptr ? given->cipher_count : 0;
    std::copy_n(given->ciphers, std::min(count, M2MB_FOTA_MOST_CIPHERS), copy.ciphers);
    copy.tls = {0, given->authenticate, copy.ciphers, count};
    copy.http.tls = &copy.tls;
}

M2MB_FOTA_RESULT start_download(M2MB_FOTA_T* handle, std::uint8_t type, const void* parameters) {
    const StartDownload start = type == M2MB_FOTA_HTTP  ? g.start_http
                                : type == M2MB_FOTA_FTP ? g.start_ftp
                                                        : nullptr;
    M2MB_OS_TASK_T** const slot = std::ranges::find(g.tasks, nullptr);
    if (start == nullptr || parameters == nullptr || slot == std::end(g.tasks)) {
        return M2MB_FOTA_NOT_STARTED;
    }
    copy_parameters(type, parameters, g.download);
    if (start(g.download, slot) != m2mb::kDone) {
        g.download = {};
        return M2MB_FOTA_NOT_STARTED;
    }
    // The task cannot end before this: that needs the mutex.
    g.downloader = handle;
    context.busy = true;
    context.checked = false;
    stay_awake();
    return M2MB_FOTA_SUCCESS;
}

// A customer module leaves the next download to the firmware, when that has been refused one. Else
// a module that begins anew after each failure would keep out a server's update for good.
bool has_turn(const M2MB_FOTA_T* handle) {
    constexpr std::uint32_t kPatienceTicks = 7500;  // an LwM2M agent asks again each minute
    const std::uint32_t now = m2mb_os_getSysTicks();
    auto& refused = g.firmware_refused;
    if (!is_known(handle)) return false;
    if (handle->module != 0) return !refused || now - *refused >= kPatienceTicks;
    refused = context.busy ? std::optional(now) : std::nullopt;
    return true;
}

}  // namespace

bool admit(const M2MB_FOTA_T* handle) {
    if (!is_known(handle)) {
        report_error(M2MB_FOTA_UNKNOWN_HANDLE);
        return false;
    }
    if (context.busy) {
        conclude(M2MB_FOTA_BUSY);
        return false;
    }
    delete_finished_tasks();
    return true;
}

bool is_replaced(const M2MB_FOTA_T* handle) {
    return handle->fetched != 0 && handle->fetched != context.area_writes;
}

void forget_fetched(M2MB_FOTA_T* handle) { handle->fetched = 0; }

int conclude(M2MB_FOTA_RESULT result) {
    context.result = result;
    if (result != M2MB_FOTA_SUCCESS) report_error(result);
    return m2mb::done_if(result == M2MB_FOTA_SUCCESS);
}

void register_download(M2MB_FOTA_DOWNLOAD type, StartDownload start) {
    (type == M2MB_FOTA_HTTP ? g.start_http : g.start_ftp) = start;
}

void end_download(M2MB_FOTA_EVENT event, M2MB_FOTA_STATUS status) {
    M2MB_FOTA_T* handle;
    m2mb_fota_handle client;
    {
        const Lock lock(context.mutex);
        handle = std::exchange(g.downloader, nullptr);
        if (status == M2MB_FOTA_DOWNLOADED) handle->fetched = context.area_writes;
        client = *handle;
        g.download = {};
        context.busy = false;
        if (client.is_released) return release(handle);
        ++handle->callbacks;
    }
    const M2MB_FOTA_ENDED_T ended{status, {}};
    if (client.callback != nullptr) {
        client.callback(handle, event, sizeof ended, &ended, client.user_data);
    }
    const Lock lock(context.mutex);
    --handle->callbacks;
    if (handle->is_released) release(handle);
}

}  // namespace fota

using fota::context;
using fota::g;

int m2mb_fota_init(M2MB_FOTA_T** out, M2MB_FOTA_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    *out = nullptr;
    if (callback == nullptr) TRACE(LOG, "m2mb_fota_init invalid callback");
    const Lock lock(context.mutex);
    if (m2mb_GetCountList(g.handles) <= 0) {
        context.checked = false;
        context.result = M2MB_FOTA_SUCCESS;
    }
    auto handle = m2mb::make<M2MB_FOTA_T>();
    if (handle == nullptr || m2mb_AddHandleIntoList(&g.handles, nullptr, handle.get()) != 1) {
        TRACE(ERROR, "Error %d", handle == nullptr ? M2MB_FOTA_NO_MEMORY : 0);
        return m2mb::kFailed;
    }
    *handle = {{callback, user_data, kron_served_module(), false}};
    *out = handle.release();
    return m2mb::kDone;
}

int m2mb_fota_deinit(M2MB_FOTA_T* handle) {
    return fota::operate(handle, [=] {
        fota::release(handle);
        return M2MB_FOTA_SUCCESS;
    });
}

void m2mb_fota_release(M2MB_FOTA_T* handle) {
    const Lock lock(context.mutex);
    if (fota::is_known(handle)) fota::release(handle);
}

int m2mb_fota_get_delta(M2MB_FOTA_T* handle, std::uint8_t type, const void* parameters) {
    const Lock lock(context.mutex);
    const bool has_turn = fota::has_turn(handle);
    if (!fota::admit(handle)) return m2mb::kFailed;
    return fota::conclude(has_turn ? fota::start_download(handle, type, parameters)
                                   : M2MB_FOTA_BUSY);
}
