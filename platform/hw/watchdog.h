// How the watchdog knows a hung thread.
#pragma once

#include <cstdint>

namespace hw {

// Processor time, in counts, after which a thread that makes no kernel call is hung. 60 seconds,
// less in a test.
void watchdog_hung_after(std::uint64_t counts);

}  // namespace hw
