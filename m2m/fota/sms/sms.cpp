// A run passes through four tasks: the caller's, "smsFOTA_Task1" that asks for the download, the
// download's own with its result, and "FotUpd_Task1" for the check and the restart.
#include "m2m/fota/sms/sms.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "core/memory/heap.h"
#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/nv/nv.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("sms_fota", TC_LWM2M);

namespace {

constexpr std::uint32_t kPriority = 231, kStackSize = 0x8000;
constexpr std::uint8_t kUsualCid = 1, kVzwCid = 3, kLastCid = 6;

// The password stays out of the module layer's heap, which customer modules can read.
struct {
    M2MB_FOTA_T* fota = nullptr;
    sms_fota_fields fields{};
    M2MB_FOTA_FTP_T* parameters = nullptr;  // owned, during a run
    M2MB_OS_TASK_T* download_task = nullptr;
    M2MB_OS_TASK_T* update_task = nullptr;
    std::uint8_t cid = kUsualCid;
    char operator_name[4] = "";
    std::uint8_t is_running = 0;
} g;

unsigned number_of(const void* handle) { return reinterpret_cast<std::uintptr_t>(handle); }

bool is_operator(std::string_view name) { return g.operator_name == name; }

// ---- The operator

void sms_fota_nv_cb(M2MB_NV_T*, std::uint32_t event, std::uint32_t, const void* record,
                    void* done) {
    if (event == M2MB_NV_WRITTEN) {
        TRACE(LOG, "NV write result %d", static_cast<const M2MB_NV_WRITTEN_T*>(record)->success);
        return;
    }
    if (event != M2MB_NV_READ) {
        TRACE(ERROR, "nv_ind_cb wrong nv event");
        return;
    }
    const auto* read = static_cast<const M2MB_NV_READ_T*>(record);
    if (read == nullptr) {
        TRACE(ERROR, "NV READ ERROR: null pData");
    } else if (!read->success || read->size == 0) {
        TRACE(ERROR, "NV READ ERROR: wrong pData (%d %d %d)", int(read->item), read->success,
              int(read->size));
    } else {
        std::memcpy(g.operator_name, read->buffer,
                    std::min(read->size, sizeof g.operator_name - 1));
        TRACE(LOG, "NV read result %d (len=%d)", read->success, int(read->size));
        TRACE(LOG, "NV READ: value=%s", g.operator_name);
    }
    m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(done));
}

void sms_fota_read_operator() {
    std::ranges::fill(g.operator_name, '\0');
    M2MB_OS_SEM_T* const done = m2mb::make_semaphore("smsFotaNv");
    M2MB_NV_T* nv = nullptr;
    if (done == nullptr || m2mb_nv_init(&nv, sms_fota_nv_cb, done) != m2mb::kDone) {
        TRACE(ERROR, "Cannot init NV item");
        m2mb_os_sem_deinit(done);
        return;
    }
    const std::uint32_t size = m2mb_nv_get_size(nv, M2MB_NV_OPERATOR);
    const m2mb::Ptr<void> item(m2mb_os_calloc(size));
    if (item != nullptr && m2mb_nv_read(nv, M2MB_NV_OPERATOR, size, item.get()) == m2mb::kDone) {
        TRACE(LOG, "Wait for the NV callback...");
        m2mb_os_sem_get(done, M2MB_OS_WAIT_FOREVER);
    } else {
        TRACE(ERROR, "Cannot read NV item...");
    }
    const int closed = m2mb_nv_deinit(nv);
    TRACE(LOG, "m2mb_nv_deinit returning %d", closed);
    m2mb_os_sem_deinit(done);
}

// ---- The end of a run

bool sms_fota_getdelta_task_delete() {
    if (g.download_task == nullptr) return true;
    if (m2mb_os_taskTerminate(g.download_task) != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "FA1: Task Deleted  FAIL");
        return false;
    }
    if (m2mb_os_taskDelete(g.download_task) != M2MB_OS_SUCCESS) {
        TRACE(ERROR, "Error deleting GETDELTA task %X!", number_of(g.download_task));
        return false;
    }
    g.download_task = nullptr;
    return true;
}

