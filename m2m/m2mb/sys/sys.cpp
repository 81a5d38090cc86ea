/*
 * Turns the modem's DMS messages into events for the callback of a handle, and the calls on a
 * handle into asynchronous requests. Answers arrive in m2mb_sys_async_resp, changes that the modem
 * reports in m2mb_sys_callback. Both paths record the last mode told in known_mode, which catch_up
 * compares with a fresh answer to find a change that no report told. A handle goes to the caller
 * once its event report is subscribed, and functions that may run after it was closed look it up
 * in g_handles first.
 */
#include "m2m/m2mb/sys/sys.h"

#include <optional>

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"

TRACE_SOURCE("m2mb_sys", TC_SYS);

struct M2MB_SYS_T : m2mb::ModemHandle<M2MB_SYS_CALLBACK> {
    std::optional<std::uint16_t> known_mode;  // what the callback was told last
};

namespace {

constexpr std::uint32_t kTimeoutMs = 2000;

m2mb::ModemHandles<M2MB_SYS_T> g_handles;

// The data may lie on the stack of the function that calls this, so it is good during the callback
// only. The callback may also close the handle, which is why nothing here touches `sys` after
// telling.
void tell(M2MB_SYS_T& sys, M2MB_SYS_EVENT event, const void* data = nullptr,
          std::uint16_t size = 0) {
    if (sys.callback != nullptr) sys.callback(&sys, event, size, data, sys.user_data);
}

// Modes 0 to 3 have the same numbers on both sides.
std::uint16_t mode_of(std::uint32_t of_modem) {
    // Tested before the range, as this mode has a number of its own on this side, 0x101. Other
    // numbers above kDmsOffline become M2MB_SYS_OTHER_MODE.
    if (of_modem == kDmsPersistentLowPower) return M2MB_SYS_PERSISTENT_LOW_POWER;
    return of_modem <= kDmsOffline ? static_cast<M2MB_SYS_MODE>(of_modem) : M2MB_SYS_OTHER_MODE;
}

void tell_mode(M2MB_SYS_T& sys, const dms_get_operating_mode_resp& response) {
    // A failed answer leaves the mode at 0, which is also M2MB_SYS_ONLINE, so a callback must look
    // at `failed` first. known_mode then keeps its old value.
    M2MB_SYS_GOT_T record{response.result != 0, 0};
    if (response.result == 0 && response.error == 0) {
        sys.known_mode = mode_of(response.mode);
        record.mode = *sys.known_mode;
    }
    tell(sys, M2MB_SYS_GOT_MODE, &record, sizeof record);
}

void tell_set(M2MB_SYS_T& sys, const pcx_result_resp& response) {
    const M2MB_SYS_SET_T record{response.result != 0, response.result == 0 && response.error == 0};
    tell(sys, M2MB_SYS_SET_MODE, &record, sizeof record);
}

void m2mb_sys_async_resp(M2MB_SYS_T& sys, std::uint32_t message, const void* response) {
    // No answer and an unknown message both end in M2MB_SYS_NO_RESPONSE, so a callback that waits
    // for its answer hears something in either case.
    if (response == nullptr) return tell(sys, M2MB_SYS_NO_RESPONSE);
    switch (message) {
        case kDmsGetOperatingMode:
            return tell_mode(sys, *static_cast<const dms_get_operating_mode_resp*>(response));
        case kDmsSetOperatingMode:
            return tell_set(sys, *static_cast<const pcx_result_resp*>(response));
        default:
            TRACE(ERROR, "%s@%d: default switch case! Unhandled msg_id = %#06x.", __func__,
                  __LINE__, unsigned(message));
            return tell(sys, M2MB_SYS_NO_RESPONSE);
    }
}

void tell_changed(M2MB_SYS_T& sys, std::uint16_t mode) {
    // Stored before the callback runs, because the handle may be gone when it returns.
    sys.known_mode = mode;
    tell(sys, M2MB_SYS_MODE_CHANGED, &mode, sizeof mode);
}

void m2mb_sys_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* data) {
    auto* sys = static_cast<M2MB_SYS_T*>(data);
    // A report may still be on its way when its handle is closed, so the pointer is looked up
    // before anything is read through it.
    if (!g_handles.has(sys)) return;
    if (message != kDmsEventReport) {
        TRACE(DEBUG, "%s@%d: switch default case, msg_id = %d.", __func__, __LINE__, int(message));
        return;
    }
    dms_event_report_ind report{};
    if (pcx::decode(client, message, buffer, length, &report) != kPcxOk) return;
    // A report need not carry the mode; without this flag the field would read as 0, which is
    // online.
    if (report.operating_mode_present == 0) return;
    tell_changed(*sys, mode_of(report.operating_mode));
}

