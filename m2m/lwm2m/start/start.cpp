#include "m2m/lwm2m/start/start.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/services/time/time.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/coap/coap.h"
#include "m2m/lwm2m/server/server.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/sms/sms.h"
#include "m2m/lwm2m/start/task.h"
#include "m2m/m2mb/nv/nv.h"
#include "m2m/m2mb/os/system.h"

TRACE_SOURCE("lwm2m_main", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr char kFolder[] = "lwm2m";
constexpr char kNoAgentsFile[] = "lwm2m_dont_start";
constexpr char kAttFlagFile[] = "att_ag_flag";

constexpr std::uint32_t kStackSize = 0x10000, kPriority = 220;
constexpr std::uint32_t kNvAnswered = 1;  // in `nv_events`
constexpr std::uint32_t kNvAnswerMs = 30'000;
constexpr std::uint32_t kStopPollMs = 5000;
constexpr int kQuietStopPolls = 100;

struct {
    char operator_name[4] = "";
    bool has_operator_name = false;  // the modem has told it; it may be empty
    char own_ini[80] = "";
    char operator_ini[80] = "";
    Task own_task = nullptr;
    Task operator_task = nullptr;
    M2MB_OS_EV_T* nv_events = nullptr;
} g;

bool exists(const char* path) { return brant_lwm2m_utils_file_exists(path) == 0; }

bool lwm2m_m2m_skip_file_exists(const char* name) {
    if (!exists(name)) return false;
    AGENT_TRACE(LOG, "LWM2M Skip file exists...");
    return true;
}

// Only a wake-up from power saving goes on where the agent was.
void forget_enabled_state() {
    if (!exists(kEnabledFile)) return;
    if (is_power_saving_on().value_or(true)) {
        AGENT_TRACE(LOG, "File lwm2m_enabled not removed: PSM is enabled...");
    } else if (brant_lwm2m_utils_files_removeFileFromEfs(kEnabledFile) == 0) {
        AGENT_TRACE(LOG, "PSM disabled, brant_lwm2m_utils_files_removeFileFromEfs Success");
    } else {
        AGENT_TRACE(ERROR, " PSM disabled, brant_lwm2m_utils_files_removeFileFromEfs Error");
    }
}

// ---- The operator's name

void take_operator_name(const M2MB_NV_READ_T* read) {
    if (read == nullptr) {
        AGENT_TRACE(ERROR, "NV READ ERROR: null pData");
        return;
    }
    AGENT_TRACE(LOG, "NV read result %d (len=%d)", read->success, int(read->size));
    if (read->success != 1 || read->buffer == nullptr) {
        AGENT_TRACE(ERROR, "NV READ ERROR: wrong pData (%d %d %d)", read->success != 1,
                    read->buffer == nullptr, int(read->size));
        return;
    }
    std::memcpy(g.operator_name, read->buffer,
                std::min<std::size_t>(read->size, sizeof g.operator_name - 1));
    g.has_operator_name = true;
    AGENT_TRACE(LOG, "NV READ: value=%s", g.operator_name);
}

void nv_ind_cb(M2MB_NV_T*, std::uint32_t event, std::uint32_t, const void* record, void*) {
    if (event == M2MB_NV_READ) {
        take_operator_name(static_cast<const M2MB_NV_READ_T*>(record));
        brant_lwm2m_ev_set(g.nv_events, kNvAnswered);
    } else if (event == M2MB_NV_WRITTEN && record != nullptr) {
        AGENT_TRACE(LOG, "NV write result %d",
                    static_cast<const M2MB_NV_WRITTEN_T*>(record)->success);
    } else {
        AGENT_TRACE(ERROR, "nv_ind_cb wrong nv event");
    }
}

bool ask_operator_name() {
    M2MB_NV_T* nv = nullptr;
    if (m2mb_nv_init(&nv, nv_ind_cb, nullptr) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "Cannot init NV item");
        return false;
    }
    const std::uint32_t size = m2mb_nv_get_size(nv, M2MB_NV_OPERATOR);
    const m2mb::Ptr<void> buffer(m2mb_os_calloc(size));
    brant_lwm2m_ev_clear(g.nv_events, kNvAnswered);  // the last handle's end may have set it
    if (buffer != nullptr &&
        m2mb_nv_read(nv, M2MB_NV_OPERATOR, size, buffer.get()) == m2mb::kDone) {
        AGENT_TRACE(LOG, "Wait for the NV callback...");
        std::uint32_t bits = 0;
        brant_lwm2m_ev_wait(g.nv_events, kNvAnswered, &bits, kNvAnswerMs);
    } else {
        AGENT_TRACE(ERROR, "Cannot read NV item...");
    }
    m2mb_nv_release(nv);  // no answer comes after this
    return g.has_operator_name;
}

void read_operator_name() {
    if (brant_lwm2m_utils_os_ev_init(&g.nv_events) != 0) return;
    patiently(kModemPatienceMs, ask_operator_name);
    brant_lwm2m_utils_os_ev_deinit(std::exchange(g.nv_events, nullptr));
}

// ---- The agents

bool may_operator_start() {
    if (!exists(g.operator_ini)) return false;
    if (brant_lwm2m_agent_of_name(g.operator_name) != kAgentAtt || exists(kAttFlagFile))
        return true;
    AGENT_TRACE(LOG, "\"att_ag_flag\" file check: special ATT agent skip!");
    return false;
}