// The download task cannot delete itself: the next run does. The flag goes last, since that run may
// begin at once.
void end_run() {
    if (m2mb_os_taskSelf() != g.download_task) sms_fota_getdelta_task_delete();
    sms_fota_handle_free();
    sms_fota_state_set(0);
}

// ---- The update

void request_update() {
    M2MB_ATP_T* parser = nullptr;
    const bool has_parser = m2mb_atp_get_atp_handle(&parser) == m2mb::kDone;
    if (!has_parser) TRACE(ERROR, "FotaUpdate: NO UNSOLICITED WILL BE SENT");
    TRACE(LOG, "FotaUpdate: check integrity...");
    if (const int result = m2mb_fota_update_package_check_setup(g.fota, M2MB_FOTA_CHECK_SOURCE);
        result != m2mb::kDone) {
        TRACE(ERROR, "Fota check setup ERROR = %d", result);
        return;
    }
    TRACE(LOG, "FotaUpdate: check integrity OK");
    TRACE(LOG, "FotaUpdate: apply delta...");
    if (const int result = m2mb_fota_start(g.fota); result != m2mb::kDone) {
        TRACE(ERROR, "m2mb_fota_start ERROR = %d", result);
        return;
    }
    TRACE(LOG, "FotaUpdate: m2mb_fota_start SUCCESS");
    sms_fota_handle_free();
    if (has_parser &&
        m2mb_atp_unsolicited_broadcast(parser, "#OTAEV: \"FOTA REBOOT\"", 0) != m2mb::kDone) {
        TRACE(ERROR, "FotaUpdate: ERROR SENDING UNSOLICITED");
    }
    m2mb_power_reboot(nullptr);
}

void FotaUpdate(void*) {
    request_update();
    end_run();
}

std::uint32_t state_of(M2MB_OS_TASK_T* task) {
    std::uint32_t state = M2MB_OS_TASK_READY;
    m2mb_os_taskGetItem(task, M2MB_OS_TASK_SEL_CMD_STATE, &state, sizeof state);
    return state;
}

void delete_update_task() {
    constexpr int kTries = 5;
    constexpr std::uint32_t kPatienceMs = 5000;
    M2MB_OS_TASK_T* const task = std::exchange(g.update_task, nullptr);
    if (task == nullptr) return;
    for (int tries = 0; tries < kTries; ++tries) {
        const std::uint32_t state = state_of(task);
        if (state == M2MB_OS_TASK_COMPLETED || state == M2MB_OS_TASK_TERMINATED) break;
        m2mb_os_taskTerminate(task);
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kPatienceMs));
        TRACE(ERROR, "Error: task %X required to stop, but status is %d!", number_of(task),
              int(state));
    }
    const unsigned number = number_of(task);
    if (m2mb_os_taskDelete(task) == M2MB_OS_SUCCESS) {
        TRACE(LOG, "Deleted OLD FotaUpdate task %X!", number);
    } else {
        TRACE(ERROR, "Error deleting task %X!", number);
    }
}

