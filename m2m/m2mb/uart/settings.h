// The requests that change or tell a device's configuration.
#pragma once

#include <cstdint>

#include "m2m/m2mb/uart/device.h"

namespace uart_family {

// Requests up to M2MB_UART_GET_USER_DATA; 0 or -1.
int change_or_tell(Device& device, std::uint32_t request, std::uint32_t argument);

}  // namespace uart_family
