// The task `timer`: takes what is due off the lists, arms periodic timers anew and notifies.
#pragma once

#include <cstdint>

void expiry_init();
bool expiry_is_this_thread();
// Never returns.
void expiry_serve(std::uint32_t argument);
