// Host programs as clients of a service that the firmware offers: datagrams to a UDP port of the
// host's loopback go to the service as those of one client on another node, and what it answers
// goes to the program that wrote last.
#pragma once

#include <cstdint>

#include "platform/modem/node/frame.h"

namespace modem {

// Port 0 takes any free one; the log tells which. False when the port is taken.
bool udp_client(std::uint16_t port, ipc::Server server);

}  // namespace modem
