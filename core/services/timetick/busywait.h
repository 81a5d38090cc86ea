// A delay that keeps the processor: for hardware that needs microseconds.
#pragma once

#include <cstdint>

// At most 223,696,213 microseconds. Returns at once before the start-up row `busywait` has run.
void busywait(std::uint32_t us);

// The start-up row. 0, or the error of the step that failed.
int busywait_init();
