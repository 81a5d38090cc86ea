// Bytes that pass between a server and the host: for each of ten instances one buffer in each
// direction, the same for all agents. Both calls answer 0 or -1.
#pragma once

#include <cstddef>

#include "m2m/lwm2m/base/buffer.h"

namespace lwm2m {

inline constexpr int kAppDataInstances = 10;
inline constexpr std::size_t kAppDataLimit = 512;

enum AppDataDirection : int {
    kUplink = 0,
    kDownlink = 1,
};

}  // namespace lwm2m

// A copy. Fails for a buffer that is empty.
int brant_lwm2m_utils_appdata_get(lwm2m::Buffer* out, int instance, int direction);
int brant_lwm2m_utils_appdata_set(int direction, const void* data, std::size_t length,
                                  int instance);
