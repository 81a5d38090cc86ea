/*
 * Reads the system timer through a device handle that the first call attaches and later calls
 * reuse.
 */
#include "core/power/coreutils/time_stamp.h"

#include "core/debugtools/err.h"
#include "core/services/timetick/system_timer.h"

namespace {

DalDeviceHandle* timer;

}  // namespace

std::uint64_t core_time_stamp() {
    if (timer == nullptr) {
        DalDeviceHandle* attached;
        const int result = DalSys_DeviceAttachByName("SystemTimer", &attached);
        if (result != kDalOk) ERR_FATAL("core_time", __LINE__, result, 0, 0);
        // Stored only after the result is checked, so `timer` is either null or attached.
        timer = attached;
    }
    std::uint64_t count;
    dal_call(timer, &SystemTimerInterface::get_count, &count);
    return count;
}
