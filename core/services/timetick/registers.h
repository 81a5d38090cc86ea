// Where the counter frame lies, for the device and for `busywait`, which does without it.
#pragma once

#include <cstdint>

#include "core/systemdrivers/properties/properties.h"

// Reads a number that must be there. False when it is not.
bool read_property(const DalPropHandle& properties, const char* name, std::uint32_t* value);

// The address of the timer block ("HTIMER_BASE"), mapped. False when the property is missing or the
// mapping fails.
bool map_timer_block(const DalPropHandle& properties, std::uint32_t* address);
