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

}  // namespace rm
