#include "m2m/m2mb/power/power.h"

#include <cstring>

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_power", TC_POWER);

struct M2MB_POWER_T {
    M2MB_POWER_CALLBACK callback;
    void* user_data;
};

namespace {

enum class State { kRunning, kShuttingDown, kRebooting };

struct {
    m2mb::StaticMutex mutex;
    M2MB_LIST_T* handles;
    State state;  // does not go back
} g;

M2MB_LIST_OPS_T g_by_content = {
    .compare = [](const void* a, const void* b) { return std::memcmp(a, b, sizeof(M2MB_POWER_T)); },
    .free = nullptr,
};

struct Mode {
    const char* wrong_handle;
    const char* wrong_status;
    const char* action;
    State state;
    void (*request)();
};
constexpr Mode kModes[] = {
    {"No Reboot - Wrong handle", "No Reboot - Wrong status", "Rebooting the system",
     State::kRebooting, sys_m_request_reset},
    {"No Shutdown - Wrong handle", "No Shutdown - Wrong status", "Shutting down the system",
     State::kShuttingDown, sys_m_request_shutdown},
};

}  // namespace

int m2mb_power_init(M2MB_POWER_T** out, M2MB_POWER_CALLBACK callback, void* user_data) {
    if (out == nullptr || *out != nullptr) {
        TRACE(FATAL, "Pwr_Fatal: %s", "Bad argument");
        return m2mb::kInvalid;
    }
    auto handle = m2mb::make<M2MB_POWER_T>();
    if (handle == nullptr) {
        TRACE(ERROR, "Pwr_Err: %s", "No memory available");
        return m2mb::kFailed;
    }
    *handle = {callback, user_data};

    const ::Lock lock(g.mutex);
    const bool is_first = g.handles == nullptr;
    if (m2mb_AddHandleIntoList(&g.handles, &g_by_content, handle.get()) != 1) {
        TRACE(ERROR, "Pwr_Err: %s", "Impossible to add handle to the list");
        TRACE(LOG, "Pwr_Log: %s", "Free handle");
        return 0;
    }
    if (is_first) TRACE(LOG, "Pwr_Log: %s", "Success Power Init");
    TRACE(LOG, "Pwr_Log: %s", "SUCCESS - new handle added in list");
    *out = handle.release();
    TRACE(LOG, "Pwr_Log: 0x%x", reinterpret_cast<unsigned>(*out));
    return 1;
}

int m2mb_power_deinit(M2MB_POWER_T* handle) {
    TRACE(LOG, "Pwr_Log: %s", "Deinit handle");
    const ::Lock lock(g.mutex);
    if (m2mb_DeleteHandleFromList(g.handles, m2mb_getIndexHandleList(g.handles, handle)) < 0) {
        return m2mb::kFailed;
    }
    if (m2mb_DestroyEmptyList(&g.handles) == 0) TRACE(LOG, "Pwr_Log: %s", "Free Main handle");
    return m2mb::kDone;
}

int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode) {
    if (mode > M2MB_POWER_SHUTDOWN) return M2MB_POWER_NO_SUCH_MODE;
    const Mode& wanted = kModes[mode];
    const ::Lock lock(g.mutex);
    if (m2mb_getIndexHandleList(g.handles, handle) < 0) {
        TRACE(ERROR, "Pwr_Err: %s", wanted.wrong_handle);
        return m2mb::kFailed;
    }
    if (g.state != State::kRunning) {
        TRACE(ERROR, "Pwr_Err: %s", wanted.wrong_status);
        return m2mb::kFailed;
    }
    g.state = wanted.state;
    TRACE(LOG, "Pwr_Log: %s", wanted.action);
    wanted.request();
    return 1;
}

int m2mb_power_reboot(M2MB_POWER_T*) {
    sys_m_request_reset();
    return m2mb::kDone;
}

int m2mb_power_get_pon_reason(M2MB_POWER_T*, std::uint8_t (*out)[4]) {
    constexpr std::uint32_t kBits[] = {1 << 2, 1 << 6, 1 << 0, 1 << 1 | 1 << 3 | 1 << 4 | 1 << 5};
    std::uint32_t reason;
    if (out == nullptr || sys_m_get_pon_reason(&reason) != 0) return m2mb::kFailed;
    for (int i = 0; i < 4; ++i) (*out)[i] = (reason & kBits[i]) != 0;
    return m2mb::kDone;
}
