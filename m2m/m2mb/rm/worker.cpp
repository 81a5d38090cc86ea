// Families whose operations take long share one task.
#include "core/kernel/module/serving.h"
#include "core/kernel/signals.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/rm/support.h"

namespace {

using Work = M2MB_RM_WORK_T;

constexpr std::uint32_t kPriority = 80;
constexpr std::uint32_t kStackSize = 3072;
constexpr std::uint32_t kDone = 1;

// On its caller's stack.
struct Call {
    Work& work;
    kron_signal_t done{};
};

// Served in their order, not by priority: two urgent callers that always ask again would keep all
// others out.
M2MB_OS_Q_T* g_calls;

// The module, its client and its memory stay until its thread has the answer.
std::int32_t run(const Work& work) {
    M2MB_RM_CLIENT_T* client = work.client;
    if (client != nullptr && client->ended) return M2MB_REQIND_NO_CLIENT;
    const kron_serving serving(client != nullptr ? client->module : 0);
    return work.function(work.subfunction, work.request, work.response, client);
}

void work(void*) {
    for (;;) {
        Call* call = nullptr;
        m2mb_os_q_rx(g_calls, &call, M2MB_OS_WAIT_FOREVER);
        call->work.result = run(call->work);
        kron_signal_set(&call->done, kDone);
    }
}

}  // namespace

namespace rm {

bool start_worker() {
    g_calls = m2mb::make_queue("taskSupReq_Q", 1, sizeof(Call*));
    return g_calls != nullptr &&
           m2mb::make_task("TaskSuppReqInd", kPriority, kStackSize, work, nullptr) != nullptr;
}

}  // namespace rm

std::int32_t m2mb_worker_call(M2MB_RM_WORK_T* message) {
    if (message == nullptr) return M2MB_REQIND_FAILED;
    Call call{*message};
    kron_signal_init(&call.done);
    const Call* address = &call;
    m2mb_os_q_tx(g_calls, &address, M2MB_OS_WAIT_FOREVER, 0);
    kron_signal_wait(&call.done, kDone, 0);
    kron_signal_destroy(&call.done);
    return message->result;
}
