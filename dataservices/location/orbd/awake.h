// Keeps the module on for a file: one that power saving cuts off would begin anew at each start.
#pragma once

#include <cstdint>

namespace geon_orbd {

constexpr std::int32_t kNotAwake = -1;

// For some five minutes at most. A client of power saving, or `kNotAwake`.
std::int32_t stay_awake();
void let_sleep(std::int32_t client);

}  // namespace geon_orbd
