// The files that keep the bases' offsets over a restart: 8 bytes each, little-endian.
#pragma once

#include <cstdint>

#include "core/services/time/time.h"

// False, after a line in the log, when there is none.
bool item_read(const char* name, std::int64_t* offset);
bool item_write(const char* name, std::int64_t offset);

// Leaves the value to `time_write_items`; a later one of the same place replaces it. An offset has
// the place of its base. That of base 0 is not kept: its place is for the clock's beginnings.
void item_queue(std::uint32_t place, const char* name, std::int64_t value);
