#include "m2m/lwm2m/client/managed.h"
#include "m2m/lwm2m/objects/management/management.h"
#include "m2m/lwm2m/objects/management/settings.h"
#include "m2m/lwm2m/services/radio.h"

TRACE_SOURCE("brant_lwm2m_utils_polling", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::management;

namespace {

void mark_critical(TarnStaticClient* client) {
    const auto instance = objects::only_instance(client, kObject);
    if (!instance) return;
    for (const Critical& entry : instance->data<Settings>().critical) {
        if (!entry.is_used() || MGMTData_IsDynamic(client, entry.object) == 0) continue;
        TarnStaticClient_MarkChanged(client, entry.object, entry.instance, entry.resource);
    }
}

}  // namespace

void brant_lwm2m_poll_observations(TarnStaticClient* client) {
    const Config* config = brant_lwm2m_appconfig_get_config();
    if (config == nullptr || config->external_observations_period < kPollSeconds) return;
    BrantApplicationContext* application = TarnStaticClient_GetAppContext(client);
    if (application == nullptr) {
        AGENT_TRACE(ERROR, "tarn_client descriptor undefined");
        return;
    }
    // The difference has no sign: a clock that has been set back does not hold the polling up.
    M2MB_RTC_TIMEVAL_T now{};
    if (brant_lwm2m_utils_rtc_get_timeval(&now) != 0 ||
        now.seconds - application->last_poll_seconds < kPollSeconds) {
        return;
    }
    const std::uint32_t cycles = config->external_observations_period / kPollSeconds;
    if (static_cast<std::uint32_t>(brant_lwm2m_task_poll_cycle()) % cycles == 0) {
        TarnStaticClient_MarkAllChanged(client);
    } else {
        mark_critical(client);
    }
    application->last_poll_seconds = now.seconds;
}

int brant_lwm2m_task_event_create() {
    if (getTaskLwm2mHandle(nullptr, kWakeSlot) != nullptr) return 0;
    M2MB_OS_EV_T* events = nullptr;
    if (brant_lwm2m_utils_os_ev_init(&events) != 0) return kFailed;
    if (setTaskLwm2mHandle(nullptr, kWakeSlot, events) == 0) return 0;
    brant_lwm2m_utils_os_ev_deinit(events);
    return kFailed;
}

// The slot is cleared first, so that nobody signals a group that has gone.
int brant_lwm2m_task_event_delete() {
    auto* events = static_cast<M2MB_OS_EV_T*>(getTaskLwm2mHandle(nullptr, kWakeSlot));
    if (events == nullptr) return 0;
    if (setTaskLwm2mHandle(nullptr, kWakeSlot, nullptr) != 0) return kFailed;
    return brant_lwm2m_utils_os_ev_deinit(events);
}
