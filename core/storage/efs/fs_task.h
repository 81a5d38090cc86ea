// The task `fs` of the start-up table. Files work before it runs: the store opens at the first
// call.
#pragma once

#include <cstdint>

void fs_task(std::uint32_t);
