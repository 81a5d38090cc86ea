#include "m2m/m2mb/ntp/ntp.h"

#include <cstring>

#include "m2m/m2mb/ntp/exchange.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

struct M2MB_NTP_T {
    M2MB_NTP_CALLBACK callback;
    void* user_data;
    std::uint8_t cid = 1;
    M2MB_NTP_QUERY_T query;
    char server[1024];
    M2MB_OS_MTX_T* mutex;  // held while a query runs
    M2MB_OS_Q_T* queue;
    M2MB_OS_TASK_T* task;
};

namespace {

constexpr std::uint32_t kStackSize = 8192;
constexpr std::uint32_t kPriority = 216;

struct Message {
    M2MB_NTP_T* client;
    std::uint32_t unused[3];
};

M2MB_NTP_T* g_client;

bool is_active(const M2MB_NTP_T* handle) { return handle != nullptr && handle == g_client; }

void run_query(M2MB_NTP_T& client) {
    const m2mb::Lock lock(client.mutex);
    M2MB_NTP_TIME_T time{};
    const M2MB_NTP_RESULT result = ntp::ask_server(client.query, client.cid, time);
    if (client.callback == nullptr) return;
    const bool has_time = result == M2MB_NTP_OK;
    client.callback(&client, result, has_time ? sizeof time : 0, has_time ? &time : nullptr,
                    client.user_data);
}

void serve(void* queue) {
    for (;;) {
        Message message{};
        if (m2mb_os_q_rx(static_cast<M2MB_OS_Q_T*>(queue), &message, M2MB_OS_WAIT_FOREVER) ==
            M2MB_OS_SUCCESS) {
            run_query(*message.client);
        }
    }
}

bool has_task(M2MB_NTP_T& client) {
    if (client.queue == nullptr) {
        client.queue = m2mb::make_queue("Myqueue1", sizeof(Message) / 4, sizeof(Message));
    }
    if (client.queue != nullptr && client.task == nullptr) {
        client.task = m2mb::make_task("m2mb_ntp", kPriority, kStackSize, serve, client.queue);
    }
    return client.task != nullptr;
}

// Not in the middle of a query: its socket would stay open, and the stack's lock might stay taken.
bool end_task(M2MB_NTP_T& client) {
    const m2mb::Lock idle(client.mutex);
    return m2mb_os_taskTerminate(client.task) == M2MB_OS_SUCCESS &&
           m2mb_os_taskDelete(client.task) == M2MB_OS_SUCCESS;
}

}  // namespace

int m2mb_ntp_init(M2MB_NTP_T** out, M2MB_NTP_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    m2mb_trace_enable(TC_M2M_USER);
    auto client = m2mb::make<M2MB_NTP_T>();
    if (client == nullptr || (client->mutex = m2mb::make_mutex("osMutex")) == nullptr) {
        return m2mb::kFailed;
    }
    m2mb_os_mtx_setItem(client->mutex, M2MB_OS_MTX_SEL_CMD_USER_DATA, "osMtx");
    if (g_client != nullptr) {
        m2mb_os_mtx_deinit(client->mutex);
        return m2mb::kFailed;
    }
    client->callback = callback;
    client->user_data = user_data;
    *out = g_client = client.release();
    return m2mb::kDone;
}

int m2mb_ntp_set_cid(M2MB_NTP_T* handle, std::uint8_t cid) {
    if (!is_active(handle)) return m2mb::kInvalid;
    handle->cid = cid;
    return m2mb::kDone;
}

int m2mb_ntp_query(M2MB_NTP_T* handle, const M2MB_NTP_QUERY_T* query) {
    if (!is_active(handle) || query == nullptr || query->server == nullptr) return m2mb::kInvalid;
    std::strncpy(handle->server, query->server, sizeof handle->server - 1);
    handle->query = *query;
    handle->query.server = handle->server;
    const Message message{handle, {}};
    return m2mb::done_if(has_task(*handle) && m2mb_os_q_tx(handle->queue, &message, M2MB_OS_NO_WAIT,
                                                           0) == M2MB_OS_SUCCESS);
}

int m2mb_ntp_version(M2MB_NTP_T* handle, char* out) {
    if (!is_active(handle) || out == nullptr) return m2mb::kInvalid;
    std::strncpy(out, "NTP.00.9", M2MB_NTP_VERSION_SIZE);
    return m2mb::kDone;
}

int m2mb_ntp_deinit(M2MB_NTP_T* handle) {
    if (!is_active(handle)) return m2mb::kInvalid;
    if (handle->task != nullptr) {
        if (handle->task == m2mb_os_taskSelf()) return m2mb::kFailed;
        handle->callback = nullptr;
        if (!end_task(*handle)) return m2mb::kFailed;
    }
    g_client = nullptr;
    if (handle->queue != nullptr) m2mb_os_q_deinit(handle->queue);
    m2mb_os_mtx_deinit(handle->mutex);
    m2mb_os_free(handle);
    return m2mb::kDone;
}
