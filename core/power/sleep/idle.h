#pragma once

namespace sleeping {

// One turn of the idle thread: decides, sleeps until an interrupt, wakes up.
void idle();

void start_idle();  // once "/clk/cpu" exists, its clock counts too

}  // namespace sleeping
