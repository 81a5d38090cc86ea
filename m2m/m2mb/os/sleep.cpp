// A sleep is a wait for a semaphore that a timer posts.
#include <utility>

#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/tasks.h"

namespace {

using State = os::SleepState;

using os::Sleeper;

State load(const State& state) { return __atomic_load_n(&state, __ATOMIC_SEQ_CST); }

bool change(State& state, State from, State to) {
    return __atomic_compare_exchange_n(&state, &from, to, false, __ATOMIC_SEQ_CST,
                                       __ATOMIC_SEQ_CST);
}

void expired(M2MB_HWTMR_T*, void* argument) {
    Sleeper& sleeper = *static_cast<Sleeper*>(argument);
    State before;
    do {
        before = load(sleeper.state);
        if (before == State::kCutShort || before == State::kOver) return;
    } while (!change(sleeper.state, before, State::kOver));
    if (before != State::kWaking) m2mb_os_sem_put(sleeper.sleep->semaphore);
}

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

void start_timer(std::uint32_t ticks, Sleeper& sleeper) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 4, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           expired, &sleeper, 1);
    const auto ms = static_cast<std::uint64_t>(ticks * m2mb_os_getSysTickDuration_ms());
    m2mb_hwTmr_setAttrPeriod(attr, ms * 1000);
    m2mb_hwTmr_init(&sleeper.sleep->timer, &attr);
}

// The timer first: it posts the semaphore.
void tidy(os::Sleep& sleep) {
    m2mb_hwTmr_deinit(std::exchange(sleep.timer, nullptr));
    m2mb_os_sem_deinit(std::exchange(sleep.semaphore, nullptr));
}

M2MB_OS_RESULT_E wait(std::uint32_t ticks, Sleeper& sleeper) {
    os::Sleep& sleep = *sleeper.sleep;
    sleep.semaphore = make_semaphore();
    if (sleep.semaphore == nullptr) return M2MB_OS_NO_SEMAPHORE;
    start_timer(ticks, sleeper);
    if (sleep.timer == nullptr) return M2MB_OS_TIMER_FAILED;
    change(sleeper.state, State::kPreparing, State::kAsleep);
    if (load(sleeper.state) == State::kCutShort) return M2MB_OS_WAIT_ABORTED;
    while (m2mb_os_sem_get(sleep.semaphore, M2MB_OS_WAIT_FOREVER) == M2MB_OS_WAIT_ABORTED) {
    }
    return sleep.result;
}

M2MB_OS_RESULT_E sleep(std::uint32_t ticks, Sleeper& sleeper) {
    sleeper.state = State::kPreparing;
    const M2MB_OS_RESULT_E result = wait(ticks, sleeper);
    sleeper.state = State::kOver;
    tidy(*sleeper.sleep);
    sleeper.state = State::kAwake;
    return result;
}

// In the state `kWaking`.
M2MB_OS_RESULT_E wake(M2MB_OS_TASK_T& task) {
    os::Sleep& sleep = *task.sleeper.sleep;
    const M2MB_HWTMR_RESULT stopped = m2mb_hwTmr_stop(sleep.timer);
    if (stopped == M2MB_HWTMR_SUCCESS) {
        sleep.result = M2MB_OS_WAIT_ABORTED;
    } else if (change(task.sleeper.state, State::kWaking, State::kAsleep)) {
        // The timer ends the sleep, when its time comes or at once.
        return stopped == M2MB_HWTMR_STOPPED ? M2MB_OS_SUCCESS : M2MB_OS_NOT_ABORTED;
    }
    task.sleeper.state = State::kOver;
    m2mb_os_sem_put(sleep.semaphore);
    return M2MB_OS_SUCCESS;
}

}  // namespace

namespace os {

void abandon_sleep(M2MB_OS_TASK_T& task) {
    Sleep* sleep = std::exchange(task.sleeper.sleep, nullptr);
    if (sleep == nullptr) return;
    task.sleeper.state = State::kOver;
    tidy(*sleep);
    m2mb_os_free(sleep);
    task.sleeper.state = State::kAwake;
}

}  // namespace os

M2MB_OS_RESULT_E m2mb_os_taskSleep(std::uint32_t ticks) {
    if (ticks == 0) return M2MB_OS_SUCCESS;
    M2MB_OS_TASK_T* self = m2mb_os_taskSelf();
    if (self == nullptr) {
        os::Sleep own{};
        Sleeper sleeper{&own, State::kAwake};
        return sleep(ticks, sleeper);
    }
    self->sleeper.sleep = static_cast<os::Sleep*>(m2mb_os_calloc(sizeof(os::Sleep)));
    if (self->sleeper.sleep == nullptr) return M2MB_OS_NO_MEMORY;
    const M2MB_OS_RESULT_E result = sleep(ticks, self->sleeper);
    m2mb_os_free(std::exchange(self->sleeper.sleep, nullptr));
    return result;
}

M2MB_OS_RESULT_E m2mb_os_taskWaitAbort(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    State& state = task->sleeper.state;
    if (change(state, State::kPreparing, State::kCutShort)) return M2MB_OS_SUCCESS;
    if (change(state, State::kAsleep, State::kWaking)) return wake(*task);
    if (load(state) != State::kAwake) return M2MB_OS_SUCCESS;  // it wakes already
    return os::result(kernel::thread_wait_abort(&task->thread));
}
