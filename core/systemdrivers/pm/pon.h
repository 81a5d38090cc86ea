// What may switch the module on while it is off.
#pragma once

#include <cstdint>

#include "core/systemdrivers/pm/results.h"

inline constexpr std::uint32_t kPonTriggerUsb = 4;

// The board has one chip, 0, with the triggers 0 to 6. At each start all are on.
pm_err_flag pm_pon_trigger_enable(std::uint32_t pmic, std::uint32_t trigger, bool enable);
