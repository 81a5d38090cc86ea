// The counter since the time services started.
#pragma once

#include <cstdint>

// Keeps the counter's value as the origin. Fatal without the device "SystemTimer".
void uptime_start();
std::uint64_t time_uptime();  // time stamp; 0 before
