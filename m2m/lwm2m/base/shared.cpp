/*
 * Keeps one block of network, SMS, system and power-saving values that the agents share, and hands
 * them out by copy through getters and setters. A call checks its index or pointer, then reads or
 * writes under the mutex of its service, and a failure is traced. The switches at the end and the
 * operator's agent are written under the mutex of the task table instead. initCommonDetailsMutex
 * makes the service mutexes, so it comes before the getters and setters; reset_shared_block
 * restores the default values but leaves the mutexes alone.
 */
#include "m2m/lwm2m/base/shared.h"

#include <cstring>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/trace.h"

TRACE_SOURCE("lwm2m_shared_data", TC_LWM2M);

using namespace lwm2m;

namespace {

// The values index g_mutexes, kMutexNames and last_result, and initCommonDetailsMutex takes them
// as plain numbers, so the order here must match the order of the names. kServices is the count
// and stays last.
enum Service { kNet, kSms, kSys, kPsm, kServices };

constexpr struct {
    const char *name, *user_name;
} kMutexNames[kServices] = {
    {"myMtxNetObjInit", "myUserMtxNetObjInit"},
    {"myMtxSmsObjInit", "myUserSmsNetObjInit"},
    {"myMtxSysObjInit", "myUserSysNetObjInit"},
    {"myMtxPsmObjInit", "myUserPsmNetObjInit"},
};
// Highest mode that the setter accepts: 4 is stored, 5 is refused.
constexpr std::uint8_t kLastMode = 4;

// These lie outside g, so a reset of the block does not lose the handles and a second
// initialization finds them again.
M2MB_OS_MTX_T* g_mutexes[kServices];

// Setters write the fields up to psm under the mutex of their service, the last three under that
// of the task table. The initializers are also the values after a reset.
struct {
    int last_result[kServices] = {};
    std::int32_t net_data[kNetDataCount] = {};
    std::uint8_t edrx[kAccessTechnologies] = {};
    std::uint8_t edrx_flag[kAccessTechnologies] = {};
    char sca[kScaSize] = "";
    OperatingMode mode = {};
    std::uint32_t psm[kPsmParameters] = {};

    AgentId operator_agent = kAgentUnset;
    bool sends_urcs = false;
    bool is_registered = true;
} g;

// Runs `step` under the service's mutex. A failure of the mutex is traced in the caller's name.
template <typename Step>
int locked(Service service, const char* caller, Step step,
           std::source_location at = std::source_location::current()) {
    // The default of `at` is the place that calls locked. For load and store that place lies
    // inside them, so the name of the outer function has to come separately in `caller`.
    Guard guard(g_mutexes[service], at);
    if (!guard) {
        AGENT_TRACE(ERROR, "%s failed to get mutex", caller);
        return kFailed;
    }
    // If the release after this fails, the caller gets kFailed although the step is done: a stored
    // value stays stored, and a getter's output is already filled.
    step();
    if (guard.release()) return 0;
    AGENT_TRACE(ERROR, "%s failed to release mutex", caller);
    return kFailed;
}

// `format` begins with the task's index.
template <typename... More>
int refuse(const char* format, Task task, More... more) {
    // A task without a record is traced with the index kTaskRecords, one past the last real one.
    AGENT_TRACE(ERROR, format, peek_task_index(task), more...);
    return kFailed;
}

// `failure` is for `refuse`, here and in the next.
template <typename T>
int load(Service service, const char* caller, const T& field, T* out, const char* failure,
         Task task) {
    // A null out fails before the mutex is taken. The field comes by reference and is copied only
    // inside the step; passing it by value would read it outside the lock.
    const bool is_done = out != nullptr && locked(service, caller, [&] { *out = field; }) == 0;
    return is_done ? 0 : refuse(failure, task);
}

// Only the assignment happens here, so range checks belong to the callers and must come first.
template <typename T>
int store(Service service, const char* caller, T& field, T value, const char* failure, Task task) {
    return locked(service, caller, [&] { field = value; }) == 0 ? 0 : refuse(failure, task);
}

bool is_below(int index, int count) { return index >= 0 && index < count; }

}  // namespace

// Takes no mutex, so it belongs to the initialization, before other tasks use the block.
void lwm2m::reset_shared_block() { g = {}; }

AgentId lwm2m::operator_agent() { return g.operator_agent; }

