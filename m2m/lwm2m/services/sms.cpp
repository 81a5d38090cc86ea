#include "m2m/m2mb/sms/sms.h"

#include <cstdlib>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/family.h"
#include "m2m/lwm2m/services/network.h"

TRACE_SOURCE("lwm2m_utils_sms", TC_LWM2M);

using namespace lwm2m;

namespace {

void lwm2m_smsCallback(M2MB_SMS_T* handle, std::uint32_t event, std::uint16_t size,
                       const void* record, void* user_data);

ServiceFamily g_family = {
    .slot = kSmsSlot,
    .events_slot = kSmsEventsSlot,
    .answered = kSmsAnswered,
    .open_service =
        [](void** out, void* user_data) {
            return m2mb_sms_init(reinterpret_cast<M2MB_SMS_T**>(out), lwm2m_smsCallback, user_data);
        },
    // A deinit would be refused while the callback that has woken the task is still running.
    .close_service = [](void* handle) -> int {
        m2mb_sms_release(static_cast<M2MB_SMS_T*>(handle));
        return m2mb::kDone;
    },
    .get_last_result = getTaskLwm2mSmsHandleLastResult,
    .set_last_result = setTaskLwm2mSmsHandleLastResult,
    .failures =
        {
            .no_user_data = "brant_lwm2m_utils_sms_init failed - NULL data ptr",
            .open = "m2mb_sms_init failed",
            .no_handle = "m2mb_sms_init failed - Not well initialized",
            .store_handle = "brant_lwm2m_utils_sms_init failed - Not able to store handle value",
            .open_events = "smsOS init failed - Not well initialized",
            .store_events = "smsOS init failed - Not able to store handle value",
            .close = "m2mb_sms_deinit deinit failed!",
            .clear_handle = "sms deinit failed - not able to reset stored handle value",
            .close_events = "smsOS deinit failed!",
            .clear_events = "smsOS deinit failed - not able to reset stored handle value",
            .close_after_request = "%s failed to disable sms family",
        },
};

int g_centre_type = 0;  // of the last answer; read under the family's mutex

int take_answer(Task task, unsigned handle, std::uint32_t event, const void* record) {
    if (record != nullptr && event == M2MB_SMS_GET_SCA_RESP) {
        const auto& answer = *static_cast<const M2MB_SMS_SCA_T*>(record);
        if (answer.failed != 0) return kFailed;
        g_centre_type = std::atoi(answer.type);
        return setTaskLwm2mSmsHandleSca(task, answer.digits != nullptr ? answer.digits : "");
    }
    if (record != nullptr && event == M2MB_SMS_SET_SCA_RESP) {
        const auto& answer = *static_cast<const M2MB_SMS_DONE_T*>(record);
        return result_of_setting(answer.failed != 0, answer.is_done);
    }
    AGENT_TRACE(ERROR, "H %x - Unexpected SMS callback! (%d)", handle, event);
    return kFailed;
}

void lwm2m_smsCallback(M2MB_SMS_T* handle, std::uint32_t event, std::uint16_t, const void* record,
                       void* user_data) {
    AGENT_TRACE(DEBUG, "lwm2m_smsCallback - H %x event %d usedData %x", word(handle), event,
                word(user_data));
    if (const Task task = brant_lwm2m_task_of_handle_data(user_data)) {
        g_family.answer(task, take_answer(task, word(handle), event, record));
    } else {
        AGENT_TRACE(ERROR, "Error updating SMS Data %x", word(user_data));
    }
}

}  // namespace

int brant_lwm2m_utils_sms_init() { return g_family.open(nullptr); }

int brant_lwm2m_utils_sms_deinit() { return g_family.close(nullptr); }

int brant_lwm2m_utils_sms_get_sca(char (&address)[kScaSize], int* type) {
    ServiceUse use(g_family, nullptr, __func__);
    const bool has_come = use.ask("LWM2M_SMS_GET_SCA SMSH %x SMSOSH %x", [](void* handle) {
        return m2mb_sms_get_sca(static_cast<M2MB_SMS_T*>(handle));
    });
    if (!has_come || getTaskLwm2mSmsHandleSca(nullptr, address) != 0) return kFailed;
    if (type != nullptr) *type = g_centre_type;
    return 0;
}

int brant_lwm2m_utils_sms_set_sca(const char* address) {
    if (address == nullptr) return kBadArgument;
    ServiceUse use(g_family, nullptr, __func__);
    const bool is_set = use.ask("LWM2M_SMS_SET_SCA SMSH %x SMSOSH %x", [=](void* handle) {
        return m2mb_sms_set_sca(static_cast<M2MB_SMS_T*>(handle), address);
    });
    return is_set ? setTaskLwm2mSmsHandleSca(nullptr, address) : kFailed;
}
