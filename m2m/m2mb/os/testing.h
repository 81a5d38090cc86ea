// For tests of what stands on the module layer.
#pragma once

#include "core/services/time/time.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"
#include "m2m/m2mb/os/os.h"

namespace testing_os {

// Inside `testing_kernel::run`, once, after `testing_timer::start_service`.
inline void start_service() {
    pm_init();
    time_init();
    time_init_conf();
    m2mb_os_init();
}

// The same with all that it needs, for tests without further devices.
inline void start() {
    testing_timer::start();
    start_service();
}

// The same for tests with more devices.
inline void start_with(const std::vector<const DalDriverInfo*>& drivers,
                       const std::vector<testing_dal::Device>& named = {}) {
    std::vector<testing_dal::Device> all{{"SystemTimer", &system_timer_driver},
                                         {nullptr, &interrupt_controller_driver},
                                         {nullptr, &register_mapping_driver}};
    all.insert(all.end(), named.begin(), named.end());
    for (const DalDriverInfo* driver : drivers) all.push_back({nullptr, driver});
    testing_dal::start(all);
    testing_timer::start_service();
    start_service();
}
inline void start_with(const DalDriverInfo& driver) { start_with(std::vector{&driver}); }

inline std::uint32_t heap_in_use() {
    std::uint32_t free = 0;
    m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &free);
    return M2MB_OS_HEAP_SIZE - free;
}

// A task of the module layer; null when it cannot be made.
inline M2MB_OS_TASK_T* task(const char* name, std::uint32_t priority, void (*entry)(void* argument),
                            void* argument = nullptr) {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    m2mb_os_taskSetAttrItem(&attr, 5, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_NAME,
                            M2MB_OS_TASK_SEL_CMD_STACK_SIZE, M2MB_OS_TASK_SEL_CMD_PRIORITY,
                            M2MB_OS_TASK_SEL_CMD_AUTO_START, nullptr, name, 2048, priority, 1);
    M2MB_OS_TASK_T* task = nullptr;
    m2mb_os_taskCreate(&task, &attr, entry, argument);
    return task;
}

}  // namespace testing_os