dms_event_report_req mode_report() {
    dms_event_report_req request{};
    // Sets both the flag that the field is there and the field itself, which asks for the report.
    request.operating_mode_present = request.operating_mode = 1;
    return request;
}

// The mode may have changed while the service was away.
bool catch_up(void* handle, const dms_get_operating_mode_resp& answer) {
    auto* sys = static_cast<M2MB_SYS_T*>(handle);
    // Without a mode told earlier there is nothing to compare, so a new handle hears of no change.
    // With known_mode 0, an answer of 1 is told as a change and an answer of 0 is not.
    if (!g_handles.has(sys) || answer.result != 0 || !sys->known_mode) return true;
    if (const std::uint16_t mode = mode_of(answer.mode); mode != *sys->known_mode) {
        tell_changed(*sys, mode);
    }
    return true;
}

void ask_mode(void* handle) {
    const auto* sys = static_cast<const M2MB_SYS_T*>(handle);
    sys->client.insist<dms_get_operating_mode_resp>(kDmsGetOperatingMode, catch_up);
}

bool setEventReport(M2MB_SYS_T* sys) {
    return g_handles.subscribe(sys, kDmsEventReport, mode_report(), kTimeoutMs, ask_mode);
}

// Given to g_handles.open by m2mb_sys_init. It asks for the same report as setEventReport, with
// ask_mode behind it again, so that a change in between is caught up with.
void report_again(void* handle) {
    const auto* sys = static_cast<const M2MB_SYS_T*>(handle);
    if (!g_handles.has(sys)) return;
    sys->client.watch(kDmsEventReport, mode_report(), ask_mode, handle);
}

}  // namespace

int m2mb_sys_init(M2MB_SYS_T** out, M2MB_SYS_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kFailed;
    *out = nullptr;
    M2MB_SYS_T* sys =
        g_handles.open(M2MB_PCX_DMS_8, m2mb_sys_callback, callback, user_data, report_again);
    if (sys == nullptr) {
        TRACE(ERROR, "Error: SYS not initialized.");
        return m2mb::kFailed;
    }
    // Without the report the handle would miss changes, so it is closed again and the caller keeps
    // the null written above.
    if (!setEventReport(sys)) {
        TRACE(ERROR, "Error: SYS event report not set");
        g_handles.close(sys);
        return m2mb::kFailed;
    }
    TRACE(LOG, "m2mb_pcx_client SYS initialized.");
    *out = sys;
    return m2mb::kDone;
}

int m2mb_sys_deinit(M2MB_SYS_T* handle) {
    if (g_handles.close(handle)) return m2mb::kDone;
    TRACE(ERROR, "%s@%d: can't delete handle from list", __func__, __LINE__);
    return m2mb::kFailed;
}

int m2mb_sys_get_opmode(M2MB_SYS_T* handle) {
    TRACE(DEBUG, "Sending PCX_DMS_GET_OPERATING_MODE_REQ_V01 async request...");
    // Done means that the request is on its way; the mode itself comes as M2MB_SYS_GOT_MODE.
    return m2mb::done_if(g_handles.send<dms_get_operating_mode_resp>(handle, m2mb_sys_async_resp,
                                                                     kDmsGetOperatingMode));
}

int m2mb_sys_set_opmode(M2MB_SYS_T* handle, std::uint32_t mode, std::uint32_t persistent) {
    // Any value but 1 counts as not persistent.
    const bool persists = persistent == 1;
    // The order decides the answer: mode 4 alone gives kFailed, but mode 4 with `persistent` 1
    // gives kInvalid. M2MB_SYS_PERSISTENT_LOW_POWER, 0x101, is refused here too; it is asked for
    // as mode 1 with `persistent` 1.
    if (mode > M2MB_SYS_OTHER_MODE) return m2mb::kInvalid;
    if (persists && mode != M2MB_SYS_LOW_POWER) return m2mb::kInvalid;
    if (mode == M2MB_SYS_OTHER_MODE) return m2mb::kFailed;
    const dms_set_operating_mode_req request{persists ? kDmsPersistentLowPower : mode};
    TRACE(DEBUG, "Sending PCX_DMS_SET_OPERATING_MODE_REQ_V01 async request...");
    return m2mb::done_if(g_handles.send<pcx_result_resp>(handle, m2mb_sys_async_resp,
                                                         kDmsSetOperatingMode, request));
}
