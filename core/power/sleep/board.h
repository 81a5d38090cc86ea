// The low-power resources of this chip and when its modes are worth entering.
#pragma once

#include "core/power/sleep/lpr.h"

namespace sleeping {

// What the way into a sleep and out of it takes at least, in counts.
inline constexpr std::uint32_t kIdleOverhead = 1'200;

sleep_lpr* board_lpr(const char* name);  // null: there is none

// Hands the tables to the solver and defines "/core/cpu/vdd".
void start_board();

}  // namespace sleeping
