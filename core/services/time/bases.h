// For the start of the time services.
#pragma once

#include "core/services/time/time.h"

// Loads the base's offset and lets it serve. Base 0 comes first: the others follow it.
void base_initialise(time_genoff& base);
// After that of base 0: whether nobody has set the real-time clock, and no battery has kept it.
bool is_rtc_new();
