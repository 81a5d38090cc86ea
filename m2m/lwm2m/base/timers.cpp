// The callback of an OS timer must not wait, so it only queues a job for a task of ours.
//
// The lists have no lock, for which that callback could not wait: tasks are switched at kernel
// calls only, and there is none between looking at a list and acting on what was seen.
#include <algorithm>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_utils_timers", TC_LWM2M);

namespace lwm2m {

struct Job : ListHead {
    Timer* timer = nullptr;  // which holds the job; null: it is on the heap by itself
    void (*work)(void* argument) = nullptr;
    void* argument = nullptr;
};

struct Timer : ListHead {
    M2MB_OS_TMR_T* os_timer = nullptr;
    TimerCallback callback = nullptr;
    Job expiry;
};

namespace {

constexpr std::uint32_t kPriority = 220;  // the agents' own
constexpr std::uint32_t kStackBytes = 16 * 1024;

struct {
    M2MB_OS_SEM_T* has_jobs = nullptr;
    Task task = nullptr;
    ListHead jobs;
    ListHead timers;
} g;

void run(Job& job) {
    ListHead_Remove(&job);
    if (job.timer != nullptr) return job.timer->callback(job.timer, job.argument);
    job.work(job.argument);
    m2mb_os_free(&job);
}

void serve_jobs(void*) {
    for (;;) {
        m2mb_os_sem_get(g.has_jobs, M2MB_OS_WAIT_FOREVER);
        while (!g.jobs.empty()) run(static_cast<Job&>(*g.jobs.next));
    }
}

void enqueue(Job& job) {
    ListHead_AddTail(&job, &g.jobs);
    m2mb_os_sem_put(g.has_jobs);
}

bool exists(const Timer* timer) {
    return find_entry<Timer>(g.timers, [&](const Timer& one) { return &one == timer; }) != nullptr;
}

void expired(M2MB_OS_TMR_T*, void* argument) {
    auto* timer = static_cast<Timer*>(argument);
    if (exists(timer) && timer->expiry.empty()) enqueue(timer->expiry);
}

bool make_os_timer(Timer& timer, std::uint32_t period_ms) {
    M2MB_OS_TMR_ATTR_T* attr = nullptr;
    m2mb_os_tmr_setAttrItem(&attr, 5, M2MB_OS_TMR_SEL_CMD_CREATE_ATTR, M2MB_OS_TMR_SEL_CMD_NAME,
                            M2MB_OS_TMR_SEL_CMD_CALLBACK, M2MB_OS_TMR_SEL_CMD_ARGUMENT,
                            M2MB_OS_TMR_SEL_CMD_TIME, nullptr, "lwm2mTimer", expired, &timer,
                            m2mb_os_ms2ticks(std::max(period_ms, 1u)));
    if (m2mb_os_tmr_init(&timer.os_timer, &attr) == M2MB_OS_SUCCESS) return true;
    if (attr != nullptr && m2mb_os_tmr_setAttrItem(&attr, 1, M2MB_OS_TMR_SEL_CMD_DEL_ATTR,
                                                   nullptr) != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR,
                    "brant_lwm2m_utils_tmr_start - m2mb_os_tmr_setAttrItem "
                    "M2MB_OS_TMR_SEL_CMD_DEL_ATTR failed");
    }
    return false;
}

}  // namespace

void start_callback_task() {
    if (g.has_jobs == nullptr) g.has_jobs = m2mb::make_semaphore("lwm2mJobs");
    if (g.has_jobs != nullptr && g.task == nullptr) {
        g.task = m2mb::make_task("lwm2mJobs", kPriority, kStackBytes, serve_jobs, nullptr);
    }
}

bool defer(void (*work)(void* argument), void* argument) {
    auto job = g.task != nullptr && work != nullptr ? m2mb::make<Job>() : nullptr;
    if (job == nullptr) return false;
    job->work = work;
    job->argument = argument;
    enqueue(*job.release());
    return true;
}

}  // namespace lwm2m

using namespace lwm2m;

int brant_lwm2m_utils_tmr_start(Timer** out, std::uint32_t period_ms, TimerCallback callback,
                                void* argument) {
    if (out == nullptr || callback == nullptr || g.task == nullptr) return kFailed;
    auto made = m2mb::make<Timer>();
    if (made == nullptr || !make_os_timer(*made, period_ms)) return kFailed;
    Timer* timer = made.release();
    timer->callback = callback;
    timer->expiry.timer = timer;
    timer->expiry.argument = argument;
    ListHead_AddTail(timer, &g.timers);
    if (*out != nullptr) return brant_lwm2m_utils_tmr_stop(timer);
    *out = timer;  // for its callback, which may run before the start returns
    if (m2mb_os_tmr_start(timer->os_timer) == M2MB_OS_SUCCESS) return 0;
    *out = nullptr;
    if (brant_lwm2m_utils_tmr_stop(timer) != 0) {
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_tmr_start - m2mb_os_tmr_deinit failed");
    }
    return kFailed;
}

int brant_lwm2m_utils_tmr_restart(Timer* timer) {
    if (!exists(timer)) return kFailed;
    m2mb_os_tmr_stop(timer->os_timer);
    if (!exists(timer)) return kFailed;  // its callback may have stopped it meanwhile
    ListHead_Remove(&timer->expiry);
    return m2mb_os_tmr_start(timer->os_timer) == M2MB_OS_SUCCESS ? 0 : kFailed;
}

int brant_lwm2m_utils_tmr_stop(Timer* timer) {
    if (!exists(timer)) return kFailed;
    ListHead_Remove(timer);
    ListHead_Remove(&timer->expiry);
    const M2MB_OS_RESULT_E deleted = m2mb_os_tmr_deinit(timer->os_timer);
    m2mb_os_free(timer);
    return deleted == M2MB_OS_SUCCESS ? 0 : kFailed;
}
