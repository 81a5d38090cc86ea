// Where host signals run whose handler asks for it.
#pragma once

namespace kernel {

// A thread that has used up its stack has no room for a signal. Does nothing when there is one.
void provide_signal_stack();

}  // namespace kernel
