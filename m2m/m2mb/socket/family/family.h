// Sockets for customer modules.
#pragma once

#include <cstdint>

#include "m2m/m2mb/rm/family.h"

void m2mb_socket_register();  // once, at start

// For families whose requests name a socket. 0, which is no descriptor, for an unknown handle.
int m2mb_socket_descriptor(const rm::Call& call, std::uint32_t handle);
