// Hosts come and go while a command runs. What one of them has typed still counts when it has hung
// up, but as its own: it never mixes with what the next one types.
#pragma once

#include "m2m/m2mb/atp/instance.h"

namespace atp {

void lose_host(M2MB_ATP_INSTANCE_T& instance);  // it hangs up now, or the instance leaves it

// The host that has typed the line that runs.
bool has_lost_host(const M2MB_ATP_INSTANCE_T& instance);

// Its handler takes text or data from that host alone.
bool awaits_input(const M2MB_ATP_INSTANCE_T& instance);

// True once, before the first input of the next host.
bool meets_next_host(M2MB_ATP_INSTANCE_T& instance);

// What waits now is not for the command that runs. Only a script goes on with the next host.
bool input_has_ended(const M2MB_ATP_INSTANCE_T& instance);

// As `VSD_Rx`, but what hosts that have gone have left comes alone.
int read_input(M2MB_ATP_INSTANCE_T& instance, void* buffer, std::uint32_t size);

void drop_input(M2MB_ATP_INSTANCE_T& instance);
// Only what they have left. True: the device may hold more, which comes until the next tick.
bool drop_left_input(const M2MB_ATP_INSTANCE_T& instance);

}  // namespace atp
