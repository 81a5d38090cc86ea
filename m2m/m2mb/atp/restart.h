// An instance that has moved to another port starts anew, but only when its command has ended:
// neither a handler nor the modem can be stopped. Until then it reads nothing, and what the command
// writes is dropped.
#pragma once

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// In the parser's task, at least once a tick while the instance `restarts`.
void go_on_restarting(M2MB_ATP_INSTANCE_T& instance);

}  // namespace atp
