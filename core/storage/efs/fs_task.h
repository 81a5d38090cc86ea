// The task `fs` of the start-up table. Files need no task, the store opens at the first call: this
// one switches the error log on, and has all streams flushed when the system goes down in order.
#pragma once

#include <cstdint>

void fs_task(std::uint32_t);
