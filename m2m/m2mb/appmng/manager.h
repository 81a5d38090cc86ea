// The manager's state, and the task that loads, starts and stops modules, one at a time.
#pragma once

#include <cstdint>

#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/list/list.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "platform/modules/modules.h"

inline constexpr std::uint32_t kAppTag = 0x4150504D;  // "MPPA" in memory

struct M2MB_APPMNG_HANDLE_T {
    std::uint32_t tag;
    char name[kAppNameSize];
    M2MB_APPMNG_STATE_E state;
    bool is_to_start;           // the task will load it, unless it is stopped before
    bool is_changing;           // the task works on its module
    modules::Instance* module;  // null until it is loaded
    M2MB_OS_TMR_T* timer;       // of its delay
    std::uint32_t delay;        // seconds
    std::uint32_t run;
    std::uint32_t longest_argument;
};

namespace appmng {

struct State {
    // Never held while a module is started or stopped, nor while the queue is full.
    m2mb::StaticMutex mutex;
    M2MB_LIST_T* applications;
};
extern State state;

// With the mutex held. 0, or why the handle cannot be used.
M2MB_APPMNG_RESULT check(const M2MB_APPMNG_HANDLE_T* application);
// Likewise. An application that was late to stop may have done so by itself.
M2MB_APPMNG_STATE_E state_of(const M2MB_APPMNG_HANDLE_T& application);
void delete_timer(M2MB_OS_TMR_T*& timer);
// A timer that has `APP_LOAD` done for the application. False: there is none.
bool start_delay(M2MB_APPMNG_HANDLE_T& application);

enum Primitive : std::uint32_t { APP_LOAD = 0, APP_UNLOAD = 1, START_ALL_APP = 2 };
// Waits while the task has too much to do.
M2MB_APPMNG_RESULT post(Primitive primitive, M2MB_APPMNG_HANDLE_T* application);

bool is_manager_running();
M2MB_APPMNG_RESULT start_manager();
M2MB_APPMNG_RESULT start_all_after(std::uint32_t seconds);
void kill_apps_task();  // not from the task itself

}  // namespace appmng
