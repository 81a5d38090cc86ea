// The way of messages, events and logs into the hardware trace, as records of entity 13, in place
// of the host's port. Command 525 of subsystem 18 switches it: a byte of state, answered by the
// header and the state from then on.
#pragma once

#include <cstdint>

void diag_stm_init();

// 1 switches it on and 0 off; any other state changes nothing. For the diagnostic task.
std::uint8_t diag_stm_enable(std::uint8_t state);
bool diag_stm_is_enabled();
