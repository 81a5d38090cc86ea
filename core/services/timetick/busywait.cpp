/*
 * Polls a hardware counter until enough counts have gone by, at an address that start-up adds up
 * from the "SystemTimer" properties and leaves in count_register.
 */
#include "core/services/timetick/busywait.h"

#include "core/services/timetick/registers.h"
#include "core/systemdrivers/dal/dal.h"
#include "platform/hw/clock.h"
#include "platform/hw/registers.h"

namespace {

std::uint32_t count_register;  // 0: not yet known

}  // namespace

int busywait_init() {
    DalDeviceHandle* timer;
    const int result = DalSys_DeviceAttachByName("SystemTimer", &timer);
    if (result != kDalOk) return result;

    DalPropHandle properties;
    std::uint32_t block, frame, count;
    const bool complete = DalSys_GetPropertyHandleByName("SystemTimer", &properties) == kDalOk &&
                          map_timer_block(properties, &block) &&
                          read_property(properties, "HTIMER_OFFSET", &frame) &&
                          read_property(properties, "HTIMER_CNT_VIRTUAL_OFFSET", &count);
    if (!complete) return kDalFailure;
    count_register = block + frame + count;
    return kDalOk;
}

void busywait(std::uint32_t us) {
    if (count_register == 0) return;
    // The 64-bit product keeps the multiplication from overflowing. The division drops the
    // fraction, so 1 microsecond gives 19 counts.
    const auto delay = static_cast<std::uint32_t>(std::uint64_t{us} * 19'200 / 1000);
    const std::uint32_t start = hw::read32(count_register);
    // The unsigned difference stays right when the counter wraps: from 0xFFFFFFF0 to 0x10 gives
    // 32.
    for (std::uint32_t passed = 0; passed < delay; passed = hw::read32(count_register) - start) {
        hw::busy_wait(delay - passed);
    }
}
