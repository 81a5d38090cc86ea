// The files that keep the bases' offsets over a restart: 8 bytes each, little-endian.
#pragma once

#include <cstdint>

#include "core/services/time/time.h"

// False, after a line in the log, when there is none.
bool item_read(const char* name, std::int64_t* offset);
bool item_write(const char* name, std::int64_t offset);

// Leaves the base's offset to `time_write_items`; a later one replaces it.
void item_queue(const time_genoff& base);
