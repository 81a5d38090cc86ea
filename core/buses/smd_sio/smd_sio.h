// The modem's serial channels as SIO ports: every port of drivers 4 and 6 that the modem has.
#pragma once

#include <cstdint>

// Start-up row `smd`: registers the ports and starts `smdtask`, which serves all byte ports.
void smd_init();

// The first half of `smd_init`, for a kernel without start-up groups: `sio::serve_byte_ports` is
// the other.
void smd_register();

// Passes the RTS line of a host port on to the modem's AT channel of that bridge, 0 to 4. Any other
// index does nothing.
void sio_bridge_rts_forward(std::uint32_t bridge, std::uint32_t on);
