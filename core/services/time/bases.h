// For the start of the time services.
#pragma once

#include "core/services/time/time.h"

void bases_start();

// Loads the base's offset and lets it serve. Base 0 comes first: the others follow it.
void base_initialise(time_genoff& base);
