// Events on their way to modules. The sentences of one fix are more than a module may have under
// way, and the tasks that bring them must not wait: so up to 32 of a module wait here, in their
// order.
#pragma once

#include <cstdint>

#include "m2m/m2mb/gnss/gnss.h"

namespace gnss {

// The callback for handles whose user data is a module's client.
void forward(M2MB_GNSS_T* handle, std::uint32_t event, std::uint32_t size, const void* data,
             void* client);
void drop_backlog(const M2MB_GNSS_T* handle);  // when the handle has gone

}  // namespace gnss
