// What the buses are told about their masters and slaves.
#pragma once

namespace icb {

// Programs them, and once their clocks exist the rest; defines "/bus/masters/inited" and
// "/bus/axicfg/inited".
void start_buses();

// After a sleep. False while the start is not complete: there is nothing to restore.
bool restore_buses();

}  // namespace icb
