// The module's time of day, which the firmware sets as a time base and a host with +CCLK.
#pragma once

#include <chrono>

namespace modem {

using UtcTime = std::chrono::sys_time<std::chrono::milliseconds>;

UtcTime module_time();
bool set_module_time(UtcTime time);  // the firmware is told; false: it cannot be stored

}  // namespace modem
