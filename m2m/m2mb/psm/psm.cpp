#include "m2m/m2mb/psm/psm.h"

#include "m2m/m2mb/modem/handles.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"

TRACE_SOURCE("m2mb_psm", TC_PSM);

struct M2MB_PSM_T : m2mb::ModemHandle<M2MB_PSM_CALLBACK> {};

namespace {

using Configuration = dms_get_psm_config_resp;

m2mb::ModemHandles<M2MB_PSM_T> g_handles;

void tell(M2MB_PSM_T& psm, M2MB_PSM_EVENT event, const void* record = nullptr,
          std::uint16_t size = 0) {
    if (psm.callback != nullptr) psm.callback(&psm, event, size, record, psm.user_data);
}

template <typename Record, typename Value>
void tell_value(M2MB_PSM_T& psm, M2MB_PSM_EVENT event, const Configuration& response,
                bool is_present, Value value) {
    Record record{};
    if (response.result != 0) {
        record.status = M2MB_PSM_REFUSED;
    } else if (response.error != 0 || !is_present) {
        record.status = M2MB_PSM_NO_VALUE;
    } else {
        record.value = value;
    }
    tell(psm, event, &record, sizeof record);
}

void tell_configuration(M2MB_PSM_T& psm, M2MB_PSM_EVENT event, const Configuration& in) {
    if (event == M2MB_PSM_ENABLED) {
        tell_value<M2MB_PSM_FLAG_T>(psm, event, in, in.enabled_present, in.enabled);
    } else if (event == M2MB_PSM_ACTIVE_TIMER) {
        tell_value<M2MB_PSM_TIMER_T>(psm, event, in, in.active_timer_s_present, in.active_timer_s);
    } else {
        tell_value<M2MB_PSM_TIMER_T>(psm, event, in, in.periodic_timer_s_present,
                                     in.periodic_timer_s);
    }
}

void tell_set(M2MB_PSM_T& psm, M2MB_PSM_EVENT event, const pcx_result_resp& response) {
    const bool is_set = response.result == 0;
    const M2MB_PSM_FLAG_T record{is_set ? M2MB_PSM_SUCCESS : M2MB_PSM_REFUSED, is_set};
    tell(psm, event, &record, sizeof record);
}

template <M2MB_PSM_EVENT kEvent>
void on_response(M2MB_PSM_T& psm, std::uint32_t message, const void* response) {
    if (response == nullptr) return tell(psm, M2MB_PSM_FAILED);
    switch (message) {
        case kDmsGetPsmConfig:
            return tell_configuration(psm, kEvent, *static_cast<const Configuration*>(response));
        case kDmsSetPsmConfig:
            return tell_set(psm, kEvent, *static_cast<const pcx_result_resp*>(response));
        default:
            TRACE(ERROR, "%s@%d: Unhandled msg_id = %#06x.", __func__, __LINE__, unsigned(message));
            return tell(psm, M2MB_PSM_FAILED);
    }
}

template <M2MB_PSM_EVENT kEvent>
int getPSMconfig(M2MB_PSM_T* psm) {
    if (psm == nullptr) return m2mb::kInvalid;
    return m2mb::done_if(g_handles.send<Configuration>(psm, on_response<kEvent>, kDmsGetPsmConfig));
}

template <M2MB_PSM_EVENT kEvent>
int setPSMconfig(M2MB_PSM_T* psm, const dms_set_psm_config_req& request) {
    if (psm == nullptr) return m2mb::kInvalid;
    return m2mb::done_if(
        g_handles.send<pcx_result_resp>(psm, on_response<kEvent>, kDmsSetPsmConfig, request));
}

}  // namespace

int m2mb_psm_init(M2MB_PSM_T** out, M2MB_PSM_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    *out = g_handles.open(M2MB_PCX_DMS_9, nullptr, callback, user_data);
    if (*out == nullptr) TRACE(ERROR, "Error: PSM not initialized.");
    return m2mb::done_if(*out != nullptr);
}

int m2mb_psm_deinit(M2MB_PSM_T* handle) {
    if (handle == nullptr) return m2mb::kInvalid;
    g_handles.close(handle);
    return m2mb::kDone;
}

int m2mb_psm_get_psm_enabled(M2MB_PSM_T* handle) { return getPSMconfig<M2MB_PSM_ENABLED>(handle); }

int m2mb_psm_get_active_timer(M2MB_PSM_T* handle) {
    return getPSMconfig<M2MB_PSM_ACTIVE_TIMER>(handle);
}

int m2mb_psm_get_periodic_timer(M2MB_PSM_T* handle) {
    return getPSMconfig<M2MB_PSM_PERIODIC_TIMER>(handle);
}

int m2mb_psm_set_psm_enabled(M2MB_PSM_T* handle, std::uint32_t enabled) {
    if (enabled > 1) return m2mb::kInvalid;
    dms_set_psm_config_req request{};
    request.enabled_present = 1;
    request.enabled = static_cast<std::uint8_t>(enabled);
    return setPSMconfig<M2MB_PSM_ENABLED_SET>(handle, request);
}

int m2mb_psm_set_active_timer(M2MB_PSM_T* handle, std::uint32_t seconds) {
    dms_set_psm_config_req request{};
    request.active_timer_s_present = 1;
    request.active_timer_s = seconds;
    return setPSMconfig<M2MB_PSM_ACTIVE_TIMER_SET>(handle, request);
}

int m2mb_psm_set_periodic_timer(M2MB_PSM_T* handle, std::uint32_t seconds) {
    dms_set_psm_config_req request{};
    request.periodic_timer_s_present = 1;
    request.periodic_timer_s = seconds;
    return setPSMconfig<M2MB_PSM_PERIODIC_TIMER_SET>(handle, request);
}
