// An instance that has moved to another port starts anew, but only when its command has ended:
// neither a handler nor the modem can be stopped. Until then it reads nothing, and what the command
// writes is dropped, as is what hosts have typed that hang up meanwhile. A handler that awaits text
// or data is not waited for, as these would never come.
#pragma once

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Starts the instance anew at its port when its command awaits text or data, and the host that has
// typed it has hung up: the next one's lines are not for that command.
bool restart_without_host(M2MB_ATP_INSTANCE_T& instance, bool awaits_input);

// To be called before the instance gets another port. There it gets the stored settings, or keeps
// those that it has.
void restart_elsewhere(M2MB_ATP_INSTANCE_T& instance, bool keeps_settings);

// In the parser's task, at least once a tick while the instance `restarts`.
void go_on_restarting(M2MB_ATP_INSTANCE_T& instance);

}  // namespace atp
