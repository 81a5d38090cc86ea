#include "m2m/m2mb/appmng/manager.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "m2m/fota/api/awake.h"
#include "m2m/m2mb/appmng/loading.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_appMng", TC_GENERIC);

namespace appmng {

State state;

namespace {

struct Message {
    Primitive primitive;
    M2MB_APPMNG_HANDLE_T* application;
};
static_assert(sizeof(Message) == 8);
constexpr std::uint32_t kQueueSize = 80;

struct {
    m2mb::StaticMutex working;  // the task has it from each message to the end of its work
    M2MB_OS_TASK_T* task;
    M2MB_OS_Q_T* queue;
    M2MB_OS_TMR_T* start_timer;  // of the common delay
    bool host_is_active;
} g;

// ---- Timers

constexpr std::uint32_t kLookAgain = 10;  // ticks

// For an application that starts later: if the module went off when all others are done, it would
// never run. A customer module may give others delays of days, which are not worth a battery.
void stay_awake_for(std::uint32_t delay_s) {
    constexpr int kLongestDelayS = 60, kTimeToJoinS = 5;
    if (delay_s <= kLongestDelayS) fota::stay_awake(delay_s + kTimeToJoinS);
}

// From a timer, which comes again when the queue is full.
void post_at_once(const Message& message, M2MB_OS_TMR_T* timer) {
    const M2MB_OS_RESULT_E error = m2mb_os_q_tx(g.queue, &message, M2MB_OS_NO_WAIT, 0);
    if (error == M2MB_OS_SUCCESS) return;
    TRACE(ERROR, "Send message to appHandle_Q queue failed; error %d", int(error));
    m2mb_os_tmr_setItem(timer, M2MB_OS_TMR_SEL_CMD_TIME, kLookAgain);
    m2mb_os_tmr_start(timer);
}

M2MB_OS_TMR_T* start_timer(const char* name, std::uint32_t seconds, M2MB_OS_TMR_CALLBACK expired,
                           void* argument) {
    constexpr std::uint32_t kMostSeconds = 0xFFFFFFFF / 1000;
    M2MB_OS_TMR_T* timer =
        m2mb::make_timer(name, std::min(seconds, kMostSeconds) * 1000, expired, argument);
    if (timer == nullptr) {
        TRACE(ERROR, "m2mb_os_tmr_setAttrItem ERROR");
    } else {
        stay_awake_for(seconds);
        m2mb_os_tmr_start(timer);
    }
    return timer;
}

// ---- The task

// The application may leave the list while its module is started or stopped, but its module stays.
struct Change {
    M2MB_APPMNG_HANDLE_T* application;
    char name[kAppNameSize];
    modules::Instance* module;
};

// With the mutex held.
Change begin_change(M2MB_APPMNG_HANDLE_T& application) {
    application.is_changing = true;
    Change change{&application, "", application.module};
    std::strcpy(change.name, application.name);
    return change;
}

void end_change(const Change& change, M2MB_APPMNG_STATE_E now) {
    const ::Lock lock(state.mutex);
    M2MB_APPMNG_HANDLE_T* application = change.application;
    if (check(application) == M2MB_APPMNG_SUCCESS && application->is_changing) {
        application->is_changing = false;
        application->module = change.module;
        application->state = now;
    } else if (now != M2MB_APPMNG_STARTED) {
        app_mng_unload(change.module);
    }
}

void load(M2MB_APPMNG_HANDLE_T* application) {
    Change change;
    M2MB_APPMNG_STATE_E before;
    {
        const ::Lock lock(state.mutex);
        if (check(application) != M2MB_APPMNG_SUCCESS) {
            TRACE(ERROR, "appMngThread APP_LOAD pAppMngHandle == NULL");
            return;
        }
        delete_timer(application->timer);
        const bool is_wanted = std::exchange(application->is_to_start, false);
        before = state_of(*application);
        if (before == M2MB_APPMNG_STARTED) {
            TRACE(LOG, "appMngThread APP_LOAD pAppMngHandle is_running TRUE");
            return;
        }
        if (!is_wanted) return;
        change = begin_change(*application);
    }
    if (app_mng_start(change.name, &change.module) != M2MB_APPMNG_SUCCESS) {
        TRACE(ERROR, "appMngThread APP_LOAD pAppMngHandle == M2MB_APPMNG_RESULT_ERROR");
        return end_change(change, before);
    }
    TRACE(LOG, "appMngThread app_mng_start app: %s STARTED", change.name);
    end_change(change, M2MB_APPMNG_STARTED);
}

void unload(M2MB_APPMNG_HANDLE_T* application) {
    Change change;
    {
        const ::Lock lock(state.mutex);
        if (check(application) != M2MB_APPMNG_SUCCESS) {
            TRACE(ERROR, "appMngThread APP_UNLOAD pAppMngHandle == NULL");
            return;
        }
        if (state_of(*application) != M2MB_APPMNG_STARTED) {
            TRACE(LOG, "appMngThread APP_UNLOAD pAppMngHandle is_running FALSE");
            return;
        }
        change = begin_change(*application);
    }
    if (app_mng_stop(change.name, change.module) != M2MB_APPMNG_SUCCESS) {
        TRACE(ERROR, "appMngThread APP_UNLOAD pAppMngHandle == M2MB_APPMNG_RESULT_ERROR");
        return end_change(change, M2MB_APPMNG_STARTED);
    }
    TRACE(LOG, "appMngThread app_mng_start app: %s STOPPED", change.name);
    end_change(change, M2MB_APPMNG_STOPPED);
}

void start_all() {
    const int count = m2mb_appMng_getCount();
    for (int i = 0; i < count; ++i) {
        M2MB_APPMNG_HANDLE_T* application = m2mb_appMng_getHandle(i);
        std::uint32_t run = 0;
        if (m2mb_appMng_getItem(application, M2MB_APPMNG_RUN, &run) != M2MB_APPMNG_SUCCESS) {
            TRACE(ERROR, "appMngThread START_ALL_APP pAppMngHandle == NULL");
        } else if (run != 0 && m2mb_appMng_start(application) != M2MB_APPMNG_SUCCESS) {
            TRACE(ERROR, "appMngThread START_ALL_APP m2mb_appMng_start ERROR");
        }
    }
}

void serve(const Message& message) {
    const ::Lock lock(g.working);
    TRACE(DEBUG, "appMngThread new message msg_app.primitive: %d", int(message.primitive));
    switch (message.primitive) {
        case APP_LOAD:
            return load(message.application);
        case APP_UNLOAD:
            return unload(message.application);
        case START_ALL_APP:
            delete_timer(g.start_timer);
            return start_all();
        default:
            TRACE(ERROR, "appMngThread error default case");
    }
}

void appMngThread(void*) {
    for (;;) {
        TRACE(DEBUG, "appMngThread back at beginning with <<< m2mb_os_q_rx >>>");
        Message message;
        if (m2mb_os_q_rx(g.queue, &message, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS)
            serve(message);
    }
}

// In the timer's task, which must not wait for the manager.
void common_delay_is_over(M2MB_OS_TMR_T* timer, void*) {
    if (!g.host_is_active) return post_at_once({START_ALL_APP, nullptr}, timer);
    kron_mutex_t& working = g.working;
    if (kron_pimutex_try_lock(&working) == 0) {
        kill_apps_task();
        kron_pimutex_unlock(&working);
    } else {
        m2mb_os_tmr_setItem(timer, M2MB_OS_TMR_SEL_CMD_TIME, kLookAgain);
        m2mb_os_tmr_start(timer);
    }
}

bool create_queue() {
    g.queue = m2mb::make_queue("tskAppSupport_Q", sizeof(Message) / 4, kQueueSize);
    if (g.queue == nullptr) TRACE(ERROR, "m2mb_appMng_init m2mb_os_q_init error EXIT");
    return g.queue != nullptr;
}

bool create_task() {
    constexpr std::uint32_t kPriority = 231, kStackSize = 2048;
    g.task = m2mb::make_task("TskAppStart", kPriority, kStackSize, appMngThread, nullptr);
    if (g.task == nullptr) {
        TRACE(ERROR, "m2mb_appMng_init Thread creation failed; error %d", M2MB_OS_NO_MEMORY);
    }
    return g.task != nullptr;
}

void delete_task() {
    m2mb_os_taskTerminate(g.task);
    const M2MB_OS_RESULT_E error = m2mb_os_taskDelete(std::exchange(g.task, nullptr));
    if (error == M2MB_OS_SUCCESS) {
        TRACE(LOG, "Terminate and Delete apptaskHandle %d", int(error));
    } else {
        TRACE(ERROR, "Terminate and Delete apptaskHandle ERROR %d", int(error));
    }
}

void delete_queue() {
    const M2MB_OS_RESULT_E error = m2mb_os_q_deinit(std::exchange(g.queue, M2MB_OS_Q_INVALID));
    if (error == M2MB_OS_SUCCESS) {
        TRACE(LOG, "m2mb_os_q_deinit appHandle_Q %d", int(error));
    } else {
        TRACE(ERROR, "m2mb_os_q_deinit appHandle_Q fails; error %d", int(error));
    }
}

}  // namespace

M2MB_APPMNG_RESULT check(const M2MB_APPMNG_HANDLE_T* application) {
    if (m2mb_GetCountHandleList(state.applications) == 0) return M2MB_APPMNG_NO_APPLICATIONS;
    if (application == nullptr) return M2MB_APPMNG_NULL_ARGUMENT;
    const bool is_known = m2mb_getIndexHandleList(state.applications, application) >= 0;
    return is_known ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_INVALID;
}

M2MB_APPMNG_STATE_E state_of(const M2MB_APPMNG_HANDLE_T& application) {
    const bool has_stopped = application.state == M2MB_APPMNG_STARTED && !application.is_changing &&
                             application.module != nullptr &&
                             !modules::is_running(*application.module);
    return has_stopped ? M2MB_APPMNG_STOPPED : application.state;
}

void delete_timer(M2MB_OS_TMR_T*& timer) {
    if (timer != nullptr) m2mb_os_tmr_deinit(std::exchange(timer, nullptr));
}

bool start_delay(M2MB_APPMNG_HANDLE_T& application) {
    delete_timer(application.timer);
    application.timer = start_timer(
        application.name, application.delay,
        [](M2MB_OS_TMR_T* timer, void* expired) {
            post_at_once({APP_LOAD, static_cast<M2MB_APPMNG_HANDLE_T*>(expired)}, timer);
        },
        &application);
    return application.timer != nullptr;
}

M2MB_APPMNG_RESULT post(Primitive primitive, M2MB_APPMNG_HANDLE_T* application) {
    const Message message{primitive, application};
    // The task cannot wait for itself.
    if (g.task != nullptr && m2mb_os_taskSelf() == g.task) {
        serve(message);
        return M2MB_APPMNG_SUCCESS;
    }
    const bool sent = m2mb_os_q_tx(g.queue, &message, M2MB_OS_WAIT_FOREVER, 0) == M2MB_OS_SUCCESS;
    return sent ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}

bool is_manager_running() { return g.queue != M2MB_OS_Q_INVALID; }

M2MB_APPMNG_RESULT start_manager() {
    if (!create_queue()) return M2MB_APPMNG_ERROR;
    if (create_task()) return M2MB_APPMNG_SUCCESS;
    delete_queue();
    return M2MB_APPMNG_ERROR;
}

M2MB_APPMNG_RESULT start_all_after(std::uint32_t seconds) {
    g.start_timer = start_timer("tmr_m2m_run", seconds, common_delay_is_over, nullptr);
    return g.start_timer != nullptr ? M2MB_APPMNG_SUCCESS : M2MB_APPMNG_ERROR;
}

void kill_apps_task() {
    const ::Lock idle(g.working);
    delete_timer(g.start_timer);
    if (g.task != nullptr) delete_task();
    if (g.queue != M2MB_OS_Q_INVALID) delete_queue();
}

}  // namespace appmng

void m2mb_appMng_hostIsActive() {
    appmng::g.host_is_active = true;
    if (appmng::g.start_timer != nullptr) appmng::kill_apps_task();
}