int initCommonDetailsMutex(int index) {
    if (!is_below(index, kServices)) return kBadArgument;
    M2MB_OS_MTX_T*& mutex = g_mutexes[index];
    // An existing mutex is kept, so repeated initialization neither leaks the old handle nor swaps
    // a mutex that a task may hold.
    if (mutex == nullptr) {
        mutex = make_named_mutex(kMutexNames[index].name, kMutexNames[index].user_name);
    }
    AGENT_TRACE(DEBUG, "initCommonDetailsMutex. Handle %x.", word(mutex));
    return mutex != nullptr ? 0 : kFailed;
}

// ---- Network

int getTaskLwm2mNetHandleEdrx(Task task, int technology, std::uint8_t* value, std::uint8_t* flag) {
    if (!is_below(technology, kAccessTechnologies) || value == nullptr || flag == nullptr) {
        return refuse("getTaskLwm2mNetHandleEdrx update fails: taskIndex %d acc_tech %d", task,
                      technology);
    }
    // Both bytes are copied in one step, so they come from the same state of the block.
    return locked(kNet, __func__, [&] {
        *value = g.edrx[technology];
        *flag = g.edrx_flag[technology];
    });
}

int setTaskLwm2mNetHandleEdrx(Task task, int technology, std::uint8_t value, std::uint8_t flag) {
    if (!is_below(technology, kAccessTechnologies)) {
        return refuse("setTaskLwm2mNetHandleEdrx fails: taskIndex %d acc_tech %d", task,
                      technology);
    }
    // With value 5 and flag 2, edrx takes the 5, edrx_flag keeps its old content and the call
    // returns kFailed, even when the mutex worked.
    const int result = locked(kNet, __func__, [&] {
        g.edrx[technology] = value;
        if (flag <= 1) g.edrx_flag[technology] = flag;
    });
    return flag <= 1 ? result : kFailed;
}

int getTaskLwm2mNetHandleData(Task task, int index, std::int32_t* out) {
    if (!is_below(index, kNetDataCount) || out == nullptr) {
        return refuse("NetData get fails: taskIndex %d netDataIndex %d", task, index);
    }
    return locked(kNet, __func__, [&] { *out = g.net_data[index]; });
}

int setTaskLwm2mNetHandleData(Task task, int index, std::int32_t value) {
    if (!is_below(index, kNetDataCount)) {
        return refuse("NetData set fails: taskIndex %d netDataIndex %d", task, index);
    }
    return locked(kNet, __func__, [&] { g.net_data[index] = value; });
}

int getTaskLwm2mNetHandleLastResult(Task task, int* out) {
    return load(kNet, __func__, g.last_result[kNet], out,
                "NetData get Last Res fails: taskIndex %d", task);
}

int setTaskLwm2mNetHandleLastResult(Task task, int result) {
    return store(kNet, __func__, g.last_result[kNet], result,
                 "NetData set Last Res fails: taskIndex %d", task);
}

// ---- SMS

int getTaskLwm2mSmsHandleSca(Task task, char (&out)[kScaSize]) {
    // The array reference fixes the size at kScaSize and the setter stores only what fits, so the
    // copy stays in bounds. An address that was not set reads as an empty string with result 0.
    if (locked(kSms, __func__, [&] { std::strcpy(out, g.sca); }) == 0) return 0;
    return refuse("SMS sca update fails to get: taskIndex %d", task);
}

int setTaskLwm2mSmsHandleSca(Task task, const char* address) {
    // The length excludes the terminator: 21 characters and the zero fill the 22 bytes, while 22
    // characters are refused. Null is tested first because strlen must not see it.
    const bool fits = address != nullptr && std::strlen(address) < kScaSize;
    if (fits && locked(kSms, __func__, [&] { std::strcpy(g.sca, address); }) == 0) return 0;
    return refuse("SMS sca update fails to set: taskIndex %d", task);
}

int getTaskLwm2mSmsHandleLastResult(Task task, int* out) {
    return load(kSms, __func__, g.last_result[kSms], out,
                "SmsData get Last Res fails: taskIndex %d", task);
}

int setTaskLwm2mSmsHandleLastResult(Task task, int result) {
    return store(kSms, __func__, g.last_result[kSms], result,
                 "SmsData set Last Res fails: taskIndex %d", task);
}

// ---- System

