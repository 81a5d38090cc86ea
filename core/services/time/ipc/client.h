// The work of the task `time_ipc`.
#pragma once

#include <cstdint>
#include <optional>

#include "core/kernel/signals.h"

namespace time_client {

enum Signal : std::uint32_t {
    kReportToWatchdog = 0x4,
    kItemsWait = 0x20,
    kUnserved = 0x8 | 0x40 | 0x80 | 0x100 | 0x200,
    kTimeOfDayChanged = 0x1000,
    kServiceIsUp = 0x2000,
    kBaseWasSet = 0x4000,
};

// Fills the outlets of the time services, and gives the signal for the task to wait on.
kron_signal_t& start();
void serve(std::uint32_t bits);

// As the modem told them after it last changed the time of day.
std::optional<std::uint8_t> leap_seconds();

}  // namespace time_client
