// The device "SystemTimer" as the timers use it: times are counts of the 19.2 MHz counter.
#pragma once

#include <cstdint>

#include "core/services/timetick/system_timer.h"

extern DalDeviceHandle* timer_device;

std::uint64_t timer_now();
std::uint64_t timer_to_ticks(std::uint64_t value, std::uint32_t unit);
std::uint64_t timer_from_ticks(std::uint64_t ticks, std::uint32_t unit);

// For the 32-bit calls, whose unit 0 is the sleep clock.
std::uint64_t timer_to_ticks32(std::uint32_t value, std::uint32_t unit);
std::uint32_t timer_from_ticks32(std::uint64_t ticks, std::uint32_t unit);
