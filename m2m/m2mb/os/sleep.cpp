// Sleeps are counted by the kernel, so that no sleep needs one of the few timers.
#include <algorithm>

#include "m2m/m2mb/os/handles.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/os/tasks.h"

namespace {

// Until the first tick of the kernel's at which the time is over. What has passed of the present
// tick counts only from a millisecond on: a loop that sleeps again at once keeps its pace.
kernel::Ticks kernel_ticks(std::uint32_t ticks) {
    constexpr std::uint32_t kCountsPerMs = 19'200;
    constexpr std::uint64_t kLongest = kernel::kExact - 1;
    const auto ms = static_cast<std::uint64_t>(ticks * m2mb_os_getSysTickDuration_ms());
    const std::uint64_t end = os::counter() % kernel::kCountsPerTick + (ms - 1) * kCountsPerMs;
    return std::min((end + kernel::kCountsPerTick - 1) / kernel::kCountsPerTick, kLongest);
}

}  // namespace

M2MB_OS_RESULT_E m2mb_os_taskSleep(std::uint32_t ticks) {
    return ticks != 0 ? os::result(kernel::thread_sleep(kernel_ticks(ticks))) : M2MB_OS_SUCCESS;
}

M2MB_OS_RESULT_E m2mb_os_taskWaitAbort(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    return os::result(kernel::thread_wait_abort(&task->thread));
}
