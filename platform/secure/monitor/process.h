// The secure world's process, and the way to it.
#pragma once

#include "platform/secure/protocol/link.h"

namespace secure::process {

// False when the world is gone.
bool send(const Request& request);

enum class Wait { kAnswered, kNotYet, kGone };

// With `may_sleep` it waits on the host for a millisecond at most. When that is not enough, the
// calling thread sleeps until there is something to read, and gets `kNotYet`.
Wait receive(Answer* answer, bool may_sleep);

}  // namespace secure::process
