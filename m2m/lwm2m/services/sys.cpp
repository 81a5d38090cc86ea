#include "m2m/m2mb/sys/sys.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/services/family.h"
#include "m2m/lwm2m/services/modes.h"
#include "m2m/m2mb/power/power.h"

TRACE_SOURCE("lwm2m_utils_sys", TC_LWM2M);

using namespace lwm2m;

namespace {

void lwm2m_sysCallback(M2MB_SYS_T* handle, std::uint32_t event, std::uint16_t size,
                       const void* data, void* user_data);

ServiceFamily g_family = {
    .slot = kSysSlot,
    .events_slot = kSysEventsSlot,
    .answered = kSysAnswered,
    .open_service =
        [](void** out, void* user_data) {
            return m2mb_sys_init(reinterpret_cast<M2MB_SYS_T**>(out), lwm2m_sysCallback, user_data);
        },
    .close_service = [](void* handle) { return m2mb_sys_deinit(static_cast<M2MB_SYS_T*>(handle)); },
    .get_last_result = getTaskLwm2mSysHandleLastResult,
    .set_last_result = setTaskLwm2mSysHandleLastResult,
    .failures =
        {
            .no_user_data = "brant_lwm2m_utils_sys_init failed - NULL data ptr",
            .open = "m2mb_sys_init failed",
            .no_handle = "m2mb_sys_init failed",
            .store_handle = "setTaskLwm2mHandle failed!",
            .open_events = "brant_lwm2m_utils_sys_init returned NULL sysOSHandle!",
            .store_events = "setTaskLwm2mHandle failed!",
            .close = "M2MB_SYS deinit failed!",
            .clear_handle = "setTaskLwm2mHandle failed!",
            .close_events = "M2MB_SYS OS deinit failed!",
            .clear_events = "setTaskLwm2mHandle failed!",
            .close_after_request = "%s failed to disable sys family",
        },
};

// The service has the persistent flag in the high byte.
OperatingMode mode_of(std::uint16_t reported) {
    return {static_cast<std::uint8_t>(reported), static_cast<std::uint8_t>(reported >> 8)};
}

void take_answer(Task task, unsigned handle, std::uint32_t event, const void* data) {
    int result = kFailed;
    if (event == M2MB_SYS_GOT_MODE) {
        const auto& answer = *static_cast<const M2MB_SYS_GOT_T*>(data);
        const OperatingMode mode = mode_of(answer.mode);
        AGENT_TRACE(DEBUG,
                    "H %x - SYS GET Operating Mode resp is err %d, operatingMode %d, persistent %d",
                    handle, answer.failed, mode.mode, mode.persistent);
        if (answer.failed == 0) result = setTaskLwm2mSysHandleOperatingMode(task, mode);
    } else if (event == M2MB_SYS_SET_MODE) {
        const auto& answer = *static_cast<const M2MB_SYS_SET_T*>(data);
        result = result_of_setting(answer.failed != 0, answer.is_set);
        if (result == 0) return;  // who has asked waits for the change itself
    } else if (event == M2MB_SYS_MODE_CHANGED) {
        const OperatingMode mode = mode_of(*static_cast<const M2MB_SYS_MODE*>(data));
        AGENT_TRACE(DEBUG, "H %x - SYS Operating Mode changed, operatingMode: %d, persistent %d",
                    handle, mode.mode, mode.persistent);
        result = setTaskLwm2mSysHandleOperatingMode(task, mode);
    } else {
        AGENT_TRACE(ERROR, "H %x - Unexpected SYS callback! (%d)", handle, event);
    }
    g_family.answer(task, result);
}

void lwm2m_sysCallback(M2MB_SYS_T* handle, std::uint32_t event, std::uint16_t, const void* data,
                       void* user_data) {
    AGENT_TRACE(DEBUG, "lwm2m_sysCallback - H %x event %d usedData %x", word(handle), event,
                word(user_data));
    if (const Task task = brant_lwm2m_task_of_handle_data(user_data)) {
        take_answer(task, word(handle), event, data);
    } else {
        AGENT_TRACE(ERROR, "Error updating SYS Data %x", word(user_data));
    }
}

Task owner_of_handles(Task given) { return is_agent(peek_agent_id()) ? nullptr : given; }

bool read_mode(ServiceUse& use, OperatingMode* out) {
    return use.ask("LWM2M_SYS_GET_OPERATING_MODE SYSH %x SYSOSH %x", [](void* handle) {
        return m2mb_sys_get_opmode(static_cast<M2MB_SYS_T*>(handle));
    }) && getTaskLwm2mSysHandleOperatingMode(nullptr, out) == 0;
}

// A mode that is persistent also serves who did not ask for that.
bool serves(OperatingMode present, OperatingMode wanted) {
    return present.mode == wanted.mode && present.persistent >= wanted.persistent;
}

}  // namespace

int brant_lwm2m_utils_sys_init() {
    AGENT_TRACE(DEBUG, "brant_lwm2m_utils_sys_init start...");
    const int result = g_family.open(nullptr);
    AGENT_TRACE(DEBUG, "brant_lwm2m_utils_sys_init end (%d)", result);
    return result;
}

int brant_lwm2m_utils_sys_deinit() { return g_family.close(nullptr); }

int brant_lwm2m_utils_get_operating_mode(Task task, OperatingMode* out) {
    if (out == nullptr) return kBadArgument;
    ServiceUse use(g_family, owner_of_handles(task), __func__);
    return read_mode(use, out) ? 0 : kFailed;
}

int brant_lwm2m_utils_set_operating_mode(Task task, std::uint8_t mode, std::uint8_t persistent) {
    if (mode > M2MB_SYS_OTHER_MODE || persistent > 1) return kBadArgument;
    ServiceUse use(g_family, owner_of_handles(task), __func__);
    OperatingMode present;
    if (!read_mode(use, &present)) return kFailed;
    if (serves(present, {mode, persistent})) return 0;
    const bool is_changed =
        use.ask("LWM2M_SYS_SET_OPERATING_MODE SYSH %x SYSOSH %x", [&](void* handle) {
            return m2mb_sys_set_opmode(static_cast<M2MB_SYS_T*>(handle), mode, persistent);
        });
    return is_changed && read_mode(use, &present) && serves(present, {mode, persistent}) ? 0
                                                                                         : kFailed;
}

int brant_lwm2m_utils_get_pon_reason_rtc(bool* out) {
    if (out == nullptr || getTaskLwm2mHandle(nullptr, kSysSlot) == nullptr) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_pon_reason_rtc ERROR: wrong values");
        return kBadArgument;
    }
    std::uint8_t reasons[4];
    if (m2mb_power_get_pon_reason(nullptr, &reasons) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_get_pon_reason_rtc ERROR");
        return kFailed;
    }
    *out = reasons[0] != 0;
    return 0;
}
