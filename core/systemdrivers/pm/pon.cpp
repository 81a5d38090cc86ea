#include "core/systemdrivers/pm/pon.h"

#include "platform/hw/pmic.h"

pm_err_flag pm_pon_trigger_enable(std::uint32_t pmic, std::uint32_t trigger, bool enable) {
    constexpr std::uint32_t kTriggers = 7;
    if (pmic != 0 || trigger >= kTriggers) return kPmOutOfRange;
    const std::uint8_t bit = 1 << trigger;
    pm_comm_write_byte_mask(hw::kPmicSlave, hw::kPmicPowerOn + hw::kPowerOnTriggers, bit,
                            enable ? bit : 0);
    return kPmOk;
}