// False: none starts in this life.
bool start_agents() {
    if (lwm2m_m2m_skip_file_exists(kNoAgentsFile)) {
        AGENT_TRACE(LOG, "Any lwm2m agent is being skipped by AT command!");
        return false;
    }
    const bool has_own = exists(g.own_ini), has_operators = may_operator_start();
    if (!has_own && !has_operators) {
        AGENT_TRACE(LOG, "INI file DOESN'T exist. Bye bye LWM2M...");
        return false;
    }
    AGENT_TRACE(LOG, "INI file exists: go on!");
    time_init();
    register_coap_transport();
    register_server_steps();
    register_state_machine();
    AGENT_TRACE(LOG, "Creating tasks!");
    if (has_own) {
        lwm2m_m2m_create_agent_task(g.own_ini, brant_lwm2m_agent_name(kAgentBrn), &g.own_task);
    }
    if (has_operators) {
        lwm2m_m2m_create_agent_task(g.operator_ini, g.operator_name, &g.operator_task);
    }
    return true;
}

}  // namespace

std::optional<bool> lwm2m::is_power_saving_on() {
    constexpr std::uint64_t kLimitMs = 60'000;
    std::uint8_t is_on = 0;
    const bool is_known = patiently(kLimitMs, [&] {
        if (brant_lwm2m_utils_psm_get_psm_enabled(&is_on) == 0) return true;
        AGENT_TRACE(ERROR, "Unable to get PSM mode");
        return false;
    });
    return is_known ? std::optional(is_on != 0) : std::nullopt;
}

void lwm2m_m2m_main() {
    AGENT_TRACE(LOG, "Task synchronized");
    AGENT_TRACE(LOG, "lwm2m main started...");
    brant_lwm2m_task_mutexes_init();
    forget_enabled_state();
    read_operator_name();
    brant_lwm2m_set_operator_agent(g.operator_name);
    brant_lwm2m_utils_set_root_mode(true);
    std::snprintf(g.own_ini, sizeof g.own_ini, "%s/BRN/lwm2m_BRN.ini", kFolder);
    std::snprintf(g.operator_ini, sizeof g.operator_ini, "%s/%s/lwm2m_%s.ini", kFolder,
                  g.operator_name, g.operator_name);
    brant_lwm2m_utils_check_fw_updated(brant_lwm2m_utils_get_root_mode(), g.operator_name);
    if (lwm2m_sms_manager_init(g.own_ini) != 0)
        AGENT_TRACE(ERROR, "lwm2m_sms_manager_init failed!");
    brant_lwm2m_reset_task(nullptr);  // the table is for those that stay
    if (start_agents()) return;
    os::heap_reserve = os::kHeapReserve;
    lwm2m_sms_take_unread();  // an update needs no agent
}

void lwm2m_m2m_create_agent_task(const char* ini_path, const char* name, Task* out) {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    // The task is resumed below: its first step asks for its name and its directory.
    const bool has_attributes =
        m2mb_os_taskSetAttrItem(&attr, 7, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR,
                                M2MB_OS_TASK_SEL_CMD_NAME, M2MB_OS_TASK_SEL_CMD_USER_DATA,
                                M2MB_OS_TASK_SEL_CMD_STACK_SIZE, M2MB_OS_TASK_SEL_CMD_PRIORITY,
                                M2MB_OS_TASK_SEL_CMD_THRESHOLD, M2MB_OS_TASK_SEL_CMD_AUTO_START,
                                nullptr, name, name, kStackSize, kPriority, kPriority,
                                0) == M2MB_OS_SUCCESS;
    Task task = nullptr;
    if (!has_attributes || m2mb_os_taskCreate(&task, &attr, brant_lwm2m_main_task,
                                              const_cast<char*>(ini_path)) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR,
                    has_attributes ? "Error Creating tasks. Agent%s!"
                                   : "Error Creating tasks attributes. Agent%s!",
                    name);
        if (attr != nullptr)
            m2mb_os_taskSetAttrItem(&attr, 1, M2MB_OS_TASK_SEL_CMD_DEL_ATTR, nullptr);
        return;
    }
    *out = task;
    setTaskLwm2mAgentIdByName(task, name);
    brant_lwm2m_create_dir(task, brant_lwm2m_utils_is_dir(kFolder) == 0);
    AGENT_TRACE(LOG, "Created tasks Agent%s with handle %x", name, word(task));
    m2mb_os_taskResume(task);
}

int lwm2m_m2m_stop_agent_task(Task task) {
    if (task == nullptr) return 0;
    AGENT_TRACE(LOG, "Required Stop for Task %x", word(task));
    setTaskLwm2mRequiredAction(task, kTerminate);
    brant_lwm2m_signal_all_tasks(kWakeForRequest);  // it may be waiting for its enable
    for (int poll = 1;; ++poll) {
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kStopPollMs));
        std::uint32_t state = M2MB_OS_TASK_READY;
        m2mb_os_taskGetItem(task, M2MB_OS_TASK_SEL_CMD_STATE, &state, 0);
        if (state == M2MB_OS_TASK_COMPLETED || state == M2MB_OS_TASK_TERMINATED) break;
        if (poll > kQuietStopPolls) {
            AGENT_TRACE(ERROR, "Error: task %x required to stop, but status is %d!", word(task),
                        int(state));
        }
    }
    const M2MB_OS_RESULT_E error = m2mb_os_taskDelete(task);
    if (error != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "Error deleting task %d!", int(error));
        return kFailed;
    }
    AGENT_TRACE(LOG, "Deleted task %x!", word(task));
    return 0;
}
