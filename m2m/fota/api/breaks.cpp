#include "m2m/fota/api/breaks.h"

#include "core/kernel/dxi/module_access.h"
#include "m2m/m2mb/os/os.h"

namespace fota {

Breaks::Breaks() : start_ticks_(m2mb_os_getSysTicks()) {}

bool Breaks::go_on(std::uint32_t bytes) {
    constexpr std::uint32_t kMostBytes = 128 * 1024, kMostTicks = 5;
    bytes_ += bytes;
    if (bytes_ >= kMostBytes || m2mb_os_getSysTicks() - start_ticks_ >= kMostTicks) {
        m2mb_os_taskSleep(1);
        bytes_ = 0;
        start_ticks_ = m2mb_os_getSysTicks();
    }
    return !dxi_caller_is_ending();
}

}  // namespace fota
