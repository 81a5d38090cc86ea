#include "m2m/m2mb/sms/sms.h"

#include <cstdarg>

#include "m2m/m2mb/sms/handle.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_sms", TC_SMS);

m2mb::ModemHandles<M2MB_SMS_T> sms::handles;

namespace {

using sms::handles;
using sms::Settings;

// In the order of their actions.
constexpr struct {
    std::uint8_t Settings::*value;
    std::uint32_t most;
} kSettings[M2MB_SMS_SETTINGS] = {
    {&Settings::format, M2MB_SMS_FORMAT_3GPP2},
    {&Settings::over_ims, 1},
    {&Settings::write_tag, M2MB_SMS_TAG_NOT_SENT},
    {&Settings::link_hold, 1},
};

// Every element is there, and says "on".
constexpr wms_indication_register_req kAllIndications{1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
constexpr wms_event_report_req kAllEvents{1, 1, 1, 1, 1, 1};

bool register_indications(M2MB_SMS_T* handle) {
    return handles.subscribe(handle, kWmsRegisterIndications, kAllIndications, sms::kAnswerWaitMs);
}
bool m2mb_pcx_sms_set_event_report(M2MB_SMS_T* handle) {
    return handles.subscribe(handle, kWmsEventReport, kAllEvents, sms::kAnswerWaitMs);
}

bool ask_for_events(M2MB_SMS_T* handle) {
    return register_indications(handle) && m2mb_pcx_sms_set_event_report(handle);
}

void ask_again(void* handle) {
    const auto* sms = static_cast<const M2MB_SMS_T*>(handle);
    if (!handles.has(sms)) return;
    sms->client.insist(kWmsRegisterIndications, kAllIndications);
    sms->client.insist(kWmsEventReport, kAllEvents);
}

M2MB_SMS_T* m2mb_sms_init_internal(M2MB_SMS_CALLBACK callback, void* user_data) {
    M2MB_SMS_T* sms = handles.open(M2MB_PCX_WMS, m2mb_sms_callback, callback, user_data, ask_again);
    TRACE(DEBUG, "%s@%d: m2mb_sms_pcx_client is %lX", __func__, __LINE__,
          reinterpret_cast<unsigned long>(sms != nullptr ? sms->client.handle() : nullptr));
    if (sms != nullptr && ask_for_events(sms)) return sms;
    TRACE(ERROR, "Error: WMS group connection not initialized.");
    handles.close(sms);
    return nullptr;
}

bool set(Settings& settings, std::uint32_t which, std::uint32_t value) {
    if (value > kSettings[which].most) return false;
    settings.*kSettings[which].value = static_cast<std::uint8_t>(value);
    TRACE(DEBUG, "%s@%d: value set is %d", __func__, __LINE__, int(value));
    return true;
}

bool get(const Settings& settings, std::uint32_t which, std::uint8_t* out) {
    if (out != nullptr) *out = settings.*kSettings[which].value;
    return out != nullptr;
}

bool switch_event(M2MB_SMS_T& sms, std::uint8_t event, bool is_wanted) {
    switch (event) {
        case M2MB_SMS_INCOMING_IND:
            if (!is_wanted && sms.telling == M2MB_SMS_INCOMING_IND) {
                TRACE(ERROR, "%s@%d: incomingSmsInUse", __func__, __LINE__);
                return false;
            }
            sms.wants_incoming = is_wanted;
            break;
        case M2MB_SMS_MEMORY_FULL_IND:
        case M2MB_SMS_MEMORY_RESERVED_IND:
            if (!is_wanted && sms.telling == M2MB_SMS_MEMORY_FULL_IND) {
                TRACE(ERROR, "%s@%d: memoryFullInUse", __func__, __LINE__);
                return false;
            }
            sms.wants_memory_full = is_wanted;
            break;
        default:
            TRACE(ERROR, "%s@%d: unknown case", __func__, __LINE__);
            return false;
    }
    TRACE(DEBUG, "%s@%d: status (%d,%d)", __func__, __LINE__, event, is_wanted);
    return true;
}

}  // namespace

int m2mb_sms_init(M2MB_SMS_T** out, M2MB_SMS_CALLBACK callback, void* user_data) {
    if (out == nullptr || callback == nullptr) return m2mb::kFailed;
    *out = m2mb_sms_init_internal(callback, user_data);
    if (*out == nullptr) return m2mb::kFailed;
    TRACE(DEBUG, "%s@%d: plClient is %lX", __func__, __LINE__,
          reinterpret_cast<unsigned long>(*out));
    return m2mb::kDone;
}

int m2mb_sms_deinit(M2MB_SMS_T* handle) {
    return m2mb::done_if(handles.close_if(handle, [](const M2MB_SMS_T& sms) {
        return sms.client.in_flight() == 0 && sms.telling == sms::kNoEvent;
    }));
}

void m2mb_sms_release(M2MB_SMS_T* handle) { handles.close(handle); }

int m2mb_sms_conf(M2MB_SMS_T* handle, std::uint32_t, std::uint32_t action, ...) {
    const std::uint32_t which = action / 2;
    if (which >= M2MB_SMS_SETTINGS) return m2mb::kFailed;
    std::va_list arguments;
    va_start(arguments, action);
    const bool is_done = handles.use(handle, [&](M2MB_SMS_T& sms) {
        return action % 2 == 0 ? set(sms.settings, which, va_arg(arguments, std::uint32_t))
                               : get(sms.settings, which, va_arg(arguments, std::uint8_t*));
    });
    va_end(arguments);
    return m2mb::done_if(is_done);
}

int m2mb_sms_enable_ind(M2MB_SMS_T* handle, std::uint8_t event, std::uint8_t enable) {
    return m2mb::done_if(handles.use(
        handle, [=](M2MB_SMS_T& sms) { return switch_event(sms, event, enable != 0); }));
}

int m2mb_sms_set_storage(M2MB_SMS_T* handle, std::uint8_t storage) {
    if (storage != M2MB_SMS_STORAGE_SIM && storage != M2MB_SMS_STORAGE_MODEM) return m2mb::kFailed;
    return m2mb::done_if(handles.use(handle, [=](M2MB_SMS_T& sms) {
        sms.settings.storage = storage;
        return true;
    }));
}
