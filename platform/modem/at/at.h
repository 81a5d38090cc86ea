// The modem's AT parser: one terminal on each of its serial channels, without echo.
//
// A line begins with AT and ends with a carriage return; its commands run in order until one fails.
// The firmware is told when a line begins to run and, when it has taken the last byte of the
// answer, how it ended. Commands stand in `table.cpp`, one row each. Names that the firmware has
// registered go to the firmware.
#pragma once

#include <cstdint>
#include <string_view>

namespace modem {

// Opens the channels. The services have started.
void at_start();

}  // namespace modem
