// Families whose operations take long share one task.
#include "core/kernel/module/serving.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/support.h"

namespace {

using Work = M2MB_RM_WORK_T;

constexpr std::uint32_t kMessageWords = sizeof(Work) / sizeof(std::uint32_t);
constexpr std::uint32_t kQueueBytes = 2 * sizeof(Work);
constexpr std::uint32_t kPriority = 80;
constexpr std::uint32_t kStackSize = 3072;

struct {
    M2MB_OS_MTX_T* mutex;  // one request at a time
    M2MB_OS_Q_T* requests;
    M2MB_OS_Q_T* replies;
} g;

// The module, its client and its memory stay until its thread has the answer.
std::int32_t run(const Work& work) {
    M2MB_RM_CLIENT_T* client = work.client;
    if (client != nullptr && client->ended) return M2MB_REQIND_NO_CLIENT;
    const kron_serving serving(client != nullptr ? client->module : 0);
    return work.function(work.subfunction, work.request, work.response, client);
}

void work(void*) {
    for (;;) {
        Work message{};
        m2mb_os_q_rx(g.requests, &message, M2MB_OS_WAIT_FOREVER);
        message.result = run(message);
        m2mb_os_q_tx(g.replies, &message, M2MB_OS_NO_WAIT, 0);
    }
}

}  // namespace

namespace rm {

bool start_worker() {
    g.mutex = m2mb::make_mutex("rmReqSuppMtx");
    g.requests = m2mb::make_queue("taskSupReq_Q", kMessageWords, kQueueBytes);
    g.replies = m2mb::make_queue("taskSupRBack_Q", kMessageWords, kQueueBytes);
    return g.mutex != nullptr && g.requests != nullptr && g.replies != nullptr &&
           m2mb::make_task("TaskSuppReqInd", kPriority, kStackSize, work, nullptr) != nullptr;
}

}  // namespace rm

std::int32_t m2mb_worker_call(M2MB_RM_WORK_T* message) {
    if (message == nullptr) return M2MB_REQIND_FAILED;
    const m2mb::Lock lock(g.mutex);
    Work reply;
    m2mb_os_q_tx(g.requests, message, M2MB_OS_WAIT_FOREVER, 0);
    m2mb_os_q_rx(g.replies, &reply, M2MB_OS_WAIT_FOREVER);
    return message->result = reply.result;
}
