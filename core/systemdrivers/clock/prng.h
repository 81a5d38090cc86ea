#pragma once

#include "core/systemdrivers/clock/nodes.h"

// The driver counts the early references from now on.
void clock_prng_hand_over();
