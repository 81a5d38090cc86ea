// The task `timer`: takes what is due off the lists, arms periodic timers anew and notifies.
#pragma once

#include <cstdint>

void expiry_init();
// Never returns.
void expiry_serve(std::uint32_t argument);
