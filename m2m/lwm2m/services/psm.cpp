#include "m2m/m2mb/psm/psm.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/family.h"
#include "m2m/lwm2m/services/modes.h"

TRACE_SOURCE("lwm2m_utils_psm", TC_LWM2M);

using namespace lwm2m;

namespace {

void lwm2m_psmCallback(M2MB_PSM_T* handle, std::uint32_t event, std::uint16_t size,
                       const void* record, void* user_data);

ServiceFamily g_family = {
    .slot = kPsmSlot,
    .events_slot = kPsmEventsSlot,
    .answered = kPsmAnswered,
    .open_service =
        [](void** out, void* user_data) {
            return m2mb_psm_init(reinterpret_cast<M2MB_PSM_T**>(out), lwm2m_psmCallback, user_data);
        },
    .close_service = [](void* handle) { return m2mb_psm_deinit(static_cast<M2MB_PSM_T*>(handle)); },
    .get_last_result = getTaskLwm2mPSMHandleLastResult,
    .set_last_result = setTaskLwm2mPSMHandleLastResult,
    .failures =
        {
            .no_user_data = "brant_lwm2m_utils_psm_init failed - NULL data ptr",
            .open = "m2mb_psm_init failed",
            .no_handle = "m2mb_psm_init failed - Not well initialized",
            .store_handle = "brant_lwm2m_utils_psm_init failed - Not able to store handle value",
            .open_events = "psmOS init failed - Not well initialized",
            .store_events = "psmOS init failed - Not able to store handle value",
            .close = "m2mb_psm_deinit deinit failed!",
            .clear_handle = "psm deinit failed - not able to reset stored handle value",
            .close_events = "psmOS deinit failed!",
            .clear_events = "psmOS deinit failed - not able to reset stored handle value",
            .close_after_request = "%s failed to disable psm family",
        },
};

template <typename Answer>
int keep(Task task, unsigned handle, const char* trace, PsmParameter parameter,
         const void* record) {
    const auto& answer = *static_cast<const Answer*>(record);
    AGENT_TRACE(DEBUG, trace, handle, answer.status, answer.value);
    if (answer.status != M2MB_PSM_SUCCESS) return kFailed;
    return setTaskLwm2mPSMHandleConfParam(task, parameter, answer.value) == 0 ? 0 : kFailed;
}

// Answers the last result.
int take_answer(Task task, unsigned handle, std::uint32_t event, const void* record) {
    switch (event) {
        case M2MB_PSM_ENABLED:
            return keep<M2MB_PSM_FLAG_T>(task, handle,
                                         "H %x - PSM GET PSM ENABLED resp is err %d, psmEnabled %d",
                                         kPsmEnabled, record);
        case M2MB_PSM_ACTIVE_TIMER:
            return keep<M2MB_PSM_TIMER_T>(task, handle,
                                          "H %x - PSM GET ACTIVE TIMER resp is err %d, timer %u",
                                          kPsmActiveTimer, record);
        case M2MB_PSM_PERIODIC_TIMER:
            return keep<M2MB_PSM_TIMER_T>(task, handle,
                                          "H %x - PSM GET PERIODIC TIMER resp is err %d, timer %u",
                                          kPsmPeriodicTimer, record);
        case M2MB_PSM_ENABLED_SET:
        case M2MB_PSM_ACTIVE_TIMER_SET:
        case M2MB_PSM_PERIODIC_TIMER_SET: {
            const auto& answer = *static_cast<const M2MB_PSM_FLAG_T*>(record);
            AGENT_TRACE(DEBUG, "H %x - PSM SET PSM CONFIG PARAM resp is err %d, response %d",
                        handle, answer.status, answer.value);
            return result_of_setting(answer.status != M2MB_PSM_SUCCESS, answer.value);
        }
        default:
            AGENT_TRACE(ERROR, "H %x - Unexpected PSM callback! (%d)", handle, event);
            return kFailed;
    }
}

void lwm2m_psmCallback(M2MB_PSM_T* handle, std::uint32_t event, std::uint16_t, const void* record,
                       void* user_data) {
    AGENT_TRACE(DEBUG, "lwm2m_psmCallback - H %x event %d usedData %x", word(handle), event,
                word(user_data));
    if (const Task task = brant_lwm2m_task_of_handle_data(user_data)) {
        g_family.answer(task, take_answer(task, word(handle), event, record));
    } else {
        AGENT_TRACE(ERROR, "Error updating PSM Data %x", word(user_data));
    }
}

template <typename Value>
int get(const char* caller, const char* trace, int (*send)(M2MB_PSM_T*), PsmParameter parameter,
        Value* out) {
    if (out == nullptr) return kBadArgument;
    ServiceUse use(g_family, nullptr, caller);
    std::uint32_t value = 0;
    if (!use.ask(trace, [&](void* handle) { return send(static_cast<M2MB_PSM_T*>(handle)); }) ||
        getTaskLwm2mPSMHandleConfParam(nullptr, parameter, &value) != 0) {
        return kFailed;
    }
    *out = static_cast<Value>(value);
    return 0;
}

int set(const char* caller, const char* trace, int (*send)(M2MB_PSM_T*, std::uint32_t),
        PsmParameter parameter, std::uint32_t value) {
    ServiceUse use(g_family, nullptr, caller);
    const bool is_set =
        use.ask(trace, [&](void* handle) { return send(static_cast<M2MB_PSM_T*>(handle), value); });
    return is_set ? setTaskLwm2mPSMHandleConfParam(nullptr, parameter, value) : kFailed;
}

}  // namespace

int brant_lwm2m_utils_psm_init() { return g_family.open(nullptr); }

int brant_lwm2m_utils_psm_deinit() { return g_family.close(nullptr); }

int brant_lwm2m_utils_psm_get_psm_enabled(std::uint8_t* out) {
    return get(__func__, "LWM2M_PSM_GET_PSM_ENABLED PSMH %x PSMOSH %x", m2mb_psm_get_psm_enabled,
               kPsmEnabled, out);
}

int brant_lwm2m_utils_psm_set_psm_enabled(std::uint8_t enabled) {
    if (enabled > 1) return kBadArgument;
    return set(__func__, "LWM2M_PSM_SET_PSM_ENABLED PSMH %x PSMOSH %x", m2mb_psm_set_psm_enabled,
               kPsmEnabled, enabled);
}

int brant_lwm2m_utils_psm_get_active_timer(std::uint32_t* out) {
    return get(__func__, "LWM2M_PSM_GET_ACTIVE_TIMER PSMH %x PSMOSH %x", m2mb_psm_get_active_timer,
               kPsmActiveTimer, out);
}

int brant_lwm2m_utils_psm_set_active_timer(std::uint32_t seconds) {
    return set(__func__, "LWM2M_PSM_SET_ACTIVE_TIMER PSMH %x PSMOSH %x", m2mb_psm_set_active_timer,
               kPsmActiveTimer, seconds);
}

int brant_lwm2m_utils_psm_get_periodic_timer(std::uint32_t* out) {
    return get(__func__, "LWM2M_PSM_GET_PERIODIC_TIMER PSMH %x PSMOSH %x",
               m2mb_psm_get_periodic_timer, kPsmPeriodicTimer, out);
}

int brant_lwm2m_utils_psm_set_periodic_timer(std::uint32_t seconds) {
    return set(__func__, "LWM2M_PSM_SET_PERIODIC_TIMER PSMH %x PSMOSH %x",
               m2mb_psm_set_periodic_timer, kPsmPeriodicTimer, seconds);
}
