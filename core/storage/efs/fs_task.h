// The task `fs` of the start-up table. Files need no task, the store opens at the first call: all
// that this one does is to switch the error log on.
#pragma once

#include <cstdint>

void fs_task(std::uint32_t);
