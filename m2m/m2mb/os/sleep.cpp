// A sleep is a wait for a semaphore that a timer posts.
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/tasks.h"

namespace {

M2MB_OS_SEM_T* make_semaphore() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 4, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, M2MB_OS_SEM_SEL_CMD_NAME,
                            M2MB_OS_SEM_SEL_CMD_TYPE, M2MB_OS_SEM_SEL_CMD_COUNT, nullptr,
                            "SleepSem", 1, 0);
    M2MB_OS_SEM_T* semaphore = nullptr;
    if (m2mb_os_sem_init(&semaphore, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_DEL_ATTR, nullptr);
    }
    return semaphore;
}

M2MB_HWTMR_T* start_timer(std::uint32_t ticks, M2MB_OS_SEM_T* semaphore) {
    const auto post = [](M2MB_HWTMR_T*, void* argument) {
        m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(argument));
    };
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 4, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           static_cast<M2MB_HWTMR_CALLBACK>(post), semaphore, 1);
    const auto ms = static_cast<std::uint64_t>(ticks * m2mb_os_getSysTickDuration_ms());
    m2mb_hwTmr_setAttrPeriod(attr, ms * 1000);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    return timer;
}

M2MB_OS_RESULT_E sleep(std::uint32_t ticks, os::Sleep& sleep) {
    sleep.semaphore = make_semaphore();
    if (sleep.semaphore == nullptr) return M2MB_OS_NO_SEMAPHORE;
    sleep.timer = start_timer(ticks, sleep.semaphore);
    if (sleep.timer == nullptr) {
        m2mb_os_sem_deinit(sleep.semaphore);
        return M2MB_OS_TIMER_FAILED;
    }
    do {
        m2mb_os_sem_get(sleep.semaphore, M2MB_OS_WAIT_FOREVER);
    } while (sleep.result == M2MB_OS_NOT_ABORTED);
    m2mb_os_sem_deinit(sleep.semaphore);
    m2mb_hwTmr_deinit(sleep.timer);
    return sleep.result;
}

M2MB_OS_RESULT_E wake(os::Sleep& sleep) {
    if (sleep.result != M2MB_OS_SUCCESS) return M2MB_OS_SUCCESS;  // somebody does it already
    // The sleeper may wake by itself meanwhile. It must not delete the timer that is being stopped:
    // while it finds this result it waits on.
    sleep.result = M2MB_OS_NOT_ABORTED;
    const M2MB_HWTMR_RESULT stopped = m2mb_hwTmr_stop(sleep.timer);
    sleep.result = stopped == M2MB_HWTMR_SUCCESS ? M2MB_OS_WAIT_ABORTED : M2MB_OS_SUCCESS;
    m2mb_os_sem_put(sleep.semaphore);
    const bool done = stopped == M2MB_HWTMR_SUCCESS || stopped == M2MB_HWTMR_STOPPED;
    return done ? M2MB_OS_SUCCESS : M2MB_OS_NOT_ABORTED;
}

}  // namespace

namespace os {

void abandon_sleep(M2MB_OS_TASK_T& task) {
    if (task.sleep == nullptr) return;
    m2mb_hwTmr_deinit(task.sleep->timer);
    m2mb_os_sem_deinit(task.sleep->semaphore);
    m2mb_os_free(task.sleep);
    task.sleep = nullptr;
}

}  // namespace os

M2MB_OS_RESULT_E m2mb_os_taskSleep(std::uint32_t ticks) {
    if (ticks == 0) return M2MB_OS_SUCCESS;
    M2MB_OS_TASK_T* self = m2mb_os_taskSelf();
    if (self == nullptr) {
        os::Sleep own{};
        return sleep(ticks, own);
    }
    auto* own = static_cast<os::Sleep*>(m2mb_os_calloc(sizeof(os::Sleep)));
    if (own == nullptr) return M2MB_OS_NO_MEMORY;
    self->sleep = own;
    const M2MB_OS_RESULT_E result = sleep(ticks, *own);
    self->sleep = nullptr;
    m2mb_os_free(own);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_taskWaitAbort(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    if (task->sleep != nullptr) return wake(*task->sleep);
    return os::result(kernel::thread_wait_abort(&task->thread));
}
