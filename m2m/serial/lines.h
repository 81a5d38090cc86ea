// The modem lines of the module's serial ports, 1 to 4. UARTs and USB ports reach them differently.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"

namespace serial {

enum class Line : std::uint8_t { kDsr, kCts, kCd, kRi };  // as the host calls them

void drive_line(std::uint32_t port, Line line, bool on);
bool dtr_is_on(std::uint32_t port);

// Once for each port, when its device is open; `changed` is the same function for all of them.
void watch_dtr(std::uint32_t port, void (*changed)(std::uint32_t port));

sio_port_id sio_port_of(std::uint32_t port);

}  // namespace serial