int getTaskLwm2mSysHandleOperatingMode(Task task, OperatingMode* out) {
    return load(kSys, __func__, g.mode, out, "SYS operating mode update fails to get: taskIndex %d",
                task);
}

int setTaskLwm2mSysHandleOperatingMode(Task task, OperatingMode mode) {
    constexpr char kFailure[] = "SYS operating mode update fails to set: taskIndex %d";
    // Only the mode has a range here; persistent is stored as it comes.
    if (mode.mode > kLastMode) return refuse(kFailure, task);
    return store(kSys, __func__, g.mode, mode, kFailure, task);
}

int getTaskLwm2mSysHandleLastResult(Task task, int* out) {
    return load(kSys, __func__, g.last_result[kSys], out,
                "SysData get Last Res fails: taskIndex %d", task);
}

int setTaskLwm2mSysHandleLastResult(Task task, int result) {
    return store(kSys, __func__, g.last_result[kSys], result,
                 "SysData set Last Res fails: taskIndex %d", task);
}

// ---- Power saving

int getTaskLwm2mPSMHandleConfParam(Task task, int parameter, std::uint32_t* out) {
    // Checked before load, since binding a reference to g.psm[parameter] already needs a valid
    // index. A bad parameter gives kBadArgument, a failed mutex kFailed.
    if (!is_below(parameter, kPsmParameters)) {
        AGENT_TRACE(ERROR, "getTaskLwm2mPSMHandleConfParam got invalid confParam");
        return kBadArgument;
    }
    return load(kPsm, __func__, g.psm[parameter], out,
                "PSM conf param update fails to get: taskIndex %d", task);
}

int setTaskLwm2mPSMHandleConfParam(Task task, int parameter, std::uint32_t value) {
    if (!is_below(parameter, kPsmParameters)) {
        AGENT_TRACE(ERROR, "setTaskLwm2mPSMHandleConfParam got invalid confParam");
        return kBadArgument;
    }
    // The two timers take any 32-bit value; only the switch is limited.
    if (parameter == kPsmEnabled && value > 1) {
        AGENT_TRACE(ERROR, "setTaskLwm2mPSMHandleConfParam got invalid confParamValue");
        return kBadArgument;
    }
    return store(kPsm, __func__, g.psm[parameter], value,
                 "PSM conf param update fails to set: taskIndex %d", task);
}

int getTaskLwm2mPSMHandleLastResult(Task task, int* out) {
    return load(kPsm, __func__, g.last_result[kPsm], out,
                "PsmData get Last Res fails: taskIndex %d", task);
}

int setTaskLwm2mPSMHandleLastResult(Task task, int result) {
    return store(kPsm, __func__, g.last_result[kPsm], result,
                 "PsmData set Last Res fails: taskIndex %d", task);
}

// ---- Under the mutex of the task table

bool brant_lwm2m_urc_get_forced() {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard || !g.sends_urcs) return false;
    // A task without settings counts as `kForBrant`, as for `..._get_operator_profile`.
    Record* record = peek_record(nullptr);
    // Through serving_record, a task that merely shares the agent id of a live one is judged by
    // that one's client.
    const auto* client = record != nullptr ? serving_record(*record).client : nullptr;
    return client == nullptr || client->config == nullptr ||
           client->config->customization == kForBrant;
}

int brant_lwm2m_urc_set_forced(bool is_on) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return kFailed;
    AGENT_TRACE(LOG, "Changing value to [%d]", is_on);
    g.sends_urcs = is_on;
    return 0;
}

bool brant_lwm2m_get_network_ready() {
    const Guard guard(brant_lwm2m_task_table_mutex());
    return !guard || g.is_registered;
}

int brant_lwm2m_set_net_registered(bool is_registered) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return kFailed;
    // Only a change is traced, but the value is written either way.
    if (g.is_registered != is_registered) {
        AGENT_TRACE(LOG, "Changing net registered status to %d", is_registered);
    }
    g.is_registered = is_registered;
    return 0;
}

int brant_lwm2m_set_operator_agent(const char* name) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return kFailed;
    // Null counts as an unknown name, and the call still returns 0 for both.
    g.operator_agent = brant_lwm2m_agent_of_name(name);
    return 0;
}

// Reads the id without the mutex. The text is a constant, so the caller must not free it.
const char* brant_lwm2m_operator_agent_name() { return brant_lwm2m_agent_name(g.operator_agent); }
