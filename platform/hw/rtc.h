// The real-time clock's alarm, which switches the module on.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/hw/pmic.h"

namespace hw {

// The clock follows the host's plus an offset, in tests virtual time. Offset and alarm are kept in
// the flash folder, as a battery keeps them on a board.
PmicPeripheral& rtc_peripheral();

// Seconds until the armed alarm is due, negative when it is past.
std::optional<std::int64_t> rtc_until_alarm();

// Seconds by which the clock is ahead of the host's, negative when it began anew without a battery.
std::int64_t rtc_ahead();

void rtc_arm_alarm(std::uint32_t seconds_from_now);  // for the modem

// On the virtual clock, as the last thing that a process does: the next one, whose virtual time
// starts anew, finds the clock that much later than it stands now.
void rtc_jump(std::uint32_t seconds);

}  // namespace hw
