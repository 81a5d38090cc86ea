// Host signals, for the kernel and for what runs code of customer modules.
#pragma once

namespace kernel {

// The stack for handlers that ask for one, since a thread that has used up its own has no room for
// a signal. Does nothing when there is one.
void provide_signal_stack();

// What the log calls a fault that arrives as that signal.
const char* fault_name(int signal);

}  // namespace kernel
