// The kinds of clocks, domains, sources and power domains that this chip has, for the board's
// tables.
#pragma once

#include "core/systemdrivers/clock/hal.h"

extern const HalClockControl kPlainClock;
extern const HalClockControl kSharedClock;  // enabled by a vote
extern const HalDomainControl kRoot;
extern const HalDomainControl kFixedRoot;  // another processor configures it
extern const HalSourceControl kPll;
extern const HalSourceControl kSharedPll;
extern const HalPowerDomainControl kSupply;

inline constexpr std::uint32_t kBehindProcessor = 1;  // in bits 16 to 19 of a debug input
