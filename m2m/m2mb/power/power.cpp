#include "m2m/m2mb/power/power.h"

#include <cstring>

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"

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

int error(std::uint32_t line, const char* text, int result) {
    m2mb_trace_printf("m2mb_power", line, TC_POWER, M2MB_TRACE_ERROR, "Pwr_Err: %s", text);
    return result;
}

void log(std::uint32_t line, const char* text) {
    m2mb_trace_printf("m2mb_power", line, TC_POWER, M2MB_TRACE_LOG, "Pwr_Log: %s", text);
}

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
        m2mb_trace_printf("m2mb_power", __LINE__, TC_POWER, M2MB_TRACE_FATAL, "Pwr_Fatal: %s",
                          "Bad argument");
        return -1;
    }
    auto handle = m2mb::make<M2MB_POWER_T>();
    if (handle == nullptr) return error(__LINE__, "No memory available", 0);
    *handle = {callback, user_data};

    const ::Lock lock(g.mutex);
    const bool is_first = g.handles == nullptr;
    if (m2mb_AddHandleIntoList(&g.handles, &g_by_content, handle.get()) != 1) {
        error(__LINE__, "Impossible to add handle to the list", 0);
        log(__LINE__, "Free handle");
        return 0;
    }
    if (is_first) log(__LINE__, "Success Power Init");
    log(__LINE__, "SUCCESS - new handle added in list");
    *out = handle.release();
    m2mb_trace_printf("m2mb_power", __LINE__, TC_POWER, M2MB_TRACE_LOG, "Pwr_Log: 0x%x",
                      reinterpret_cast<unsigned>(*out));
    return 1;
}

int m2mb_power_deinit(M2MB_POWER_T* handle) {
    log(__LINE__, "Deinit handle");
    const ::Lock lock(g.mutex);
    if (m2mb_DeleteHandleFromList(g.handles, m2mb_getIndexHandleList(g.handles, handle)) < 0) {
        return 0;
    }
    if (m2mb_DestroyEmptyList(&g.handles) == 0) log(__LINE__, "Free Main handle");
    return 1;
}

int m2mb_power_turn_off(M2MB_POWER_T* handle, std::uint8_t mode) {
    constexpr int kNoSuchMode = 255;
    if (mode > M2MB_POWER_SHUTDOWN) return kNoSuchMode;
    const Mode& wanted = kModes[mode];
    const ::Lock lock(g.mutex);
    if (m2mb_getIndexHandleList(g.handles, handle) < 0) {
        return error(__LINE__, wanted.wrong_handle, 0);
    }
    if (g.state != State::kRunning) return error(__LINE__, wanted.wrong_status, 0);
    g.state = wanted.state;
    log(__LINE__, wanted.action);
    wanted.request();
    return 1;
}

int m2mb_power_reboot(M2MB_POWER_T*) {
    sys_m_request_reset();
    return 1;
}

int m2mb_power_get_pon_reason(M2MB_POWER_T*, std::uint8_t (*out)[4]) {
    constexpr std::uint32_t kBits[] = {1 << 2, 1 << 6, 1 << 0, 1 << 1 | 1 << 3 | 1 << 4 | 1 << 5};
    std::uint32_t reason;
    if (out == nullptr || sys_m_get_pon_reason(&reason) != 0) return 0;
    for (int i = 0; i < 4; ++i) (*out)[i] = (reason & kBits[i]) != 0;
    return 1;
}
