// From the port's bytes to commands, and from a command's end to the next one.
#pragma once

#include <cstdint>

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Reads what waits at the port, as far as the instance can use it now.
void take_input(M2MB_ATP_INSTANCE_T& instance);

void ATP_SetState(M2MB_ATP_INSTANCE_T& instance, Answer answer);

// While a prompt is open, input is text for the modem or for the command's handler.
void set_prompt(M2MB_ATP_INSTANCE_T& instance, bool open);

// Passes on what the modem has written, and then goes on when it is done with the command. Comes
// before a line is read and before one is told that nobody asked for: a port that was full may have
// taken only half of the modem's.
void pass_on_output(M2MB_ATP_INSTANCE_T& instance);

// What waits is tried once more when the port has sent everything. Where the port is no serial one,
// what is urgent is tried at each tick: an AT interface's user may leave answers unread.
void wait_for_room(M2MB_ATP_INSTANCE_T& instance, bool is_urgent);

}  // namespace atp
