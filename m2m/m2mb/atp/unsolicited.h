// Lines that nobody asked for wait here until no command is typed or runs.
#pragma once

#include "m2m/m2mb/atp/instance.h"

namespace atp {

bool make_unsolicited_queues();

// Any task adds lines; only the parser's own writes them, so they keep their order.
void flush_unsolicited(M2MB_ATP_INSTANCE_T& instance);

}  // namespace atp
