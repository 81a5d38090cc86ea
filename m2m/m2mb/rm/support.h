// The tasks that take events to modules: three that are always there, and more on demand.
#pragma once

#include <cstdint>

#include "m2m/m2mb/rm/places.h"

struct M2MB_RM_SUPP_CTX_T {
    M2MB_RM_CLIENT_T* client;
    rm::Place* place;
    M2MB_OS_Q_T* queue;
    M2MB_OS_TASK_T* task;
    char task_name[12];
    char queue_name[12];
    std::uint8_t index;
    bool in_use;
    bool on_demand;
};

namespace rm {

bool start_support();
bool start_worker();
std::uint32_t most_on_demand();  // tasks at a time, since the start

M2MB_OS_Q_T* make_queue(const char* name, std::uint32_t message_words, std::uint32_t bytes);
M2MB_OS_TASK_T* make_task(const char* name, std::uint32_t priority, std::uint32_t stack_size,
                          void (*entry)(void* argument), void* argument);

}  // namespace rm
