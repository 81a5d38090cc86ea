#include "m2m/app/agent.h"

#include <cstdio>
#include <iterator>

#include "m2m/at/lwm2m/lwm2m.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/credentials/key_store.h"
#include "m2m/lwm2m/services/update.h"
#include "m2m/lwm2m/sms/sms.h"
#include "m2m/lwm2m/start/start.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2m_app", TC_LWM2M);

namespace {

constexpr std::uint32_t kPriority = 220;

// By M2MB_LWM2M_RING, and by M2MB_LWM2M_CLIENT_STATE.
constexpr const char* kRingTexts[] = {"BST", "REG", "REG", "UPD", "SMS", "NOT", "DRG"};
constexpr const char* kServerTexts[] = {"DEREGISTERED", "BOOTSTRAPPING", "BOOTSTRAPPED",
                                        "REGISTERING",  "REGISTERED",    "DEREGISTERING",
                                        "SUSPENDED"};

struct {
    alignas(8) std::uint8_t stack[0x8000];
    M2MB_OS_TASK_T* task;
    m2mb_lwm2m_handle* handle;
} g;

template <typename Record>
const Record& as(const void* record) {
    return *static_cast<const Record*>(record);
}

void announce(atlwm2m_indication kind, const char* text) {
    if (atlwm2m_send_broadcast_ind(kind, text) == m2mb::kDone) return;
    TRACE(ERROR, "lwm2mCbk: atlwm2m_send_broadcast_ind failed");
}

void on_ring(const M2MB_LWM2M_RING_IND_T& ring) {
    TRACE(LOG, "#LWM2MRING: %d,%d", ring.type, ring.apn_class);
    if (ring.type >= std::size(kRingTexts)) return;
    TRACE(LOG, "ACK: sending %d", ring.type);
    announce(ATLWM2M_RING, kRingTexts[ring.type]);
}

void on_end(const M2MB_LWM2M_SESSION_END_IND_T& end) {
    TRACE(LOG, "#LWM2MEND: %d,%d", end.value, end.state);
    char text[sizeof "255"];
    std::snprintf(text, sizeof text, "%d", end.value);
    TRACE(LOG, "END: sending %s", text);
    announce(ATLWM2M_END, text);
}

void on_info(const M2MB_LWM2M_INFO_IND_T& info) {
    char executed[sizeof "\"EXEC: /65535/65535/65535/65535\""];
    const char* text = "\"UNK\"";
    int value = M2MB_LWM2M_INFO_IND;
    if (info.payload != nullptr && info.type == M2MB_LWM2M_INFO_EXECUTED) {
        const auto& uri = as<m2mb_lwm2m_uri>(info.payload);
        std::snprintf(executed, sizeof executed, "\"EXEC: /%d/%d/%d/%d\"", uri.object, uri.instance,
                      uri.resource, uri.resource_instance);
        text = executed;
        value = 0;
    } else if (info.payload != nullptr && info.type <= M2MB_LWM2M_INFO_DEVICE_REBOOT) {
        text = info.type == M2MB_LWM2M_INFO_FOTA_REBOOT ? "\"FOTA REBOOT\"" : "\"DEVICE REBOOT\"";
        value = as<std::int32_t>(info.payload);
    }
    TRACE(LOG, "#LWM2MINFO: \"GEN\",%s,%d", text, value);
    announce(ATLWM2M_INFO, text);
}

void on_server(const M2MB_LWM2M_SRV_INFO_IND_T& server) {
    TRACE(LOG, "#LWM2MINFO: \"SRV\",\"%s\",%d",
          server.state < std::size(kServerTexts) ? kServerTexts[server.state] : "UNK",
          server.short_server_id);
}

void lwm2mCbk(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    TRACE(WARNING, "lwm2mCbk %d", int(event));
    if (record == nullptr) {
        TRACE(ERROR, "resp_struct NULL");
    } else if (event <= M2MB_LWM2M_ACK_RES) {
        const auto& answer = as<M2MB_LWM2M_STATE_RES_T>(record);
        TRACE(LOG,
              event == M2MB_LWM2M_ENABLE_RES ? "LWM2M Async Event ENABLE Response %d,%d"
                                             : "LWM2M Async Event ACK Response %d,%d",
              answer.result, answer.state);
    } else if (event == M2MB_LWM2M_SET_RES) {
        TRACE(LOG, "#LWM2MSET res=%d", as<M2MB_LWM2M_SET_RES_T>(record).result);
    } else if (event == M2MB_LWM2M_RING_IND) {
        on_ring(as<M2MB_LWM2M_RING_IND_T>(record));
    } else if (event == M2MB_LWM2M_SESSION_END_IND) {
        on_end(as<M2MB_LWM2M_SESSION_END_IND_T>(record));
    } else if (event == M2MB_LWM2M_INFO_IND) {
        on_info(as<M2MB_LWM2M_INFO_IND_T>(record));
    } else if (event == M2MB_LWM2M_SRV_INFO_IND) {
        on_server(as<M2MB_LWM2M_SRV_INFO_IND_T>(record));
    }
}

void run_agents(void*) {
    lwm2m::register_key_store();
    lwm2m_m2m_main();
}

void start_task() {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    M2MB_OS_RESULT_E error = m2mb_os_taskSetAttrItem(
        &attr, 8, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_NAME,
        M2MB_OS_TASK_SEL_CMD_USER_DATA, M2MB_OS_TASK_SEL_CMD_STACK, M2MB_OS_TASK_SEL_CMD_STACK_SIZE,
        M2MB_OS_TASK_SEL_CMD_PRIORITY, M2MB_OS_TASK_SEL_CMD_THRESHOLD,
        M2MB_OS_TASK_SEL_CMD_AUTO_START, nullptr, "lwm2m", "lwm2m", g.stack, sizeof g.stack,
        kPriority, kPriority, 1);
    if (error != M2MB_OS_SUCCESS) {
        TRACE(DEBUG, "LWM2M not started ATTR error:%d", int(error));
    } else if ((error = m2mb_os_taskCreate(&g.task, &attr, run_agents, nullptr)) !=
               M2MB_OS_SUCCESS) {
        TRACE(DEBUG, "LWM2M not started INIT error:%d", int(error));
    } else {
        TRACE(DEBUG, "LWM2M INIT SUCCESS");
        return;
    }
    if (attr != nullptr) m2mb_os_taskSetAttrItem(&attr, 1, M2MB_OS_TASK_SEL_CMD_DEL_ATTR, nullptr);
}

}  // namespace

void m2m_main::start_agent() {
    start_task();
    if (m2mb_lwm2m_init(&g.handle, lwm2mCbk, nullptr) == m2mb::kDone) {
        TRACE(LOG, "m2mb_lwm2m_init succeeded");
    }
}

void m2m_main::resume_agent_after_update(std::uint32_t seconds) {
    if (seconds != kResumeSecond ||
        brant_lwm2m_utils_file_exists(lwm2m::kUpdateSuccessMarker) != 0 ||
        brant_lwm2m_utils_file_exists(lwm2m::kOwnUpdateMarker) != 0) {
        return;
    }
    TRACE(LOG, "FOTA_LWM2M: Enable BRN LWM2M AGENT");
    lwm2m_sms_activate_pdp();
}
