// A command line, taken apart from left to right.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Takes the next command from the instance's line and starts it: kRunning. kAbort: it failed, and
// the host was told. kEndOfLine: there is none.
Answer start_next_command(M2MB_ATP_INSTANCE_T& instance);
bool has_next_command(const M2MB_ATP_INSTANCE_T& instance);

void register_activity(void (*command_came)());

}  // namespace atp
