// The host's wish that the module ends: SIGTERM, or SIGINT or SIGHUP of a terminal.
#pragma once

namespace hw {

// `stop` runs in interrupt context at the first such signal. A second one ends the process at once,
// so that a firmware that takes no interrupts any more can be ended as well.
void on_stop_request(void (*stop)());

}  // namespace hw
