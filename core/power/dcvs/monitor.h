#pragma once

#include "core/power/dcvs/parameters.h"

namespace dcvs {

// Logs the load to "CPUMon0" from now on, unless that log's size is 0. It wakes nobody for it.
void start_monitor(const Parameters& parameters);

}  // namespace dcvs