void start_update_task() {
    TRACE(LOG, "Start Fota update...");
    delete_update_task();
    g.update_task = m2mb::make_task("FotUpd_Task1", kPriority, kStackSize, FotaUpdate, nullptr);
    if (g.update_task != nullptr) return;
    TRACE(ERROR, "FOTA Update: Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
    TRACE(ERROR, "FOTA Update failed. Task not created. Free info");
    end_run();
}

// ---- The download

void sms_fota_fill_params(M2MB_FOTA_FTP_T& where) {
    TRACE(LOG, "InitFirmwareDataObj");
    const bool has_scheme = std::strstr(g.fields.server, "ftp://") != nullptr;
    std::snprintf(where.url, sizeof where.url, has_scheme ? "%s/%s" : "ftp://%s/%s",
                  g.fields.server, g.fields.path);
    std::strcpy(where.user, g.fields.user);
    std::strcpy(where.password, g.fields.password);
    where.cid = g.cid;
    where.is_context_up = 0;  // the download holds it itself
}

void ask_for_download(void*) {
    g.download_task = m2mb_os_taskSelf();  // it may run before its maker goes on
    TRACE(LOG, "Start FOTAProcess...");
    sms_fota_fill_params(*g.parameters);
    if (m2mb_fota_get_delta(g.fota, M2MB_FOTA_FTP, g.parameters) == m2mb::kDone) return;
    TRACE(ERROR, "Fota get delta: Downloading ERROR");
    end_run();
}

bool start_download_task() {
    if (sms_fota_getdelta_task_delete()) {
        g.download_task =
            m2mb::make_task("smsFOTA_Task1", kPriority, kStackSize, ask_for_download, nullptr);
        if (g.download_task != nullptr) return true;
        TRACE(ERROR, "HW_ASC : Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
    }
    end_run();
    return false;
}

void on_failure(int status) {
    if (is_operator("VZW") || is_operator("ATT")) {
        TRACE(ERROR, "Fota get delta ERROR = %d", status);
        return end_run();
    }
    if (status > M2MB_FOTA_NOT_STORED || g.cid >= kLastCid) {
        TRACE(ERROR, "Fota get delta ERROR = %d. Skip Retry", status);
        return end_run();
    }
    ++g.cid;
    TRACE(ERROR, "Fota get delta ERROR = %d. Retry on cid %d...", status, g.cid);
    start_download_task();
}

void sms_fota_getdelta_cb(M2MB_FOTA_T* handle, std::uint32_t event, std::uint16_t, const void* data,
                          void*) {
    if (event != M2MB_FOTA_FTP_ENDED) return;
    const M2MB_FOTA_STATUS status = static_cast<const M2MB_FOTA_ENDED_T*>(data)->status;
    if (status != M2MB_FOTA_DOWNLOADED) return on_failure(status);
    TRACE(LOG, "Fota get delta: SUCCESS");
    if (handle == g.fota) return start_update_task();
    TRACE(ERROR, "Fota get delta ERROR fotaHandle %d", int(number_of(handle)));
    end_run();
}

bool prepare_run() {
    sms_fota_handle_free();
    g.parameters = static_cast<M2MB_FOTA_FTP_T*>(heap::calloc(1, sizeof *g.parameters));
    if (g.parameters == nullptr) {
        TRACE(ERROR, "m2mb_fota_init fails - HEAP ERROR");
        return false;
    }
    if (g.fota == nullptr &&
        m2mb_fota_init(&g.fota, sms_fota_getdelta_cb, nullptr) != m2mb::kDone) {
        TRACE(ERROR, "m2mb_fota_init ERROR");
        return false;
    }
    TRACE(LOG, "m2mb_fota_init OK");
    return true;
}

}  // namespace

int sms_fota_init(sms_fota_fields fields) {
    sms_fota_read_operator();
    g.cid = is_operator("VZW") ? kVzwCid : kUsualCid;
    for (char* text : {fields.server, fields.user, fields.password, fields.path, fields.version}) {
        text[sizeof fields.server - 1] = '\0';
    }
    g.fields = fields;
    if (prepare_run()) return m2mb::done_if(start_download_task());
    end_run();
    return m2mb::kFailed;
}

void sms_fota_state_set(std::uint8_t is_running) { g.is_running = is_running; }
std::uint8_t sms_fota_state_get() { return g.is_running; }

int sms_fota_handle_free() {
    if (g.parameters != nullptr) *g.parameters = {};
    heap::free(std::exchange(g.parameters, nullptr));
    return m2mb::kDone;
}
