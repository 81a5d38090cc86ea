// The time of day and the 19.2 MHz system counter, in the library of customer modules.
#pragma once

#include <cstdint>

#include "core/services/time/calendar/calendar.h"
#include "core/services/time/dxi_time.h"

union dxi_time_value {
    std::uint8_t bytes[16];  // what the type leaves of them is zero
    std::uint64_t stamp;
    std::uint64_t ms;
    std::uint32_t secs;
    time_julian_type julian;
};
static_assert(sizeof(dxi_time_value) == 16);

// 0; -2 for a null pointer or a type that dxi_time.h lacks; -1 for memory that is not the module's.
int dxi_time_get(std::uint32_t type, dxi_time_value* out);

// The result of a conversion replaces the value. Units: 0 counts, 1 microseconds, 2 milliseconds,
// 3 seconds. 0; -2 for another unit, a result beyond 64 bits or a bad pointer.
int dxi_sysclock_get_ticks(std::uint64_t* ticks);
int dxi_sysclock_ticks_to_time(std::uint64_t* value, std::uint32_t unit);
int dxi_sysclock_time_to_ticks(std::uint64_t* value, std::uint32_t unit);
