#include "m2m/lwm2m/base/locks.h"

#include <cstdio>

#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_locks", TC_LWM2M);

using namespace lwm2m;

namespace {

enum Mutex { kDtls, kCommon, kCoap, kTaskTable, kConnConfig, kConnStat, kMutexes };

constexpr struct {
    const char *name, *user_name;
} kNames[kMutexes] = {
    {"myMtxDtls", "myUserMtxDtls"},
    {"myMtxAgentObjInit", "myUserMtxAgentObjInit"},
    {"myMtxCoapInit", "myUserMtxCoapInit"},
    {"myMtxAppConfig", "myUserMtxAppConfig"},
    {"myMtxConnConfig", "myUserMtxConnConfig"},
    {"myMtxConnStat", "myMtxConnStat"},
};

struct {
    M2MB_OS_MTX_T* mutexes[kMutexes];
    int groups_made;
} g;

int result_of(M2MB_OS_RESULT_E result) { return result == M2MB_OS_SUCCESS ? 0 : kFailed; }

}  // namespace

M2MB_OS_MTX_T* lwm2m::make_named_mutex(const char* name, const char* user_name) {
    M2MB_OS_MTX_ATTR_T* attr = nullptr;
    M2MB_OS_MTX_T* mutex = nullptr;
    if (m2mb_os_mtx_setAttrItem(&attr, 4, M2MB_OS_MTX_SEL_CMD_CREATE_ATTR, M2MB_OS_MTX_SEL_CMD_NAME,
                                M2MB_OS_MTX_SEL_CMD_USER_DATA, M2MB_OS_MTX_SEL_CMD_INHERIT, nullptr,
                                name, user_name, 1) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "Error occurs setting %s mutex attributes.", name);
    } else if (m2mb_os_mtx_init(&mutex, &attr) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "Error occurs initializing %s mutex", name);
    }
    if (attr != nullptr) m2mb_os_mtx_setAttrItem(&attr, 1, M2MB_OS_MTX_SEL_CMD_DEL_ATTR, nullptr);
    return mutex;
}

int brant_lwm2m_mutexes_init() {
    int result = 0;
    for (int index = 0; index < kMutexes; ++index) {
        M2MB_OS_MTX_T*& mutex = g.mutexes[index];
        if (mutex == nullptr) mutex = make_named_mutex(kNames[index].name, kNames[index].user_name);
        if (mutex == nullptr) result = kFailed;
        AGENT_TRACE(DEBUG, "%s. Handle %x.", kNames[index].name, word(mutex));
    }
    return result;
}

M2MB_OS_MTX_T* brant_lwm2m_dtls_mutex() { return g.mutexes[kDtls]; }
M2MB_OS_MTX_T* brant_lwm2m_common_mutex() { return g.mutexes[kCommon]; }
M2MB_OS_MTX_T* brant_lwm2m_coap_mutex() { return g.mutexes[kCoap]; }
M2MB_OS_MTX_T* brant_lwm2m_task_table_mutex() { return g.mutexes[kTaskTable]; }
M2MB_OS_MTX_T* brant_lwm2m_conn_config_mutex() { return g.mutexes[kConnConfig]; }
M2MB_OS_MTX_T* brant_lwm2m_conn_stat_mutex() { return g.mutexes[kConnStat]; }

int brant_lwm2m_mtx_lock(const char* source, std::uint32_t line, M2MB_OS_MTX_T* mutex) {
    if (mutex == nullptr) {
        brant_lwm2m_debug_print(source, line, TC_LWM2M, M2MB_TRACE_ERROR,
                                "Error acquiring mutex. INVALID ARG");
        return kFailed;
    }
    const M2MB_OS_RESULT_E result = m2mb_os_mtx_lock(mutex, M2MB_OS_WAIT_FOREVER);
    if (result != M2MB_OS_SUCCESS) {
        brant_lwm2m_debug_print(source, line, TC_LWM2M, M2MB_TRACE_ERROR,
                                "Error acquiring mutex %X. ERR %d ", word(mutex), result);
    }
    return result_of(result);
}

int brant_lwm2m_mtx_unlock(const char* source, std::uint32_t line, M2MB_OS_MTX_T* mutex) {
    if (mutex == nullptr) {
        brant_lwm2m_debug_print(source, line, TC_LWM2M, M2MB_TRACE_ERROR,
                                "Error releasing mutex. INVALID ARG. ");
        return kFailed;
    }
    const M2MB_OS_RESULT_E result = m2mb_os_mtx_unlock(mutex);
    if (result != M2MB_OS_SUCCESS) {
        brant_lwm2m_debug_print(source, line, TC_LWM2M, M2MB_TRACE_ERROR,
                                "Error releasing mutex %X. ERR %d ", word(mutex), result);
    }
    return result_of(result);
}

// The name must live as long as the group: it is on the heap, and freed with the group.
int brant_lwm2m_utils_os_ev_init(M2MB_OS_EV_T** out) {
    if (out == nullptr) return kFailed;
    char text[16];
    std::snprintf(text, sizeof text, "%s%d", "OSEV", ++g.groups_made);
    m2mb::Ptr<char[]> name(brant_lwm2m_strdup(text));
    M2MB_OS_EV_ATTR_T* attr = nullptr;
    if (name == nullptr ||
        m2mb_os_ev_setAttrItem(&attr, 2, M2MB_OS_EV_SEL_CMD_CREATE_ATTR, M2MB_OS_EV_SEL_CMD_NAME,
                               nullptr, name.get()) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "M2MB_OS_EV_ATTR init failed!");
        return kFailed;
    }
    if (const M2MB_OS_RESULT_E result = m2mb_os_ev_init(out, &attr); result != M2MB_OS_SUCCESS) {
        m2mb_os_ev_setAttrItem(&attr, 1, M2MB_OS_EV_SEL_CMD_DEL_ATTR, nullptr);
        AGENT_TRACE(ERROR, "M2MB_OS_EV init failed! [%d]", result);
        return kFailed;
    }
    name.release();
    AGENT_TRACE(DEBUG, "brant_lwm2m_utils_os_ev_init - handle %x", word(*out));
    return 0;
}

int brant_lwm2m_utils_os_ev_deinit(M2MB_OS_EV_T* group) {
    char* name = nullptr;
    m2mb_os_ev_getItem(group, M2MB_OS_EV_SEL_CMD_NAME, &name, 0);
    if (m2mb_os_ev_deinit(group) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "M2MB_OS_EV deinit failed %x!", word(group));
        return kFailed;
    }
    m2mb_os_free(name);
    return 0;
}

int brant_lwm2m_ev_wait(M2MB_OS_EV_T* group, std::uint32_t bits, std::uint32_t* out,
                        std::uint32_t limit_ms) {
    if (group == nullptr || out == nullptr) return kBadArgument;
    const std::uint32_t limit = limit_ms != 0 ? m2mb_os_ms2ticks(limit_ms) : M2MB_OS_WAIT_FOREVER;
    return result_of(m2mb_os_ev_get(group, bits, M2MB_OS_EV_GET_ANY_AND_CLEAR, out, limit));
}

int brant_lwm2m_ev_set(M2MB_OS_EV_T* group, std::uint32_t bits) {
    return result_of(m2mb_os_ev_set(group, bits, M2MB_OS_EV_SET));
}

int brant_lwm2m_ev_clear(M2MB_OS_EV_T* group, std::uint32_t bits) {
    return result_of(m2mb_os_ev_set(group, bits, M2MB_OS_EV_CLEAR));
}
